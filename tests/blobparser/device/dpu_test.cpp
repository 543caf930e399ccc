// Registers of the compute engine, for changes of the minimal network's only task.
#include "parsed.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>

#include "graph_file_generated.h"

namespace {

// These end in a comma or a colon so that the compiler can join them with the next literal: PPE
// and a braced value read as one change, and FP16 or NEWER in front adds to the same list.
#define FP16 "invariant: {input: {data_dtype: FP16}, output: {data_dtype: FP16}}, "
#define NEWER "header.version: {major: 3, minor: 34, patch: 2}, "
#define PPE "invariant.ppe_task: "

// The registers of one task with one workload, in the order of the image.
struct Task : nn::DPUInvariantRegisters, nn::dpu_runtime::DPUVariantRegisters {
    uint32_t weight_table_offset;
};

// Failures are reported by these names, so their order has to follow the words of Task in memory:
// the invariant's registers, the variant's, then the table offset. The assertion below catches a
// missing name, but a swapped pair would still compile and blame the wrong register.
constexpr const char *registerNames[] = {
    // clang-format off
    "se_sp_addr[0][0]", "se_sp_addr[0][1]", "se_sp_addr[1][0]", "se_sp_addr[1][1]",
    "se_sp_addr[2][0]", "se_sp_addr[2][1]", "se_sp_addr[3][0]", "se_sp_addr[3][1]",
    "se_sp_size[0]", "se_sp_size[1]", "se_sp_size[2]", "z_config", "kernel_pad_cfg",
    "weight_size_placeholder", "weight_num_placeholder", "weight_start", "tensor_size0", "tensor_size1",
    "tensor_start", "tensor_mode", "elop_sparsity_addr", "elop_se_addr", "elops_wload",
    "act_offset[0]", "act_offset[1]", "act_offset[2]", "act_offset[3]", "base_offset_a", "base_offset_b",
    "wt_offset", "odu_cfg", "odu_be_size", "odu_be_cnt", "se_size", "te_dim0", "te_dim1", "pt_base", "sp_base",
    "base_ptr_a", "base_ptr_b", "base_adr[0]", "base_adr[1]", "base_adr[2]", "base_adr[3]",
    "odu_cast[0]", "odu_cast[1]", "odu_cast[2]", "mpe_cfg", "mpe_bus_data_sel", "elop_scale",
    "ppe_cfg", "ppe_bias", "ppe_scale", "ppe_scale_ctrl", "ppe_prelu", "vpu2p0_rsvd_1", "vpu2p0_rsvd_2",
    "ppe_scale_hclamp", "ppe_scale_lclamp", "vpu2p0_rsvd_3", "ppe_misc",
    "ppe_fp_bias", "pppe_fp_scale", "ppe_fp_prelu", "ppe_fp_cfg",
    "workload_size0", "workload_size1", "workload_start0", "workload_start1", "workload_cfg",
    "te_end0", "te_end1", "te_beg0", "te_beg1", "weight_size", "weight_num", "weight_table_offset",
    // clang-format on
};
static_assert(sizeof(Task) == 4 * std::size(registerNames));

// Data offsets on a tile count from here: data_index 0x100 on the first becomes 0x2E014100. The
// tiles lie 0x200000 apart, a distance that returns in the broadcast register and in the
// invariants' addresses.
constexpr uint32_t tile0 = 0x2E014000;
constexpr uint32_t tile1 = 0x2E214000;

// A convolution whose sizes, strides, paddings and codes all differ, so that each is known by its value.
constexpr char convolution[] = R"(
    invariant: {
        kernel_height: 3, kernel_width: 5, stride_y: 2, stride_x: 4, padding_left: 4, padding_top: 1,
        whole_input: {dimensions: [1, 48, 41, 51]},
        input: {dimensions: [1, 48, 41, 51], data: {data_index: 0x100}, data_dtype: I8, swizzling: 5},
        whole_output: {dimensions: [1, 64, 20, 12]},
        output: {dimensions: [1, 64, 20, 12], strides: [1, 15360, 1, 768, 64], swizzling: 2},
        weights: {dimensions: [64, 48, 3, 5], swizzling: 3}
    },
    variants: [{padding_left: 1, padding_right: 2, padding_top: 3, padding_bottom: 4,
                start_x: 2, start_y: 3, start_z: 16, end_x: 9, end_y: 14, end_z: 47}])";

// Works out by hand what the parser should write for the network above, with sums and shifts
// spelled out so that the parts can be traced to values there. The rows start from this result, so
// a change here reaches those that don't set the same register.
Task convolutionRegisters() {
    Task task = {};
    task.se_sp_addr[1][0] = task.se_sp_addr[2][0] = task.se_sp_addr[3][0] = 0x20000;
    task.z_config = 1u << 31;
    // Kernel width 5 sits at bit 9 and height 3 at bit 5. The strides differ, so bit 17 is set and
    // the vertical stride less one, 2 - 1, goes to bit 18; the rows with equal strides have both
    // bits clear.
    task.kernel_pad_cfg = 1 << 30 | 1 << 21 | 1 << 18 | 1 << 17 | 1 << 16 | 1 << 15 | 5 << 9 | 3 << 5;
    task.weight_start = tile0 + 0x1000;
    // Dimensions run batch, channels, height, width: 41 rows go to bit 14, 51 columns below them,
    // and the 48 channels into the next register.
    task.tensor_size0 = 41 << 14 | 51;
    task.tensor_size1 = 48;
    // Bit 8 takes the horizontal stride less one, 4 - 1 = 3. Bit 4 takes the input's type code, 2
    // for I8, and the lowest bits that of the weights.
    task.tensor_mode = 1 << 11 | 3 << 8 | 2 << 4 | 1;
    std::ranges::fill(task.act_offset, tile0 + 0x100);
    task.base_offset_a = 0x200;
    task.base_offset_b = 0x602;
    task.wt_offset = tile0;
    task.odu_cfg = 1 << 26 | 2 << 21 | 1 << 17 | 2;
    // Sizes are stored less one: 64 channels as 63, 20 rows as 19 and 12 columns as 11.
    task.te_dim0 = 63 << 13 | 19;
    task.te_dim1 = 11;
    task.base_adr[0] = task.base_adr[1] = tile0 + 0x400;
    task.mpe_cfg = 5 << 8 | 3;
    task.ppe_cfg = 7;
    task.ppe_scale = 1 << 16;
    task.ppe_prelu = 1 << 16;
    task.ppe_scale_hclamp = 0xFF;
    task.ppe_fp_cfg = 1 << 3;

    // The input window follows from the output range: rows 3 to 14 are 11 steps of stride 2, less
    // the paddings 3 and 4, plus the kernel's 3, which makes 18. Columns 2 to 9 give 4 * 7 - 1 - 2
    // + 5 = 30. The paddings are the variant's, not the invariant's.
    task.workload_size0 = (2 * 11 - 3 - 4 + 3) << 14 | (4 * 7 - 1 - 2 + 5);
    // The variant's paddings in the order right, bottom, left, top, above the 48 input channels.
    task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 48;
    // The start takes both kinds of padding: output row 3 times stride 2, less the invariant's top
    // padding 1, plus the variant's 3, is input row 8. For columns it is 4 * 2 - 4 + 1 = 5.
    task.workload_start0 = (2 * 3 - 1 + 3) << 14 | (4 * 2 - 4 + 1);
    task.workload_cfg = 1 << 30 | 3 << 27 | 1 << 19 | 5 << 6 | 1 << 4;
    task.te_end0 = 47 << 13 | 14;
    task.te_end1 = 9;
    task.te_beg0 = 16 << 13 | 3;
    task.te_beg1 = 2;
    // The weights of one kernel, 5 wide, 48 channels deep and 3 high. The next register counts the
    // kernels, 47 - 16 + 1 = 32.
    task.weight_size = 5 * 48 * 3;
    task.weight_num = 32;
    // A table entry takes 16 bytes, so a variant that starts at channel 16 starts 256 bytes into
    // the table.
    task.weight_table_offset = tile0 + 0x1000 + 16 * 16;
    return task;
}

// Each row says what differs from the convolution, in the network and in its registers.
const struct {
    const char *name;
    const char *changes;
    // Overwrites the registers that the changes affect. What a row leaves out is compared too, and
    // so has to stay as it is for the convolution.
    void (*apply)(Task &);
} rows[] = {
    {"continued convolution with a slope",
     "invariant: {is_cont_conv: 1, ppe_task: {fixed_function: {ppe_ops: [1], multiplier: 5, shift: 3}}}",
     [](Task &task) {
         // The slope stays a pair of integers here, 5 over 2 to the power of 3. With FP16 tensors
         // the same pair becomes one number, 0.625, in ppe_fp_prelu.
         task.ppe_prelu = 5 << 16 | 3 << 8;
         task.workload_cfg |= 1 << 3;
     }},
    {"convolution of a few channels",
     "invariant: {dpu_task_type: 7, grid: 3, stride_x: 2, input_channel_mask: 0xF0, odu_mode: 1, "
     "permutation: 1, ppe_task: {fixed_function: {clamp_low: 0, clamp_high: 6}}, "
     "whole_input: {dimensions: [1, 3, 41, 51]}, input: {dimensions: [1, 3, 41, 51]}, "
     "output: {strides: [2, 30720, 2, 128, 2560], data_dtype: FP16}}",
     [](Task &task) {
         task.z_config = 1u << 31 | 0xF0 << 13;
         task.kernel_pad_cfg = 1 << 30 | 1 << 24 | 1 << 23 | 1 << 21 | 1 << 16 | 1 << 15 | 5 << 9 | 3 << 5;
         // Three input channels are padded up to 16, and the workload and the weights' size count
         // 16 as well.
         task.tensor_size1 = 16;
         task.tensor_mode = 1 << 11 | 1 << 8 | 2 << 4 | 1;
         task.odu_cfg = 1 << 27 | 1 << 26 | 1 << 25 | 2 << 21 | 1 << 18 | 1 << 17;
         task.ppe_cfg = 0;
         task.ppe_prelu = 0;
         // This network's FP16 output gets its upper clamp as FP16 bits: 6 is 0x4600. The newer
         // network of the next row gets the number as it stands, 11.
         task.ppe_scale_hclamp = 0x4600;
         task.ppe_scale_lclamp = 0x80000000;
         task.ppe_misc = 1 << 8;
         task.workload_size0 = 18 << 14 | (2 * 7 - 1 - 2 + 5);
         task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 16;
         task.workload_start0 = 8 << 14 | (2 * 2 - 4 + 1);
         task.workload_cfg |= 3;
         task.weight_size = 5 * 3 * 16;
         task.weight_num = 64;
     }},
    {"depthwise convolution of a newer network",
     "header.version: {major: 3, minor: 34, patch: 2}, "
     "invariant: {dpu_task_type: 1, grid: 5, permutation: 2, input: {data_dtype: FP16}, "
     "output: {strides: [2, 30720, 40, 2, 2560], data_dtype: FP16}, weights: {data_dtype: FP16}, "
     "ppe_task: {fp_slope: 0.5, fixed_function: {ppe_ops: [8, 10], clamp_low: -9, clamp_high: 11}}}",
     [](Task &task) {
         task.kernel_pad_cfg |= 1 << 22;
         task.tensor_mode = 1 << 12 | 1 << 11 | 3 << 8;
         task.odu_cfg = 2 << 27 | 1 << 25 | 2 << 21 | 1 << 17;
         task.mpe_cfg = 0;
         task.ppe_cfg = 0;
         task.ppe_scale_ctrl = 1;
         task.ppe_scale_hclamp = 11;
         task.ppe_scale_lclamp = 0u - 9;
         task.ppe_fp_prelu = 0x3F000000;
         task.ppe_fp_cfg = 1 << 5 | 1;
         // A depthwise workload reads just the input channels that it writes, 47 - 16 + 1 = 32 of
         // them from channel 16, where the plain convolution reads 48 from channel 0. The poolings
         // do the same with channels 16 to 55.
         task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 32;
         task.workload_start1 = 16;
         task.workload_cfg |= 1;
         task.weight_size = 3 * 5 * 32;
     }},
    {"maximum pooling",
     "invariant: {dpu_task_type: 2, permutation: 3, input: {data_dtype: U8}, "
     "output: {strides: [1, 15360, 240, 1, 20], data_dtype: I8}, weights: null}, end_z: 55",
     [](Task &task) {
         task.kernel_pad_cfg = 1 << 30 | 1 << 22 | 1 << 18 | 1 << 17 | 1 << 15 | 5 << 9 | 3 << 5;
         task.tensor_mode = 1 << 15 | 1 << 12 | 1 << 11 | 3 << 8 | 1 << 4 | 2;
         task.elops_wload = 1 << 26;
         task.odu_cfg = 3 << 27 | 1 << 26 | 2 << 21 | 1 << 17 | 3;
         task.mpe_cfg = 5 << 8;
         task.ppe_cfg = 0;
         task.ppe_scale = 1 << 16 | 3 << 10;
         task.ppe_scale_ctrl = 1;
         // With no clamp given, the limits are those of the output's type: -128 to 127 for I8, and
         // the full 32-bit range for the BFP16 output of the next row.
         task.ppe_scale_hclamp = 0x7F;
         task.ppe_scale_lclamp = 0u - 0x80;
         task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 40;
         task.workload_start1 = 16;
         task.workload_cfg = 1 << 30 | 1 << 19 | 5 << 6 | 1 << 4;
         task.te_end0 = 55 << 13 | 14;
         task.weight_size = 3 * 5 * 40;
         task.weight_num = 40;
     }},
    {"average pooling",
     "invariant: {dpu_task_type: 3, permutation: 4, input: {data_dtype: BFP16}, "
     "output: {strides: [2, 30720, 24, 1536, 2], data_dtype: BFP16}, weights: null, "
     "ppe_task: {fp_scale: 0.25}}, variants.0: {end_z: 55, workload_id: 0xFFFF}",
     [](Task &task) {
         task.kernel_pad_cfg |= 1 << 22;
         task.tensor_mode = 1 << 12 | 1 << 11 | 3 << 8 | 5 << 4 | 5;
         // A one in the input's type: 0x3F80 is 1.0 in BFP16. The single cases further down expect
         // 0x3C00 for FP16 and 0x101, a 1 in both bytes, for the unchanged integer input.
         task.elops_wload = 1 << 26 | 0x3F80 << 4;
         task.wt_offset = 0;
         task.odu_cfg = 4 << 27 | 1 << 26 | 2 << 21 | 1 << 17;
         task.mpe_cfg = 5 << 8;
         task.ppe_cfg = 0;
         task.ppe_scale_ctrl = 3;
         task.ppe_scale_hclamp = 0x7FFFFFFF;
         task.ppe_scale_lclamp = 0x80000000;
         task.pppe_fp_scale = 0x3E800000;
         task.ppe_fp_cfg = 1 << 4 | 1 << 1;
         task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 40;
         task.workload_start1 = 16;
         task.workload_cfg = 1 << 30 | 1 << 19 | 3 << 13 | 5 << 6 | 1 << 4;
         task.te_end0 = 55 << 13 | 14;
         task.weight_size = 3 * 5 * 40;
         task.weight_num = 40;
     }},
    {"element-wise",
     "invariant: {dpu_task_type: 5, grid: 3, permutation: 5, kernel_height: 1, kernel_width: 1, "
     "stride_y: 1, stride_x: 1, ppe_task: {scale_selector: 2}, "
     "whole_input: {dimensions: [1, 64, 20, 12]}, "
     "input: {dimensions: [1, 64, 20, 12], quant_mult: [9], quant_shift: [0]}, "
     "output: {strides: [1, 15360, 240, 12, 1], quant_mult: [6], quant_shift: [4]}, "
     "weights: {dimensions: [1, 64, 20, 12], quant_mult: [8], quant_shift: [0]}}",
     [](Task &task) {
         task.kernel_pad_cfg = 1 << 30 | 1 << 21 | 1 << 16 | 1 << 15 | 1 << 9 | 1 << 5;
         // The second operand takes the place of the weights. Its address is relative to the first
         // operand and in units of 16 bytes: (0x800 - 0x100) / 16 = 0x70. The table offset at the
         // end of the row starts from the same value.
         task.weight_start = (0x800 - 0x100) / 16;
         task.tensor_size0 = 20 << 14 | 12;
         task.tensor_size1 = 64;
         task.tensor_mode = 1 << 11 | 2 << 4 | 1;
         task.elops_wload = 1;
         task.wt_offset = 0;
         task.odu_cfg = 5 << 27 | 1 << 26 | 2 << 21 | 1 << 17 | 2;
         task.elop_scale = 9 << 16 | 8;
         task.ppe_scale = 6 << 16 | 2 << 10 | 4 << 2;
         task.ppe_scale_ctrl = 1;
         task.workload_size0 = (11 - 3 - 4 + 1) << 14 | (7 - 1 - 2 + 1);
         task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 64;
         // Column 2 - 4 + 1 is -1, before the input's edge. The mask keeps 14 bits of it, 0x3FFF;
         // unmasked, the sign would overwrite the row number above.
         task.workload_start0 = (3 - 1 + 3) << 14 | ((2 - 4 + 1) & 0x3FFF);
         task.weight_size = 64 * 20 * 12;
         task.weight_table_offset = (0x800 - 0x100) / 16 + 16 * 16;
     }},
    {"sparse tensors, the input on both tiles",
     "invariant: {input_split: 1, input: {dimensions: [1, 48, 21, 51], locale_index: [0, 1], data: "
     "{sparsity_index: 0x3000, storage_element_index: 0x3800, storage_element_size: 32}}, "
     "output: {data: {sparsity_index: 0x2000}}, weights: {data: {sparsity_index: 0x900}}}",
     [](Task &task) {
         task.se_sp_addr[0][0] = tile0 + 0x3800;
         task.se_sp_addr[0][1] = tile0 + 0x3000;
         task.se_sp_addr[1][1] = tile1 + 0x3000;
         // Both quotients round down. Storage elements of 32 channels split the 48 into two, so 21
         // * 51 / 4 = 267 is doubled to 534. The low part, 48 * 51 * 21 / 128 = 401, is absent
         // from the dense row below.
         task.se_sp_size[0] = task.se_sp_size[1] = 2 * (21 * 51 / 4) << 14 | 48 * 51 * 21 / 128;
         // Bit 4 takes the number of storage elements less one, 2 - 1. The lowest bits are a code
         // for their size: 2 for 32, and in the single cases 9 for 4096 but 0 for 8192.
         task.z_config = 1u << 31 | 1 << 4 | 2;
         task.kernel_pad_cfg = 1 << 30 | 1 << 29 | 1 << 21 | 1 << 18 | 1 << 17 | 5 << 9 | 3 << 5;
         task.odu_cfg |= 1 << 15 | 1 << 13 | 7 << 5;
         task.sp_base = tile0 + 0x2000;
         task.workload_cfg &= ~(1u << 4);
     }},
    {"output broadcast to both tiles, half of its channels, the input on both tiles",
     "invariant: {input_split: 1, input: {dimensions: [1, 48, 21, 51], locale_index: [0, 1]}, "
     "channel_base: 8, whole_output: {dimensions: [1, 128, 20, 12]}, output: {locale_index: [0, 1]}}, "
     "variants.0: {start_z: 80, end_z: 111}",
     [](Task &task) {
         task.se_sp_size[0] = task.se_sp_size[1] = 21 * 51 / 4 << 14;
         task.kernel_pad_cfg |= 1 << 29;
         // The distance between the tiles, 0x200000, with the lowest bit set.
         task.odu_cast[0] = 0x200001;
         task.te_end0 = 111 << 13 | 14;
         task.te_beg0 = 80 << 13 | 3;
         // The variant starts at channel 80 of 128. Less the channel base of 8 and the 64 channels
         // of one half, that is entry 8 of the table, 128 bytes in.
         task.weight_table_offset = tile0 + 0x1000 + (80 - 8 - 64) * 16;
     }},
    {"the second tile's half of the rows",
     "invariant: {output: {dimensions: [1, 64, 10, 12], strides: [1, 7680, 1, 768, 64], "
     "locale_index: [1]}}, variants.0: {start_y: 13, end_y: 18}",
     [](Task &task) {
         task.te_dim0 = 63 << 13 | 9;
         task.base_adr[0] = task.base_adr[1] = tile1 + 0x400;
         task.workload_size0 = (2 * 5 - 3 - 4 + 3) << 14 | 30;
         // Rows count from the start of the tile's own part: its 10 rows begin at row 10 of 20, so
         // end row 18 becomes 8, and start row 13 becomes the 3 that the convolution already has.
         task.te_end0 = 47 << 13 | 8;
     }},
    {"explicit windows, just enough channels",
     "invariant: {explicit_windows: 1, whole_input: {dimensions: [1, 16, 41, 51]}, "
     "input: {dimensions: [1, 16, 41, 51]}}, "
     "variants.0: {input_start_x: 21, input_start_y: 22, input_start_z: 23, "
     "input_size_x: 24, input_size_y: 25, input_size_z: 26}",
     [](Task &task) {
         // Explicit windows go into the registers as given: strides and paddings don't enter the
         // size or the start, though the paddings keep their own fields in the next register.
         task.workload_size0 = 25 << 14 | 24;
         task.workload_size1 = 2 << 23 | 4 << 20 | 1 << 17 | 3 << 14 | 26;
         task.workload_start0 = 22 << 14 | 21;
         task.workload_start1 = 23;
         task.tensor_size1 = 16;
         task.weight_size = 5 * 16 * 3;
     }},
};

TEST(Dpu, WholeRegisterBlocks) {
    for (const auto &row : rows) {
        Task expected = convolutionRegisters();
        row.apply(expected);
        const Parser parser(blobOf(with(with(minimalNetwork, convolution), row.changes)), BP_FLAG_JRP);
        const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
        // This offset and the one of the invariant's registers are fixed, which holds as long as
        // no row adds a task or moves what lies before them in the image.
        const auto variant = image.at<nn::dpu_runtime::DPUVariant>(0x680);
        const Task actual{image.at<nn::DPUInvariantRegisters>(0x540), variant.registers_,
                          variant.weight_table_offset_};
        const auto words = [](const Task &task) {
            return std::bit_cast<std::array<uint32_t, std::size(registerNames)>>(task);
        };
        for (size_t i = 0; i < std::size(registerNames); i++)
            EXPECT_EQ(words(actual)[i], words(expected)[i]) << row.name << ": " << registerNames[i];
    }
}

// A task runs on the tile that has its input, or on the first of them. One slice's second copy is for the
// second.
TEST(Dpu, TilesOfATask) {
    const struct {
        const char *changes;
        uint32_t copy;
        int tile;
        uint32_t invariant;
    } cases[] = {{"input.locale_index: [0, 1]", 0, 0, 0x2E00C400},
                 {"input.locale_index: [1]", 0, 1, 0x2E00C400},
                 {"number: 1", 0, 0, 0x2E00C400},
                 {"number: 1", 1, 1, 0x2E20C400}};
    for (const auto &test : cases) {
        const Parser parser(blobOf(with(minimalNetwork, test.changes)), BP_FLAG_JRP);
        const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
        // The records of the copies lie 960 bytes apart, from byte 384. The image is filled
        // without addresses and holds offsets from its own start, so the record's address leads
        // straight to the variant.
        const auto mapped = image.at<nn::MappedInference>(384 + test.copy * 960);
        const auto variant = image.at<nn::dpu_runtime::DPUVariant>(mapped.variants.address);
        EXPECT_EQ(variant.cluster_, test.tile) << test.changes;
        EXPECT_EQ(variant.invariant_, test.invariant) << test.changes;
    }
}

TEST(Dpu, SettingsBesideTheRegisters) {
    const Parsed parsed(with(minimalNetwork, "invariant: {hwp_cmx_base_offset: 0x1234, whole_output: "
                                             "{dimensions: [1, 16, 8, 8], locale: MAC_Accumulators}}, "
                                             "variants.0.workload: {data: {data_index: 0x50}}"));
    EXPECT_EQ(parsed.network.invariants_[0].hwp_cmx_base_offset_, 0x1234u);
    // The changes don't set is_cont_conv: a whole output in MAC_Accumulators is enough.
    EXPECT_EQ(parsed.network.invariants_[0].is_cont_conv_, 1);
    // data_index counts bytes and the id units of 16: 0x50 / 16 = 5. An index of 0x100000 would
    // give 0x10000, more than 16 bits, and is among the unsupported tasks.
    EXPECT_EQ(parsed.network.variants_[0].wload_id_, 5);
}

TEST(DpuInvariant, Registers) {
    using R = nn::DPUInvariantRegisters;
    constexpr uint32_t padding = 0x40218220; // kernel_pad_cfg of the unchanged task
    static constexpr struct {
        const char *changes;
        uint32_t R::*field;
        // FP16 clamps round to the nearest value, ties to even: 2051 lies between 2050 and 2052
        // and becomes 2052, 0x6802. 65503 becomes the largest finite number, 0x7BFF, and 65569
        // infinity, 0x7C00. A clamp_high of 0 counts as none, so the limit 0xFF of the unchanged
        // output stays.
        uint32_t expected;
    } cases[] = {
        {"invariant.input_channel_mask: 0x1F0", &R::kernel_pad_cfg, padding | 1 << 23},
        {"invariant: {input_channel_mask: 0xF0, mask_is_sparse: 0}", &R::kernel_pad_cfg, padding | 1 << 23},
        {"invariant.dpu_task_type: 3", &R::elops_wload, 1 << 26 | 0x101 << 4},
        {"invariant: {dpu_task_type: 3, input: {data_dtype: FP16}}", &R::elops_wload, 1 << 26 | 0x3C00 << 4},
        {"input.data: {sparsity_index: 64, storage_element_size: 4}", &R::z_config, 1u << 31 | 3 << 4 | 1},
        {"input.data: {sparsity_index: 64, storage_element_size: 4096}", &R::z_config, 1u << 31 | 9},
        {"input.data: {sparsity_index: 64, storage_element_size: 8192}", &R::z_config, 1u << 31},
        // Element types
        {"input.data_dtype: I4", &R::tensor_mode, 0x831},
        {"input.data_dtype: U4", &R::tensor_mode, 0x861},
        {"input.data_dtype: FP8", &R::tensor_mode, 0x881},
        {"weights.data_dtype: I2", &R::tensor_mode, 0x814},
        {"weights.data_dtype: BIN", &R::tensor_mode, 0x817},
        {"output.data_dtype: I32", &R::odu_cfg, 0x04020004},
        {"output.data_dtype: I4", &R::odu_cfg, 0x04020005},
        {"output.data_dtype: U4", &R::odu_cfg, 0x04020005},
        {"output.data_dtype: I4", &R::ppe_scale_lclamp, 0u - 8},
        {"output.data_dtype: I4", &R::ppe_scale_hclamp, 7},
        {"output.data_dtype: U4", &R::ppe_scale_lclamp, 0},
        {"output.data_dtype: U4", &R::ppe_scale_hclamp, 15},
        {"input.data_dtype: FP16", &R::ppe_fp_cfg, 4},
        {"invariant: {input: {data_dtype: FP16}, output: {data_dtype: FP32}}", &R::ppe_fp_cfg, 0},
        {"invariant: {dpu_task_type: 5, input: {quant_mult: [9], quant_shift: [2]}, "
         "weights: {quant_mult: [8], quant_shift: [0]}}",
         &R::elop_scale, 1 << 16 | 1},
        // Post-processing
        {FP16 PPE "{fixed_function: {ppe_ops: [1], shift: 3, multiplier: 5}}", &R::ppe_fp_prelu, 0x3F200000},
        {FP16 PPE "{fixed_function: {clamp_low: 0}}", &R::ppe_fp_prelu, 0x80000000}, // minus zero
        {NEWER FP16 PPE "{fixed_function: {ppe_ops: [8]}}", &R::ppe_fp_prelu, 0x80000000},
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
        {PPE "{fixed_function: {clamp_low: 0, clamp_high: 0}}", &R::ppe_prelu, 0},
        {PPE "{fixed_function: {clamp_low: 0, clamp_high: 0}}", &R::ppe_scale_hclamp, 0xFF},
        {FP16 "invariant.dpu_task_type: 5", &R::pppe_fp_scale, 0x3F800000},
        {FP16 "invariant.dpu_task_type: 2", &R::ppe_fp_cfg, 8},
        {FP16 "input.data_dtype: FP8, invariant.dpu_task_type: 2", &R::ppe_fp_cfg, 1},
        {FP16 "input.data_dtype: BFP16, output.data_dtype: BFP16, invariant.dpu_task_type: 2", &R::ppe_fp_cfg,
         1 << 4 | 8},
        {"invariant.dpu_task_type: 5", &R::ppe_scale, 1 << 16},
        {NEWER FP16 PPE "{fixed_function: {ppe_ops: [9], clamp_high: 6}}", &R::ppe_scale_hclamp, 6},
    };
    for (const auto &test : cases) {
        const Parsed parsed(with(minimalNetwork, test.changes));
        EXPECT_EQ(parsed.network.invariants_[0].registers_.*test.field, test.expected) << test.changes;
    }
}

TEST(Dpu, UnsupportedTasks) {
    // Each of these has to be refused with a result rather than be cut to fit a register. A kernel
    // side of 12 and a stride of 9 are too large, and a workload id of 0x10000 needs a 17th bit.
    for (const char *changes : {
             "invariant.dpu_task_type: 4",
             "kernel_width: 12",
             "kernel_height: 12",
             "stride_x: 9",
             "stride_y: 9",
             "invariant: {dpu_task_type: 5, kernel_height: 3}",
             "invariant.permutation: 5", // a ratio of strides below 1
             "invariant.permutation: 6",
             "input.data_dtype: FP32",
             "output.data_dtype: FP32",
             "output.data_dtype: BFP16",
             FP16 PPE "{fixed_function: {ppe_ops: [1], shift: 3, multiplier: -2048}}",
             PPE "{fixed_function: {ppe_ops: [1], shift: 32}}",
             "variants.0.workload_id: 0x10000",
             "variants.0.workload: {data: {data_index: 0x100000}}",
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
    // Verifies and parses the blob anew at each call, so the second call sees the offset that is
    // patched in place between them. Gives the number of invariants and the variants of the first.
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
    // FlatBuffers stores a reference as an unsigned 32-bit distance from the field itself, so the
    // new value is the address of the second task's table less that of this field. The blob keeps
    // its size, and both tasks then lead to one table.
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
    // 0xFFFF is the largest count that 16 bits hold; 0x10000 would wrap to 0, so it has to be
    // refused.
    EXPECT_EQ(result(0xFFFF), BP_RESULT_SUCCESS);
    EXPECT_EQ(result(0x10000), BP_RESULT_ERROR_UNSUPPORTED_FEATURE);
}

} // namespace
