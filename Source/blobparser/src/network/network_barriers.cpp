// The barriers between tasks: which hardware barrier serves each of them, and when.
#include "network/network.h"

#include "format/task_walk.h"
#include "support/result.h"

#include <algorithm>

namespace nn {
namespace {

using Numbers = flatbuffers::Vector<uint32_t>;

constexpr uint32_t mostPhysicalBarriers = 64;

uint32_t sizeOf(const Numbers *numbers) {
    return numbers ? numbers->size() : 0;
}

// Runs the network's tasks in the order in which the device can, to learn which hardware barriers each of
// them waits for and updates. A hardware barrier serves one barrier of the network after the other; in
// dynamic mode it's chosen here, as it gets free.
class BarrierWalk {
public:
    struct Task {
        const BarrierLists &lists;
        BarrierSet &barriers;
        BarrierSchedule &schedule;
        uint32_t amount; // what it adds to and takes from the counts of its barriers
    };

    // The tasks that one unit runs in their order.
    struct Queue {
        size_t next = 0;
        uint32_t satisfied = 0; // numbers of the next task's lists that are no obstacle any more
    };

    BarrierWalk(std::vector<BarrierConfig> &configs, uint32_t physical, bool dynamic)
        : configs_(configs), remaining_(configs), physical_(physical), dynamic_(dynamic) {
        std::fill_n(owners_, mostPhysicalBarriers, nobody);
        for (uint32_t id = 0; id < physical; id++)
            free_[id] = id;
        freeCount_ = physical;
    }

    // Both return whether they got any further.
    bool mapBarriers();
    template <typename TaskAt>
    bool runTasks(Queue &queue, size_t count, TaskAt taskAt) {
        const size_t before = queue.next;
        while (queue.next < count && applyTaskBarriers(taskAt(queue.next), queue.satisfied)) {
            queue.next++;
            queue.satisfied = 0;
        }
        return queue.next != before;
    }

    bool allMapped() const { return mapped_ == configs_.size(); }

private:
    static constexpr uint32_t nobody = ~0u;

    bool owns(uint32_t barrier) const { return owners_[configs_[barrier].real_id_] == barrier; }
    bool isReady(const BarrierLists &lists, uint32_t &satisfied) const;
    bool applyTaskBarriers(const Task &task, uint32_t &satisfied);
    void take(const Task &task, uint32_t barrier, uint16_t &count) const;
    void release(uint32_t barrier);

    std::vector<BarrierConfig> &configs_;
    std::vector<BarrierConfig> remaining_; // producers and consumers still to come
    const uint32_t physical_;
    const bool dynamic_;
    size_t mapped_ = 0;
    uint32_t owners_[mostPhysicalBarriers]; // the barrier that each hardware barrier serves
    uint8_t free_[mostPhysicalBarriers];    // ring of unused hardware barriers, dynamic mode only
    uint32_t freeHead_ = 0;
    uint32_t freeCount_ = 0;
};

bool BarrierWalk::mapBarriers() {
    const size_t before = mapped_;
    for (; mapped_ < configs_.size(); mapped_++) {
        BarrierConfig &config = configs_[mapped_];
        if (dynamic_) {
            if (freeCount_ == 0)
                break;
            config.real_id_ = free_[freeHead_];
            freeHead_ = (freeHead_ + 1) % physical_;
            freeCount_--;
        } else if (owners_[config.real_id_] != nobody) {
            break;
        }
        owners_[config.real_id_] = mapped_;
    }
    return mapped_ != before;
}

// What is satisfied once stays so, and a task can be asked very often: it goes on where it stopped.
bool BarrierWalk::isReady(const BarrierLists &lists, uint32_t &satisfied) const {
    const uint32_t waits = sizeOf(lists.waits);
    const uint32_t all = waits + sizeOf(lists.updates);
    for (; satisfied < all; satisfied++) {
        const bool wait = satisfied < waits;
        const uint32_t barrier = wait ? lists.waits->Get(satisfied) : lists.updates->Get(satisfied - waits);
        if (barrier >= configs_.size())
            bp::fail_format();
        const BarrierConfig &remaining = remaining_[barrier];
        // To wait for a barrier whose consumers are through already is a mistake, which applyTaskBarriers()
        // finds.
        const bool usedUp = wait && remaining.consumer_count_ == 0;
        if (!(owns(barrier) || usedUp) || (wait && remaining.producer_count_ != 0))
            return false;
    }
    return true;
}

void BarrierWalk::take(const Task &task, uint32_t barrier, uint16_t &count) const {
    if (!owns(barrier) || count < task.amount)
        bp::fail_internal();
    count -= task.amount;
    task.schedule.start_after_ = std::max<uint16_t>(task.schedule.start_after_, barrier + 1);
}

void BarrierWalk::release(uint32_t barrier) {
    const uint8_t id = configs_[barrier].real_id_;
    owners_[id] = nobody;
    if (dynamic_) {
        free_[(freeHead_ + freeCount_) % physical_] = id;
        freeCount_++;
    }
}

bool BarrierWalk::applyTaskBarriers(const Task &task, uint32_t &satisfied) {
    if (!isReady(task.lists, satisfied))
        return false;
    for (uint32_t i = 0; i < sizeOf(task.lists.waits); i++) {
        const uint32_t barrier = task.lists.waits->Get(i);
        BarrierConfig &remaining = remaining_[barrier];
        take(task, barrier, remaining.consumer_count_);
        task.barriers.wait_mask_ |= 1ull << configs_[barrier].real_id_;
        if (remaining.consumer_count_ == 0)
            release(barrier);
    }
    task.schedule.clean_after_ = configs_.size();
    for (uint32_t i = 0; i < sizeOf(task.lists.updates); i++) {
        const uint32_t barrier = task.lists.updates->Get(i);
        take(task, barrier, remaining_[barrier].producer_count_);
        task.barriers.post_mask_ |= 1ull << configs_[barrier].real_id_;
        task.schedule.clean_after_ = std::min<uint16_t>(task.schedule.clean_after_, barrier);
    }
    return true;
}

} // namespace

BarrierLists QzCoreNetwork::takeBarrierLists(const bp::schema::BarrierReference *reference) {
    const BarrierLists lists = barrierLists(reference);
    for (const Numbers *numbers : {lists.waits, lists.updates}) {
        // Tasks can share a list, but all of them together must not ask for more work than the blob is long.
        barrier_numbers_ += sizeOf(numbers);
        if (barrier_numbers_ > blob_size_)
            bp::fail_format();
        for (uint32_t i = 0; i < sizeOf(numbers); i++)
            if (numbers->Get(i) > greatestBarrier)
                bp::fail_internal();
    }
    return lists;
}

void QzCoreNetwork::parseBarrierConfigs() {
    const uint32_t available =
        std::min<uint32_t>(static_cast<uint8_t>(32 * resources_.nn_slice_count_), mostPhysicalBarriers);
    uint32_t used = 0;
    size_t number = 0;
    forEachTask(root_, [&](const bp::schema::Task &task) {
        const bp::schema::Barrier *const barrier = configuredBarrier(task);
        if (!barrier)
            return;
        const BarrierLists lists = barrierLists(task.associated_barriers());
        if (lists.waits || lists.updates)
            bp::fail_unsupported();
        const uint16_t id = barrier->barrier_id();
        // In dynamic mode a barrier has its number from the blob, in static mode from its place there.
        const size_t index = dynamic_barriers_ ? id : number++;
        if (index >= barrier_configs_.size())
            bp::fail_format();
        BarrierConfig &config = barrier_configs_[index];
        if (dynamic_barriers_) {
            if (config.producer_count_ || config.consumer_count_)
                bp::fail_format();
        } else {
            const bool counted = barrier->producer_count() && barrier->consumer_count();
            if (id >= available || !(counted || (flags_ & BP_FLAG_RELAXED_KERNELS)))
                bp::fail_format();
            config.real_id_ = id;
            used = std::max(used, id + 1u);
        }
        config.producer_count_ = barrier->producer_count();
        config.consumer_count_ = barrier->consumer_count();
    });
    resources_.nn_barriers_ = dynamic_barriers_ ? available : used;
}

void QzCoreNetwork::resolveBarrierDependencies() {
    BarrierWalk walk(barrier_configs_, resources_.nn_barriers_, dynamic_barriers_);
    BarrierWalk::Queue dma[2];
    BarrierWalk::Queue dpu;
    BarrierWalk::Queue kernels;
    bool moved = true;
    while (moved) {
        moved = walk.mapBarriers();
        for (int engine = 0; engine < 2; engine++) {
            moved |=
                walk.runTasks(dma[engine], dma_tasks_[engine].size(), [&](size_t i) -> BarrierWalk::Task {
                    DmaTaskInfo &info = dma_infos_[engine][i];
                    return {info.barrier_lists, info.barriers, dma_tasks_[engine][i].barriers_, 1};
                });
        }
        moved |= walk.runTasks(dpu, invariants_.size(), [&](size_t i) -> BarrierWalk::Task {
            DPUInvariant &invariant = invariants_[i];
            return {invariant_infos_[i].barrier_lists, invariant.barriers_, invariant.barriers_sched,
                    invariant.variant_count_};
        });
        moved |= walk.runTasks(kernels, invocations_.size(), [&](size_t i) -> BarrierWalk::Task {
            ActKernelInvocation &invocation = invocations_[i];
            return {invocation_infos_[i].barrier_lists, invocation.barriers_, invocation.barriers_sched, 1};
        });
    }
    // Whatever is left waits for something that never happens.
    if (!walk.allMapped() || dma[0].next < dma_tasks_[0].size() || dma[1].next < dma_tasks_[1].size() ||
        dpu.next < invariants_.size() || kernels.next < invocations_.size())
        bp::fail_format();
}

void QzCoreNetwork::linkBarriers() {
    int16_t last[256];
    std::fill(std::begin(last), std::end(last), -1);
    for (size_t i = barrier_configs_.size(); i-- > 0;) {
        BarrierConfig &config = barrier_configs_[i];
        config.next_same_id_ = last[config.real_id_];
        last[config.real_id_] = i;
    }
}

} // namespace nn
