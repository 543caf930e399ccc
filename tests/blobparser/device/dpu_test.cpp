// Registers of the compute engine, for changes of the minimal network's only task.
#include "parsed.h"

#include <gtest/gtest.h>

#include "graph_file_generated.h"

namespace {

#define FP16 "invariant: {input: {data_dtype: FP16}, output: {data_dtype: FP16}}, "
#define NEWER "header.version: {major: 3, minor: 34, patch: 2}, "
#define PPE "invariant.ppe_task: "

TEST(DpuInvariant, Registers) {
    using R = nn::DPUInvariantRegisters;
    constexpr uint32_t padding = 0x40218220; // kernel_pad_cfg of the unchanged task
    static constexpr struct {
        const char *changes;
        uint32_t R::*field;
        uint32_t expected;
    } cases[] = {
        {"stride_y: 2", &R::kernel_pad_cfg, padding | 1 << 17 | 1 << 18},
        {"invariant.input_channel_mask: 0xF0", &R::kernel_pad_cfg, padding | 1 << 23 | 1 << 24},
        {"invariant.input_channel_mask: 0x1F0", &R::kernel_pad_cfg, padding | 1 << 23},
        {"invariant: {input_channel_mask: 0xF0, mask_is_sparse: 0}", &R::kernel_pad_cfg, padding | 1 << 23},
        {"input.data: {sparsity_index: 64, storage_element_size: 16}", &R::z_config, 0x80000001},
        {"invariant.dpu_task_type: 3", &R::elops_wload, 1 << 26 | 0x101 << 4},
        {"invariant.dpu_task_type: 2", &R::tensor_mode, 0x9812},
        {"invariant.dpu_task_type: 2", &R::ppe_cfg, 0}, // pooling has no zero point
        {"invariant.grid: 3", &R::odu_cfg, 0x06020002},
        {"invariant: {dpu_task_type: 5, input: {quant_mult: [9], quant_shift: [0]}, "
         "weights: {quant_mult: [8], quant_shift: [0]}}",
         &R::elop_scale, 9 << 16 | 8},
        {"invariant: {dpu_task_type: 5, input: {quant_mult: [9], quant_shift: [2]}, "
         "weights: {quant_mult: [8], quant_shift: [0]}}",
         &R::elop_scale, 1 << 16 | 1},
        // Post-processing
        {FP16 PPE "{fixed_function: {ppe_ops: [1], shift: 3, multiplier: 5}}", &R::ppe_fp_prelu, 0x3F200000},
        {FP16 PPE "{fixed_function: {clamp_low: 0, clamp_high: 6}}", &R::ppe_scale_hclamp, 0x4600},
        {FP16 PPE "{fixed_function: {clamp_low: 0, clamp_high: 2051}}", &R::ppe_scale_hclamp, 0x6802},
        {FP16 PPE "{fixed_function: {clamp_low: 0, clamp_high: 65503}}", &R::ppe_scale_hclamp, 0x7BFF},
        {FP16 PPE "{fixed_function: {clamp_low: 0, clamp_high: 65569}}", &R::ppe_scale_hclamp, 0x7C00},
        {FP16 PPE "{fixed_function: {clamp_low: 0, clamp_high: 131071}}", &R::ppe_scale_hclamp, 0x7C00},
        {"invariant: {input: {data_dtype: BFP16}, output: {data_dtype: BFP16}, "
         "ppe_task: {fixed_function: {clamp_low: 0, clamp_high: 257}}}",
         &R::ppe_scale_hclamp, 0x4380},
        {"output.data_dtype: I8, " PPE "{fixed_function: {clamp_low: 0, clamp_high: 6}}",
         &R::ppe_scale_hclamp, 6},
        {"output.data_dtype: I8, " PPE "{fixed_function: {clamp_low: 0}}", &R::ppe_scale_hclamp, 0x7F},
        {PPE "{fixed_function: {clamp_low: 0}}", &R::ppe_prelu, 0}, // rectified
        {NEWER FP16 PPE "{fixed_function: {ppe_ops: [9], clamp_high: 6}}", &R::ppe_scale_hclamp, 6},
        {NEWER FP16 PPE "{fp_slope: 0.5, fixed_function: {ppe_ops: [8, 10]}}", &R::ppe_fp_prelu, 0x3F000000},
    };
    for (const auto &test : cases) {
        const Parsed parsed(with(minimalNetwork, test.changes));
        EXPECT_EQ(parsed.network.invariants_[0].registers_.*test.field, test.expected) << test.changes;
    }
}

TEST(DpuInvariant, SplitInput) {
    const Parsed parsed(
        with(minimalNetwork, "invariant: {input_split: 1, whole_input: {dimensions: [1, 16, 16, 8]}}"));
    const nn::DPUInvariantRegisters &registers = parsed.network.invariants_[0].registers_;
    EXPECT_EQ(registers.se_sp_size[0], 64 * 4096u);
    EXPECT_EQ(registers.se_sp_size[1], 64 * 4096u);
    EXPECT_EQ(registers.kernel_pad_cfg, 0x40218220u | 1 << 29);
    EXPECT_EQ(registers.tensor_size0, 8u | 16 << 14);
}

TEST(DpuVariant, Registers) {
    using V = nn::dpu_runtime::DPUVariantRegisters;
    static constexpr struct {
        const char *changes;
        uint32_t V::*field;
        uint32_t expected;
    } cases[] = {
        {"kernel_width: 3, variants: [{padding_left: 1, padding_right: 1, end_x: 15}]", &V::workload_size0,
         16 | 1 << 14},
        {"invariant.explicit_windows: 1, variants.0: {input_start_x: 3, input_start_y: 4}",
         &V::workload_start0, 3 | 4 << 14},
        {"invariant.dpu_task_type: 1, end_z: 31", &V::weight_num, 32},
        {"input.dimensions: [1, 3, 8, 8], kernel_width: 3", &V::weight_size, 3 * 16},
        {"invariant.whole_output: {dimensions: [1, 16, 16, 8]}, variants: [{start_y: 8, end_y: 15}]",
         &V::te_end0, 7},
        {"variants.0.workload_id: 0xFFFF", &V::workload_cfg, 0x40080010 | 3 << 13},
    };
    for (const auto &test : cases) {
        const Parsed parsed(with(minimalNetwork, test.changes));
        EXPECT_EQ(parsed.network.variants_[0].registers_.*test.field, test.expected) << test.changes;
    }
}

TEST(Dpu, UnsupportedTasks) {
    for (const char *changes : {
             "invariant.dpu_task_type: 4",
             "kernel_width: 12",
             "stride_x: 9",
             "invariant: {dpu_task_type: 5, kernel_height: 3}",
             "invariant.permutation: 5", // a ratio of strides below 1
             "invariant.permutation: 6",
             "input.data_dtype: FP32",
             "output.data_dtype: FP32",
             "output.data_dtype: BFP16",
             FP16 PPE "{fixed_function: {ppe_ops: [1], shift: 3, multiplier: -2048}}",
             PPE "{fixed_function: {ppe_ops: [1], shift: 32}}",
             "variants.0.workload_id: 0x10000",
             "variants.0.barriers: {wait_barriers: [0]}",
             "invariant.dpu_task_type: 1, end_z: 47",
             // What would divide by zero or read past the end of a list:
             "whole_input.dimensions: [1, 16]",
             "output.strides: [1, 1024]",
             "number: 3, output.dimensions: [1, 16, 0, 8], "
             "invariant.whole_output: {dimensions: [1, 16, 1, 8]}",
             "number: 1, invariant.whole_output: {dimensions: [1, 16, 16, 8]}",
             "invariant: {input_split: 1, input: {data: {sparsity_index: 64}}}",
         })
        EXPECT_EQ(createResult(with(minimalNetwork, changes)), BP_RESULT_ERROR_UNSUPPORTED_FEATURE)
            << changes;
}

// Equal content isn't enough: only tasks that name the same table share their settings.
TEST(Dpu, NeighboursShareTheirInvariant) {
    Bytes blob =
        blobOf(with(minimalNetwork, "consumer_count: 2, content.3: " + partOf(minimalNetwork, "content.2")));
    const auto invariants = [&] {
        const nn::QzCoreNetwork network(bp::verify_blob({blob.data(), blob.size(), 2}), 0);
        return std::make_pair(network.invariants_.size(), network.invariants_[0].variant_count_);
    };
    EXPECT_EQ(invariants(), std::make_pair(size_t{2}, uint16_t{1}));

    // Offsets lead forwards, so the task that lies first is the one that can take over the other's table.
    const auto *tasks = bp::schema::GetGraphFile(blob.data())->task_lists()->Get(0)->content();
    const bp::schema::DPUTask *first = tasks->Get(2)->task_as_dpu();
    const bp::schema::DPUTask *second = tasks->Get(3)->task_as_dpu();
    if (second < first)
        std::swap(first, second);
    uint8_t *const field = const_cast<uint8_t *>(
        reinterpret_cast<const flatbuffers::Table *>(first)->GetAddressOf(bp::schema::DPUTask::VT_INVARIANT));
    const auto offset = static_cast<uint32_t>(reinterpret_cast<const uint8_t *>(second->invariant()) - field);
    std::memcpy(field, &offset, sizeof(offset));
    EXPECT_EQ(invariants(), std::make_pair(size_t{1}, uint16_t{2}));
}

TEST(Dpu, VariantsOfOneInvariantAreCountedIn16Bits) {
    const auto result = [](int count) {
        std::string variants = "{}";
        for (int i = 1; i < count; i++)
            variants += ", {}";
        return createResult(with(minimalNetwork, "variants: [" + variants + "], consumer_count: 65535"));
    };
    EXPECT_EQ(result(0xFFFF), BP_RESULT_SUCCESS);
    EXPECT_EQ(result(0x10000), BP_RESULT_ERROR_UNSUPPORTED_FEATURE);
}

} // namespace
