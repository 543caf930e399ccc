// Scales and slopes of the compute engine's post-processing.
#include "parsed.h"

#include <gtest/gtest.h>

namespace {

// A macro because adjacent string literals join at compile time, which a constexpr variable could
// not do inside the table's initialisers.
#define FLOATS "input: {data_dtype: FP16}, output: {data_dtype: FP16}"

TEST(PostProcessing, Scales) {
    constexpr uint32_t half = 0x3F000000;
    constexpr uint32_t one = 0x3F800000;
    // In ppe_scale the multiplier starts at bit 16 and the shift at bit 2, so 9 << 16 | 4 << 2 is
    // multiplier 9 with shift 4. Task type 2 takes both from the input's quantisation, types 3 and
    // 5 from the output's. With floats, type 2 leaves the floating scale at one although fp_scale
    // is 0.5, and type 0 leaves it at zero.
    static constexpr struct {
        const char *invariant;
        uint32_t control; // ppe_scale_ctrl
        uint32_t floating;
        uint32_t integer; // ppe_scale
    } cases[] = {
        {"dpu_task_type: 5, ppe_task: {fp_scale: 0.5}, " FLOATS, 3, half, 1 << 16},
        {"dpu_task_type: 3, ppe_task: {fp_scale: 0.5}, " FLOATS, 3, half, 1 << 16},
        {"dpu_task_type: 2, ppe_task: {fp_scale: 0.5}, " FLOATS, 3, one, 1 << 16 | 3 << 10},
        {"dpu_task_type: 0, ppe_task: {fp_scale: 0.5}, " FLOATS, 1, 0, 1 << 16},
        {"dpu_task_type: 5, ppe_task: {scale_selector: 2}, output: {quant_mult: [9], quant_shift: [4]}", 1, 0,
         9 << 16 | 2 << 10 | 4 << 2},
        {"dpu_task_type: 3, ppe_task: {scale_selector: 2}, output: {quant_mult: [9], quant_shift: [4]}", 0, 0,
         9 << 16 | 4 << 2},
        {"dpu_task_type: 2, input: {quant_mult: [9], quant_shift: [4]}, output: {data_dtype: FP16}", 1, 0,
         9 << 16 | 3 << 10 | 4 << 2},
    };
    for (const auto &test : cases) {
        const Parsed parsed(with(minimalNetwork, "invariant: {" + std::string(test.invariant) + "}"));
        // The reference points into parsed, which has to live until the last check of the row.
        const nn::DPUInvariantRegisters &registers = parsed.network.invariants_[0].registers_;
        EXPECT_EQ(registers.ppe_scale_ctrl, test.control) << test.invariant;
        EXPECT_EQ(registers.pppe_fp_scale, test.floating) << test.invariant;
        EXPECT_EQ(registers.ppe_scale, test.integer) << test.invariant;
    }
}

TEST(PostProcessing, IntegerSlopes) {
    constexpr char newer[] = "header.version: {major: 3, minor: 34, patch: 2}, ";
    // The register holds the multiplier from bit 16 and the shift from bit 8, so 5 and 3 give
    // 0x50300. Without an operation in ppe_ops the given pair is ignored for 1 and 0. Operation 10
    // alone gives that pair too, except with I4 input, where it becomes 0 and 1.
    const struct {
        std::string changes;
        uint32_t multiplier;
        uint32_t shift;
    } cases[] = {
        {"invariant.ppe_task: {fixed_function: {ppe_ops: [1], multiplier: 5, shift: 3}}", 5, 3},
        {"invariant.ppe_task: {fixed_function: {ppe_ops: [], multiplier: 5, shift: 3}}", 1, 0},
        {newer +
             std::string("invariant.ppe_task: {fixed_function: {ppe_ops: [1, 10], multiplier: 5, shift: 3}}"),
         5, 3},
        {newer + std::string("invariant.ppe_task: {fixed_function: {ppe_ops: [10]}}"), 1, 0},
        {newer + std::string("input.data_dtype: I4, invariant.ppe_task: {fixed_function: {ppe_ops: [10]}}"),
         0, 1},
    };
    for (const auto &test : cases) {
        const Parsed parsed(with(minimalNetwork, test.changes));
        EXPECT_EQ(parsed.network.invariants_[0].registers_.ppe_prelu, test.multiplier << 16 | test.shift << 8)
            << test.changes;
    }
}

} // namespace
