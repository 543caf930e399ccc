// The registers of one workload.
#include "device/dpu_tensor.h"
#include "support/numbers.h"

namespace nn {
namespace {

using bp::has_bit;
using bp::set_bit;
using bp::set_bits;

// Turns one variant of a task into the registers of its workload: the input window it reads, the
// amount of weights, the box of the output it writes and its place in the weight table. It needs
// the finished invariant record, from which it takes the cluster, the continued-convolution flag
// and the split bit of the input. Start and end of the output box are both inclusive. Where tiles
// hold parts of the output, its lines are first converted to positions within a part, and the
// input window follows them only if the input is not split.
constexpr uint32_t greatestWorkload = 0xFFFF;

// A workload tensor overrides the number in the variant: its data index is divided by 16, so 0x120
// gives 18. Negative ids pass and later clear the two id bits of workload_cfg.
int32_t workloadId(const DPUVariantSpec &variant) {
    int32_t id = variant.workload_id();
    if (const TensorReference *tensor = variant.workload())
        id = static_cast<int32_t>((tensor->data() ? tensor->data()->data_index() : notSet) >> 4);
    if (id >= 0 && static_cast<uint32_t>(id) > greatestWorkload)
        bp::fail_unsupported();
    return id;
}

// The other classes work channel by channel and read just the channels that the workload writes.
bool readsAllChannels(OperationClass operation) {
    return operation == OperationClass::convolution || operation == OperationClass::elementwise;
}

void setupWeightSize(const DPUInvariantSpec &spec, OperationClass operation, uint32_t depth,
                     dpu_runtime::DPUVariantRegisters &registers) {
    constexpr uint32_t fewestChannels = 16;
    const uint32_t kernel = spec.kernel_width() * spec.kernel_height();
    registers.weight_num = depth;
    if (operation == OperationClass::elementwise) {
        // The second operand takes the place of the weights and is counted with the size of the
        // input.
        registers.weight_size = channels(spec.input()) * lines(spec.input()) * columns(spec.input());
    } else if (operation != OperationClass::convolution) {
        registers.weight_size = kernel * depth;
    } else if (channels(spec.input()) < fewestChannels) {
        // Inputs of fewer than 16 channels are counted as 16: a 3x3 kernel on 3 channels gives
        // 144, not 27. The number of weights then comes from the weights tensor instead of the
        // depth.
        registers.weight_size = kernel * fewestChannels;
        registers.weight_num = dimension(spec.weights(), 0);
    } else {
        registers.weight_size = kernel * channels(spec.input());
    }
    // The test uses the whole input, while the count of larger inputs is that of the part.
    const uint32_t read = !readsAllChannels(operation)                    ? depth
                          : channels(spec.whole_input()) < fewestChannels ? fewestChannels
                                                                          : channels(spec.input());
    set_bits(registers.workload_size1, 0, 13, read);
}

// The part of the input that the workload reads.
void setupWindow(const DPUInvariantSpec &spec, const DPUVariantSpec &variant, uint32_t startY,
                 OperationClass operation, dpu_runtime::DPUVariantRegisters &registers) {
    // Explicit windows are taken from the blob as they are; startY, strides and paddings play no
    // part.
    if (spec.explicit_windows()) {
        set_bits(registers.workload_size0, 0, 13, variant.input_size_x());
        set_bits(registers.workload_size0, 14, 27, variant.input_size_y());
        set_bits(registers.workload_size1, 0, 13, variant.input_size_z());
        set_bits(registers.workload_start0, 0, 13, variant.input_start_x());
        set_bits(registers.workload_start0, 14, 27, variant.input_start_y());
        set_bits(registers.workload_start1, 0, 13, variant.input_start_z());
        return;
    }
    // The end is inclusive, so this is one less than the number of columns, as the formula needs:
    // columns 0 to 9 with stride 2, kernel 3 and a left padding of 1 read 2 * 9 - 1 + 3 = 20 input
    // columns.
    const uint32_t width = variant.end_x() - variant.start_x();
    const uint32_t height = variant.end_y() - variant.start_y();
    set_bits(registers.workload_size0, 0, 13,
             spec.stride_x() * width - variant.padding_left() - variant.padding_right() +
                 spec.kernel_width());
    set_bits(registers.workload_size0, 14, 27,
             spec.stride_y() * height - variant.padding_top() - variant.padding_bottom() +
                 spec.kernel_height());
    // The padding of the whole operation shifts the start back, and the workload's own padding
    // moves it forward again. With stride 2 and padding 1, a workload at column 0 that has the
    // padding itself starts at 0, and one at column 10 without it starts at 19.
    set_bits(registers.workload_start0, 0, 13,
             spec.stride_x() * variant.start_x() - spec.padding_left() + variant.padding_left());
    // Uses the line given by the caller, which may already count from the start of the part.
    set_bits(registers.workload_start0, 14, 27,
             spec.stride_y() * startY - spec.padding_top() + variant.padding_top());
    set_bits(registers.workload_start1, 0, 13, readsAllChannels(operation) ? 0 : variant.start_z());
}

uint32_t weightTableOffset(const DPUInvariantSpec &spec, uint32_t startZ) {
    constexpr uint32_t entrySize = 16;
    const TensorReference *const output = spec.output();
    const bool onSeveralTiles = output->locale_index() && output->locale_index()->size() > 1;
    // The table is addressed by the absolute channel unless an output on several tiles has fewer
    // channels than the whole.
    if (!spec.whole_output() || !onSeveralTiles || channels(output) == channels(spec.whole_output()))
        return startZ * entrySize;
    if (channels(output) == 0)
        bp::fail_unsupported();
    // Counts from the first channel of the part: with parts of 64, base 0 and start 96 the entry
    // is 32 and the offset 512.
    return (startZ - spec.channel_base()) % channels(output) * entrySize;
}

} // namespace

void buildDpuVariantRegisters(const DpuTask &task, OperationClass operation, const DPUInvariant &invariant,
                              dpu_runtime::DPUVariant &record) {
    const DPUInvariantSpec &spec = task.invariant;
    const DPUVariantSpec &variant = task.variant;
    dpu_runtime::DPUVariantRegisters &registers = record.registers_;
    record.wload_id_ = workloadId(variant);
    record.cluster_ = invariant.cluster_;
    record.weight_table_offset_ = weightTableOffset(spec, variant.start_z());

    // Both ends are inclusive, so channels 0 to 63 make 64.
    const uint32_t depth = variant.end_z() - variant.start_z() + 1;
    if (operation == OperationClass::depthwise && depth != 16 && depth != 32 && depth != 64)
        bp::fail_unsupported();
    setupWeightSize(spec, operation, depth, registers);

    // Where the output is split over the tiles, lines count from the start of each part.
    uint32_t startY = variant.start_y();
    uint32_t endY = variant.end_y();
    uint32_t inputStartY = startY;
    if (spec.whole_output() && lines(spec.output()) != lines(spec.whole_output())) {
        const uint32_t height = tileHeight(lines(spec.whole_output()), lines(spec.output()), task.slices);
        // Few missing lines over many slices can round down to 0, which must not reach the
        // remainders below.
        if (height == 0)
            bp::fail_unsupported();
        startY %= height;
        endY %= height;
        // A split input is addressed by the lines of the whole tensor, so its start keeps the
        // original count.
        if (!has_bit(invariant.registers_.kernel_pad_cfg, inputSplitBit))
            inputStartY = startY;
    }
    setupWindow(spec, variant, inputStartY, operation, registers);
    set_bits(registers.workload_size1, 14, 16, variant.padding_top());
    set_bits(registers.workload_size1, 17, 19, variant.padding_left());
    set_bits(registers.workload_size1, 20, 22, variant.padding_bottom());
    set_bits(registers.workload_size1, 23, 25, variant.padding_right());

    // Lines are relative to the part, while channels and columns are written as the variant gives
    // them.
    set_bits(registers.te_beg0, 0, 12, startY);
    set_bits(registers.te_beg0, 13, 25, variant.start_z());
    set_bits(registers.te_beg1, 0, 12, variant.start_x());
    set_bits(registers.te_end0, 0, 12, endY);
    set_bits(registers.te_end0, 13, 25, variant.end_z());
    set_bits(registers.te_end1, 0, 12, variant.end_x());

    // Comes from the same function as the grid in odu_cfg, so the two match.
    set_bits(registers.workload_cfg, 0, 1, outputGrid(spec).workload);
    set_bit(registers.workload_cfg, 3, invariant.is_cont_conv_);
    set_bit(registers.workload_cfg, 4, isDense(spec.input()));
    set_bits(registers.workload_cfg, 6, 8, spec.input()->swizzling());
    // Relies on the id stored at the top; a negative one means that the workload has none.
    set_bits(registers.workload_cfg, 13, 14, record.wload_id_ < 0 ? 0 : 3);
    set_bit(registers.workload_cfg, 19);
    // Maximum pooling can come without weights, in which case 0 is written.
    set_bits(registers.workload_cfg, 27, 29, spec.weights() ? spec.weights()->swizzling() : 0);
    set_bit(registers.workload_cfg, 30);
}

} // namespace nn
