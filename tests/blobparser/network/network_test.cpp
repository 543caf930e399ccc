// What the header of a blob says about the whole network.
#include "parsed.h"

#include <gtest/gtest.h>

namespace {

// Up to 3.34.1 the integer clamps are turned into half floats, so clamp_high 6 reaches the
// register as 0x4600, which is 6.0 in FP16 (1.5 times 2 to the power of 2). From 3.34.2 on the 6
// stays as it is. The minor 290 equals 34 in its low eight bits, and without a patch it ranks
// below 3.34.2.
TEST(Network, VersionDecidesHowClampsAreRead) {
    const struct {
        const char *version;
        bool newer;
    } cases[] = {
        {"major: 3, minor: 34, patch: 1", false},
        {"major: 3, minor: 34, patch: 2", true},
        {"major: 3, minor: 35", true},
        {"major: 4", true},
        {"major: 2, minor: 255", false},
        {"major: 3, minor: 290", false}, // counts as 34
    };
    for (const auto &test : cases) {
        const Parsed parsed(
            with(minimalNetwork, "header.version: {" + std::string(test.version) +
                                     "}, invariant: {output: {data_dtype: FP16}, "
                                     "ppe_task: {fixed_function: {clamp_low: 0, clamp_high: 6}}}"));
        EXPECT_EQ(parsed.network.invariants_[0].registers_.ppe_scale_hclamp, test.newer ? 6u : 0x4600u)
            << test.version;
    }
}

TEST(Network, ResourcesAndMetrics) {
    // A list among the changes replaces the old list whole, so none of the entries of
    // minimalNetwork are left to influence the results.
    const Parsed parsed(
        with(minimalNetwork,
             "processor_allocation: [{kind: 5, number: 9}, {kind: 6, number: 1, activity_factor: 0.25}, "
             "{kind: 6, number: 2.9, activity_factor: 0.5}], "
             "memory_sizes: [{kind: 1, size: 5}, {kind: 1, size: 1900.9}, {kind: 2, size: 6}, {kind: 3, "
             "size: 7}], "
             "scalability.rows: [{values: [1, 2, 3, 4, 5, 6]}, {values: [7, 8]}, {}, {}, {values: [9]}, "
             "{values: [10]}]"));
    const nn::ResourceRequirements &resources = parsed.network.resources_;
    EXPECT_EQ(resources.nn_slice_count_, 2); // the last one counts
    // The second size of kind 1 wins over the first and loses its fraction.
    EXPECT_EQ(resources.ddr_scratch_length_, 1900u);
    EXPECT_EQ(resources.nn_slice_length_, 7u);
    const nn::PerformanceMetrics &metrics = parsed.network.perf_metrics_;
    EXPECT_EQ(metrics.activity_factor, 0.25f); // and here the first
    // Five rows of five are kept. The sixth value of the first row and the whole sixth row are
    // dropped, and what a row leaves out is zero.
    const float expected[5][5] = {{1, 2, 3, 4, 5}, {7, 8}, {}, {}, {9}};
    EXPECT_EQ(std::memcmp(metrics.scalability, expected, sizeof(expected)), 0);
}

// Elements of less than a byte take a whole one.
TEST(Network, SizesOfConstants) {
    // Each section has ten elements and no data, so the size follows from type and length alone:
    // FP16 gives 10 * 2 = 20.
    const std::pair<const char *, uint64_t> cases[] = {
        {"NOT_SET", 0}, {"FP64", 80}, {"FP32", 40}, {"FP16", 20}, {"FP8", 10}, {"U64", 80},   {"U32", 40},
        {"U16", 20},    {"U8", 10},   {"I64", 80},  {"I32", 40},  {"I16", 20}, {"I8", 10},    {"I4", 10},
        {"I2", 10},     {"I4X", 10},  {"BIN", 10},  {"LOG", 10},  {"I2X", 10}, {"BFP16", 20}, {"U4", 10}};
    std::string sections;
    for (const auto &[type, size] : cases)
        sections += "{underlying_type: " + std::string(type) + ", length: 10, data: []}, ";
    const Parsed parsed(with(minimalNetwork, "binary_data: [" + sections + "]"));
    for (size_t i = 0; i < std::size(cases); i++)
        EXPECT_EQ(parsed.network.binary_data_[i].size, cases[i].second) << cases[i].first;
}

TEST(Network, OrdersHaveToAgreeWithTheStrides) {
    // The strides of dimensions 1 to 4 are 1024, 1, 128 and 16. From the largest to the smallest
    // that is 1, 3, 4, 2, just as 0x1342 says.
    EXPECT_EQ(createResult(with(minimalNetwork, "net_input.0.order: 0x1342")), BP_RESULT_SUCCESS);
    EXPECT_EQ(createResult(with(minimalNetwork, "net_input.0.order: 0x1234")),
              BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST(Network, PerformanceModesOfTheComputeEngine) {
    // The values next to the range, -1 and 4, end as 0.
    const int modes[][2] = {{-1, 0}, {0, 0}, {1, 1}, {3, 3}, {4, 0}};
    for (const auto &[mode, expected] : modes)
        EXPECT_EQ(Parsed(with(minimalNetwork, "header.dpu_perf_mode: " + std::to_string(mode)))
                      .network.act_runtime_.dpu_perf_mode,
                  expected)
            << mode;
}

} // namespace
