// Which hardware barriers the tasks of a network get.
#include "parsed.h"

#include <gtest/gtest.h>

namespace {

// A network of DMA tasks and barriers; the tasks copy nothing.
struct Schedule {
    std::string barriers;
    std::string tasks;
    std::string modes = "";
    uint32_t slices = 2;

    void barrier(int id, int producers, int consumers) {
        barriers +=
            "{task_type: controller, task: {task_type: barrier_configuration, task: {barrier: {barrier_id: " +
            std::to_string(id) + ", producer_count: " + std::to_string(producers) +
            ", consumer_count: " + std::to_string(consumers) + "}}}},";
    }
    void task(const std::string &waits, const std::string &updates, int port = 0) {
        tasks += "{associated_barriers: {wait_barriers: [" + waits + "], update_barriers: [" + updates +
                 "]}, task_type: dma, task: {port: " + std::to_string(port) + "}},";
    }
    std::string text() const {
        return with(minimalNetwork, "header.barrier_modes: [" + modes +
                                        "], number: " + std::to_string(slices) +
                                        ", task_lists: [{content: [" + barriers + tasks + "]}]");
    }
    __bp_result_t result(uint64_t flags = 0) const { return createResult(text(), BP_FLAG_JRP | flags); }
};

TEST(Barriers, StaticModeReusesHardwareBarriers) {
    Schedule schedule;
    schedule.barrier(0, 1, 2);
    schedule.barrier(1, 1, 1);
    schedule.barrier(0, 1, 1);
    schedule.task("", "0");
    schedule.task("0", "1");
    schedule.task("1", "2", 1); // has to wait until both consumers of barrier 0 are through
    schedule.task("0", "");
    schedule.task("2", "", 1);
    const Parsed parsed(schedule.text());
    const auto &configs = parsed.network.barrier_configs_;
    EXPECT_EQ(parsed.network.resources_.nn_barriers_, 2);
    EXPECT_EQ(configs[0].next_same_id_, 2);
    EXPECT_EQ(configs[1].next_same_id_, -1);
    EXPECT_EQ(configs[2].next_same_id_, -1);

    const auto &info = parsed.network.dma_infos_[1][0];
    const auto &timing = parsed.network.dma_tasks_[1][0].barriers_;
    EXPECT_EQ(info.barriers.wait_mask_, 2u);
    EXPECT_EQ(info.barriers.post_mask_, 1u);
    EXPECT_EQ(timing.start_after_, 3);
    EXPECT_EQ(timing.clean_after_, 2);
    EXPECT_EQ(parsed.network.dma_tasks_[0][2].barriers_.clean_after_, 3); // updates nothing
}

TEST(Barriers, DynamicModeChainsAnyNumberOfThem) {
    for (const int length : {33, 200}) {
        Schedule schedule;
        schedule.modes = "0, 1";
        schedule.slices = 1;
        for (int i = 0; i < length; i++)
            schedule.barrier(i, 1, 1);
        schedule.task("", "0");
        for (int i = 1; i < length; i++)
            schedule.task(std::to_string(i - 1), std::to_string(i));
        schedule.task(std::to_string(length - 1), "");
        const Parsed parsed(schedule.text());
        const auto &configs = parsed.network.barrier_configs_;
        EXPECT_EQ(parsed.network.resources_.nn_barriers_, 32);
        for (int i = 0; i < length; i++) {
            EXPECT_EQ(configs[i].real_id_, i % 32);
            EXPECT_EQ(configs[i].next_same_id_, i + 32 < length ? i + 32 : -1);
            EXPECT_EQ(parsed.network.dma_infos_[0][i].barriers.post_mask_, 1ull << i % 32);
            EXPECT_EQ(parsed.network.dma_infos_[0][i + 1].barriers.wait_mask_, 1ull << i % 32);
        }
    }
}

TEST(Barriers, ReplacingListsWin) {
    Schedule schedule;
    schedule.barrier(5, 1, 1);
    schedule.task("", "0");
    schedule.task("77], virtual_wait_barriers: [0", "");
    const Parsed parsed(schedule.text());
    EXPECT_EQ(parsed.network.dma_infos_[0][1].barriers.wait_mask_, 1u << 5);
}

// Masks with bits in one byte are also written as that byte and its number, counted from 1.
TEST(Barriers, GroupsOfWaitMasks) {
    const struct {
        uint64_t mask;
        uint8_t group, byte;
    } cases[] = {{0, 0, 0}, {0x81, 1, 0x81}, {0xFF00, 2, 0xFF}, {0x180, 0, 0}, {1ull << 63, 8, 0x80}};
    for (const auto &test : cases) {
        nn::BarrierSet barriers = {7, 0, 7, 7, {}};
        nn::setWaitMask(barriers, test.mask);
        EXPECT_EQ(barriers.wait_mask_, test.mask);
        EXPECT_EQ(barriers.group_, test.group) << test.mask;
        EXPECT_EQ(barriers.mask_, test.byte) << test.mask;
    }
}

TEST(Barriers, ImpossibleSchedulesAreRefused) {
    const auto one = [](int id, int producers, int consumers, const char *waits, const char *updates) {
        Schedule schedule;
        schedule.barrier(id, producers, consumers);
        schedule.task(waits, updates);
        schedule.task("0", "");
        return schedule;
    };
    EXPECT_EQ(one(0, 1, 1, "", "0").result(), BP_RESULT_SUCCESS);
    EXPECT_EQ(one(0, 1, 1, "0", "0").result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);     // waits for itself
    EXPECT_EQ(one(0, 1, 1, "", "0, 1").result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);   // no such barrier
    EXPECT_EQ(one(64, 1, 1, "", "0").result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);     // no such hardware
    EXPECT_EQ(one(0xFFFF, 1, 1, "", "0").result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT); // negative
    EXPECT_EQ(one(0, 1, 0, "", "0").result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    EXPECT_EQ(one(0, 1, 1, "", "0, 0").result(), BP_RESULT_ERROR_INTERNAL); // more updates than producers
    EXPECT_EQ(one(0, 1, 1, "", "0x8000").result(), BP_RESULT_ERROR_INTERNAL);
    EXPECT_EQ(one(0, 1, 1, "0", "0").result(BP_FLAG_NO_BARRIER_WALK), BP_RESULT_SUCCESS);

    // Each slice has 32, up to 64 in all.
    const uint32_t hardware[][2] = {{1, 32}, {2, 64}, {3, 64}};
    for (const auto &[slices, count] : hardware) {
        Schedule last = one(count - 1, 1, 1, "", "0");
        Schedule beyond = one(count, 1, 1, "", "0");
        last.slices = beyond.slices = slices;
        EXPECT_EQ(last.result(), BP_RESULT_SUCCESS) << slices;
        EXPECT_EQ(beyond.result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT) << slices;
    }

    for (const char *modes : {"", "1"}) {
        Schedule crowded = one(0, 1, 1, "", "0");
        crowded.task("0", ""); // more waits than consumers
        crowded.modes = modes;
        EXPECT_EQ(crowded.result(), BP_RESULT_ERROR_INTERNAL) << modes;
    }

    Schedule twice = one(0, 1, 1, "", "0");
    twice.barrier(0, 1, 1);
    twice.modes = "1";
    EXPECT_EQ(twice.result(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    EXPECT_EQ(createResult(with(minimalNetwork, "content.0.associated_barriers: {wait_barriers: [0]}")),
              BP_RESULT_ERROR_UNSUPPORTED_FEATURE);
}

} // namespace
