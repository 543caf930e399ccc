#include "mapping/merge.h"

#include "device/cmx.h"
#include "device/dma_descriptor.h"
#include "mapping/patch_table.h"
#include "support/numbers.h"
#include "support/result.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <limits>
#include <span>
#include <vector>

namespace bp {
namespace {

using namespace nn;
using JRP::AddressPatchEntry;

// Written in place of JRP::patch_mark.
constexpr uint32_t merged_mark = 0xFFABCDEF;

// The networks take turns with these hardware barriers.
constexpr uint64_t barrier_count = 8;

[[noreturn]] void fail_argument(std::source_location at = std::source_location::current()) {
    throw exception(BP_RESULT_ERROR_INVALID_ARGUMENT, at);
}

// An image was built for device address 0, so that its addresses are offsets.
struct item_t {
    const uint8_t *image;
    const HostParsedInference *head;
    const MappedInference *mapped;
    std::span<const AddressPatchEntry> patches;
    // Those of them that have to do with the kernel data. They come behind the entries for the image's own
    // arrays; a table without such entries doesn't tell them apart.
    std::span<const AddressPatchEntry> kernel_patches;
    bool tells_kernel_patches;
    std::span<const uint8_t> kernel_data; // null with a size: zeros
    uint64_t argument_patches;

    explicit item_t(const merge_item_t &item)
        : image(static_cast<const uint8_t *>(item.inference)),
          head(reinterpret_cast<const HostParsedInference *>(image)) {
        if (!image || head->mapped_inference_count == 0 || !item.patch_table_size || !item.kernel_data_size)
            fail_argument();
        // The addresses of an image built for another place would lead out of it.
        if (head->mapped_inference_address != firstMappedInference)
            fail_argument();
        mapped = at<MappedInference>(firstMappedInference);
        if (item.patch_table)
            patches = {static_cast<const AddressPatchEntry *>(item.patch_table),
                       *item.patch_table_size / sizeof(AddressPatchEntry)};
        const auto own =
            std::find_if(patches.rbegin(), patches.rend(), [](const auto &patch) { return patch.attr1; });
        tells_kernel_patches = own != patches.rend();
        kernel_patches = {tells_kernel_patches ? own.base() : patches.end(), patches.end()};
        kernel_data = {static_cast<const uint8_t *>(item.kernel_data), *item.kernel_data_size};
        argument_patches = uint64_t{item.input_arg_patches} + item.output_arg_patches;
    }

    // Bytes that the item takes of the merged kernel data.
    uint64_t kernel_data_share() const { return (kernel_data.size() + 4095) & ~uint64_t{4095}; }

    template <typename Record>
    const Record *at(uint64_t offset) const {
        return reinterpret_cast<const Record *>(image + offset);
    }
    template <typename Record>
    std::span<const Record> records(const ArrayReference &array) const {
        return {at<Record>(array.address), array.count};
    }
};

struct merged_sizes_t {
    ArrayCounts counts = {};
    ArrayLayout layout = {};
    uint64_t inference = 0;
    uint64_t patch_table = 0;
    uint64_t kernel_data = 0;
};

constexpr uint64_t own_patches = 1 + arrayKinds;
constexpr uint64_t first_array = firstMappedInference + sizeof(MappedInference);

// Entries for places in the kernel data.
bool is_argument_patch(const AddressPatchEntry &patch) {
    return !patch.attr1 && patch.op == JRP::patch_op_kernel_args;
}

// The most bytes of entries that an item hands on: its table's share for one copy of the network, as only the
// first copy is merged. Of the entries for kernel arguments the caller can ask for those of all copies.
uint64_t patch_share(const item_t &item) {
    const uint64_t copies = item.head->mapped_inference_count;
    const uint64_t patches = std::count_if(item.patches.begin(), item.patches.end(),
                                           [](const auto &patch) { return !patch.attr1; });
    const uint64_t arguments = std::count_if(item.patches.begin(), item.patches.end(), is_argument_patch);
    const uint64_t asked = std::min(item.argument_patches, arguments);
    const uint64_t extra = asked - std::min(asked, arguments / copies);
    return patches * sizeof(AddressPatchEntry) / copies + extra * sizeof(AddressPatchEntry);
}

merged_sizes_t measure(std::span<const item_t> items) {
    merged_sizes_t sizes;
    for (const item_t &item : items) {
        const ArrayCounts counts = arrayCounts(*item.mapped);
        for (size_t kind = 0; kind < barrierArray; kind++)
            sizes.counts[kind] += counts[kind];
        sizes.patch_table += patch_share(item);
        sizes.kernel_data += item.kernel_data_share();
    }
    sizes.counts[barrierArray] = items.size();
    const auto layout = layOutArrays(sizes.counts, first_array);
    if (!layout)
        fail_argument();
    sizes.layout = *layout;
    sizes.inference = align64(layout->end);
    sizes.patch_table += own_patches * sizeof(AddressPatchEntry);
    return sizes;
}

class bp_merged_inference_t {
public:
    bp_merged_inference_t(const merge_output_t &output, const merged_sizes_t &sizes,
                          std::span<const item_t> items)
        : output_(output), sizes_(sizes), items_(items), image_(static_cast<uint8_t *>(output.inference)),
          head_(*reinterpret_cast<HostParsedInference *>(image_)),
          mapped_(*reinterpret_cast<MappedInference *>(image_ + firstMappedInference)),
          patches_(static_cast<AddressPatchEntry *>(output.patch_table),
                   *output.patch_table_size / sizeof(AddressPatchEntry)),
          kernel_data_(static_cast<uint8_t *>(output.kernel_data), *output.kernel_data_size) {}

    void build_merged_inference();

private:
    void start();
    void add(const item_t &item);
    void add_variants(const item_t &item);
    void add_invariants(const item_t &item);
    void add_dma_tasks(const item_t &item);
    void add_kernels(const item_t &item);
    void add_kernel_arguments(const item_t &item);
    void add_runtime(const item_t &item);
    void add_barrier_config(uint64_t producers);
    void add_own_patches();

    void set_barriers(BarrierSet &barriers, BarrierSchedule &schedule) const;
    BarrierSchedule schedule() const {
        return {static_cast<uint16_t>(number_ + 1), static_cast<uint16_t>(number_)};
    }
    uint64_t wait_mask() const { return number_ > 0 ? 1ull << (number_ - 1) % barrier_count : 0; }
    uint64_t post_mask() const { return 1ull << number_ % barrier_count; }

    template <typename Record>
    Record *array(size_t kind) const {
        return reinterpret_cast<Record *>(image_ + sizes_.layout.offsets[kind]);
    }
    void emit(const AddressPatchEntry &entry);
    // Takes over the entries of a place if its low 32 bits are marked; the upper ones stay as they are.
    // Entries for the item's kernel data follow it to its new place; with `all_follow` the others do, too.
    void move_patches(const item_t &item, const void *from, void *to, bool all_follow = false);
    // For a field of 32 bits or an array of them.
    template <typename Field>
    void move_patches_of(const item_t &item, const Field &from, Field &to, bool all_follow = false) {
        for (size_t offset = 0; offset < sizeof(Field); offset += sizeof(uint32_t))
            move_patches(item, reinterpret_cast<const uint8_t *>(&from) + offset,
                         reinterpret_cast<uint8_t *>(&to) + offset, all_follow);
    }

    const merge_output_t &output_;
    const merged_sizes_t &sizes_;
    const std::span<const item_t> items_;
    uint8_t *const image_;
    HostParsedInference &head_;
    MappedInference &mapped_;
    const std::span<AddressPatchEntry> patches_;
    const std::span<uint8_t> kernel_data_;
    size_t patch_count_ = 0;
    const ActRuntimeConfig *last_runtime_ = nullptr; // of the networks with kernels

    // The item that is being added, and what was added before it.
    uint64_t number_ = 0;
    std::vector<const AddressPatchEntry *> item_patches_; // of the image, by place
    uint64_t kernel_data_offset_ = 0;
    ArrayCounts done_ = {};
};

void bp_merged_inference_t::build_merged_inference() {
    start();
    for (const item_t &item : items_)
        add(item);
    add_own_patches();
    // Nothing must be left over from what the buffers held before.
    std::memset(patches_.data() + patch_count_, 0,
                *output_.patch_table_size - patch_count_ * sizeof(AddressPatchEntry));
    std::fill(kernel_data_.begin() + kernel_data_offset_, kernel_data_.end(), 0);
}

void bp_merged_inference_t::start() {
    // The lengths at the start are the caller's. All else that isn't copied from the items is 0.
    constexpr uint64_t own = offsetof(ResourceRequirements, reserved0);
    std::memset(image_ + own, 0, *output_.inference_size - own);
    const auto host_address = [this](uint64_t offset) { return reinterpret_cast<uint64_t>(image_) + offset; };
    head_.mapped_inference_address = host_address(firstMappedInference);
    head_.mapped_inference_count = 1;
    head_.resources.nn_barriers_ = std::min<uint64_t>(items_.size(), barrier_count);
    for (size_t kind = 0; kind < arrayKinds; kind++)
        arrayReference(mapped_, kind) = {host_address(sizes_.layout.offsets[kind]), sizes_.counts[kind]};
    for (const item_t &item : items_)
        if (item.mapped->act_kernel_invocations.count)
            last_runtime_ = &item.mapped->vqxRtConfigs_;
}

void bp_merged_inference_t::add(const item_t &item) {
    const uint64_t stored = item.kernel_data.data() ? item.kernel_data.size() : 0;
    const auto kernel_data = kernel_data_.begin() + kernel_data_offset_;
    std::copy_n(item.kernel_data.begin(), stored, kernel_data);
    std::fill(kernel_data + stored, kernel_data + item.kernel_data_share(), 0);

    item_patches_.clear();
    for (const AddressPatchEntry &patch : item.patches)
        if (!patch.attr1 && patch.op != JRP::patch_op_kernel_args)
            item_patches_.push_back(&patch);
    std::stable_sort(item_patches_.begin(), item_patches_.end(),
                     [](const auto *a, const auto *b) { return a->dst_offset < b->dst_offset; });

    head_.resources.nn_slice_count_ =
        std::max(head_.resources.nn_slice_count_, item.head->resources.nn_slice_count_);
    if (number_ == 0) {
        head_.metrics = item.head->metrics;
        mapped_.mapped_inference_version = item.mapped->mapped_inference_version;
    }
    add_variants(item);
    add_invariants(item);
    add_dma_tasks(item);
    add_kernels(item);
    add_barrier_config(item.mapped->variants.count + item.mapped->dmaTasks_[0].count +
                       item.mapped->act_kernel_invocations.count);

    const ArrayCounts counts = arrayCounts(*item.mapped);
    for (size_t kind = 0; kind < arrayKinds; kind++)
        done_[kind] += counts[kind];
    kernel_data_offset_ += item.kernel_data_share();
    number_++;
}

void bp_merged_inference_t::add_variants(const item_t &item) {
    auto *merged = array<dpu_runtime::DPUVariant>(variantArray) + done_[variantArray];
    for (const auto &variant : item.records<dpu_runtime::DPUVariant>(item.mapped->variants)) {
        *merged = variant;
        move_patches_of(item, variant.weight_table_offset_, merged->weight_table_offset_);
        merged->invariant_index_ += done_[invariantArray];
        merged->invariant_ = invariantRing(0).slot(merged->invariant_index_);
        merged++;
    }
}

void bp_merged_inference_t::add_invariants(const item_t &item) {
    auto *merged = array<DPUInvariant>(invariantArray) + done_[invariantArray];
    for (const auto &invariant : item.records<DPUInvariant>(item.mapped->invariants)) {
        *merged = invariant;
        const DPUInvariantRegisters &from = invariant.registers_;
        DPUInvariantRegisters &to = merged->registers_;
        for (int i = 1; i < 4; i++)
            move_patches_of(item, from.se_sp_addr[i][0], to.se_sp_addr[i][0]);
        move_patches_of(item, from.act_offset, to.act_offset);
        move_patches_of(item, from.base_adr[0], to.base_adr[0]);
        move_patches_of(item, from.base_adr[1], to.base_adr[1]);
        move_patches_of(item, from.wt_offset, to.wt_offset);
        move_patches_of(item, from.weight_start, to.weight_start);
        move_patches_of(item, from.tensor_start, to.tensor_start);
        set_barriers(merged->barriers_, merged->barriers_sched);
        merged++;
    }
}

void bp_merged_inference_t::add_dma_tasks(const item_t &item) {
    uint64_t index = done_[dmaArray0];
    for (const auto &task : item.records<DMATask>(item.mapped->dmaTasks_[0])) {
        DMATask &merged = array<DMATask>(dmaArray0)[index];
        merged = task;
        move_patches(item, &task.transaction_.src, &merged.transaction_.src);
        move_patches(item, &task.transaction_.dst, &merged.transaction_.dst);
        if (++index < sizes_.counts[dmaArray0])
            dma_descriptor_set_next(merged.transaction_, dmaRing(0).slot(index));
        dma_descriptor_set_barriers(merged.transaction_, {post_mask(), wait_mask()});
        merged.barriers_ = schedule();
    }
}

void bp_merged_inference_t::add_kernels(const item_t &item) {
    const bool all_follow = !item.tells_kernel_patches;
    uint64_t index = done_[invocationArray];
    for (const auto &invocation : item.records<ActKernelInvocation>(item.mapped->act_kernel_invocations)) {
        ActKernelInvocation &merged = array<ActKernelInvocation>(invocationArray)[index];
        merged = invocation;
        merged.kernel_range_index += done_[rangeArray];
        merged.range_ = kernelRangeRing(0).slot(merged.kernel_range_index);
        merged.invo_index = index++;
        move_patches_of(item, invocation.kernel_args, merged.kernel_args, all_follow);
        move_patches_of(item, invocation.data_window_base, merged.data_window_base, all_follow);
        // Callers expect performance packets in the merged kernel data, wherever the item had them.
        move_patches_of(item, invocation.perf_packet_out, merged.perf_packet_out, true);
        set_barriers(merged.barriers_, merged.barriers_sched);
        // In the merged table these follow the entries of the first invocation.
        if (index == done_[invocationArray] + 1)
            add_kernel_arguments(item);
    }
    auto *merged = array<ActKernelRange>(rangeArray) + done_[rangeArray];
    for (const auto &range : item.records<ActKernelRange>(item.mapped->actKRanges)) {
        *merged = range;
        move_patches_of(item, range.text_window_base, merged->text_window_base, all_follow);
        merged++;
    }
    if (item.mapped->act_kernel_invocations.count)
        add_runtime(item);
}

void bp_merged_inference_t::add_kernel_arguments(const item_t &item) {
    uint64_t left = item.argument_patches;
    for (auto patch = item.patches.begin(); left > 0; ++patch) {
        if (patch == item.patches.end())
            fail_argument();
        if (!is_argument_patch(*patch))
            continue;
        AddressPatchEntry entry = *patch;
        entry.dst_offset += kernel_data_offset_;
        emit(entry);
        left--;
    }
}

// The last network's runtime serves them all. Its fixed addresses must not be patched for those before it.
void bp_merged_inference_t::add_runtime(const item_t &item) {
    const ActRuntimeConfig &from = item.mapped->vqxRtConfigs_;
    ActRuntimeConfig &to = mapped_.vqxRtConfigs_;
    to = from;
    const auto move = [&](const uint32_t &address, uint32_t &merged, uint32_t last) {
        if (last == 0 || last == JRP::patch_mark)
            move_patches_of(item, address, merged, !item.tells_kernel_patches);
    };
    move(from.act_rt_window_base, to.act_rt_window_base, last_runtime_->act_rt_window_base);
    for (size_t i = 0; i < std::size(from.stack_frames); i++)
        move(from.stack_frames[i], to.stack_frames[i], last_runtime_->stack_frames[i]);
}

// Each network produces for the next one.
void bp_merged_inference_t::add_barrier_config(uint64_t producers) {
    if (producers > std::numeric_limits<uint16_t>::max())
        fail_internal();
    BarrierConfig *const barrier = array<BarrierConfig>(barrierArray) + number_;
    barrier->real_id_ = number_ % barrier_count;
    barrier->next_same_id_ = number_ + barrier_count < items_.size() ? number_ + barrier_count : -1;
    barrier->producer_count_ = producers;
    if (number_ > 0)
        barrier[-1].consumer_count_ = producers;
}

void bp_merged_inference_t::add_own_patches() {
    const auto add_own = [this](uint64_t &field) {
        AddressPatchEntry entry = {};
        entry.dst_offset = reinterpret_cast<uint8_t *>(&field) - image_;
        entry.src0_handle = output_.inference_handle;
        entry.src0_offset = field - reinterpret_cast<uint64_t>(image_);
        entry.attr0 = 1;
        entry.attr1 = 1;
        entry.mask = ~uint64_t{0};
        entry.size = sizeof(field);
        emit(entry);
    };
    add_own(head_.mapped_inference_address);
    for (size_t kind = 0; kind < arrayKinds; kind++)
        add_own(arrayReference(mapped_, kind).address);
}

void bp_merged_inference_t::set_barriers(BarrierSet &barriers, BarrierSchedule &schedule) const {
    setWaitMask(barriers, wait_mask());
    barriers.post_mask_ = post_mask();
    schedule = this->schedule();
}

void bp_merged_inference_t::emit(const AddressPatchEntry &entry) {
    if (patch_count_ == patches_.size())
        fail_argument();
    patches_[patch_count_++] = entry;
}

void bp_merged_inference_t::move_patches(const item_t &item, const void *from, void *to, bool all_follow) {
    uint32_t value;
    std::memcpy(&value, from, sizeof(value));
    if (value != JRP::patch_mark)
        return;
    const int64_t place = static_cast<const uint8_t *>(from) - item.image;
    auto patch = std::lower_bound(item_patches_.begin(), item_patches_.end(), place,
                                  [](const auto *patch, int64_t place) { return patch->dst_offset < place; });
    for (; patch != item_patches_.end() && (*patch)->dst_offset == place; ++patch) {
        AddressPatchEntry entry = **patch;
        entry.dst_offset = static_cast<uint8_t *>(to) - image_;
        if (all_follow || *patch >= item.kernel_patches.data()) {
            entry.src0_offset += kernel_data_offset_;
            if (output_.kernel_data_handle)
                entry.src0_handle = output_.kernel_data_handle;
        }
        emit(entry);
    }
    std::memcpy(to, &merged_mark, sizeof(merged_mark));
}

} // namespace

__bp_result_t merge_inferences(const merge_item_t *items, uint64_t count, const merge_output_t &output) {
    constexpr uint64_t most_items = 0x7FFF; // barriers number them in 16 bits
    if (!output.inference_size || !output.patch_table_size || !output.kernel_data_size || (!items && count) ||
        count > most_items)
        fail_argument();
    const std::vector<item_t> opened(items, items + count);
    const merged_sizes_t sizes = measure(opened);
    constexpr uint64_t greatest = std::numeric_limits<uint32_t>::max();
    if (sizes.inference > greatest || sizes.patch_table > greatest || sizes.kernel_data > greatest)
        fail_argument();
    if (!output.inference && !output.patch_table && !output.kernel_data) {
        *output.inference_size = sizes.inference;
        *output.patch_table_size = sizes.patch_table;
        *output.kernel_data_size = sizes.kernel_data;
        return BP_RESULT_SUCCESS;
    }
    if (!output.inference || !output.patch_table || !output.kernel_data ||
        *output.inference_size < sizes.inference || *output.patch_table_size < sizes.patch_table ||
        *output.kernel_data_size < sizes.kernel_data)
        fail_argument();
    bp_merged_inference_t(output, sizes, opened).build_merged_inference();
    return BP_RESULT_SUCCESS;
}

} // namespace bp
