// The registers that all workloads of a task share.
#include "device/dpu_tensor.h"
#include "support/numbers.h"

#include <bit>

namespace nn {
namespace {

using bp::set_bit;
using bp::set_bits;

// Fills the registers that the workloads of one task have in common and reads the relative
// addresses of its tensors. buildDpuInvariantRegisters turns the task type into an operation
// class, and each setup step then writes its own bit fields into the same record. The input and
// output steps refuse incomplete tensors, so later steps may dereference them unchecked. The
// operation and post-processing steps come afterwards because they write some fields again. The
// finished record is also an input of the variant's registers, which take the cluster, the
// continued-convolution flag and the input split bit from it.
OperationClass operationOf(uint8_t taskType) {
    switch (taskType) {
    case 0:
    case 7:
        return OperationClass::convolution;
    case 1:
        return OperationClass::depthwise;
    case 2:
        return OperationClass::maximumPooling;
    case 3:
        return OperationClass::averagePooling;
    case 5:
        return OperationClass::elementwise;
    default:
        bp::fail_unsupported();
    }
}

// Serves the input and the weights alike. The numbering differs from that of outputCode: U8 is 1
// here and 2 there.
uint32_t inputCode(DType type) {
    switch (type) {
    case DType::FP16:
        return 0;
    case DType::U8:
        return 1;
    case DType::I8:
        return 2;
    case DType::I4:
        return 3;
    case DType::I2:
        return 4;
    case DType::BFP16:
        return 5;
    case DType::U4:
        return 6;
    case DType::BIN:
        return 7;
    case DType::FP8:
        return 8;
    default:
        bp::fail_unsupported();
    }
}

// Types may share a code: FP16 and BFP16 are both 0 here, and the post-processing tells them apart
// in ppe_fp_cfg.
uint32_t outputCode(DType type) {
    switch (type) {
    case DType::FP16:
    case DType::BFP16:
        return 0;
    case DType::U8:
        return 2;
    case DType::I8:
        return 3;
    case DType::FP32:
    case DType::I32:
        return 4;
    case DType::I4:
    case DType::U4:
        return 5;
    case DType::I2:
        return 6;
    case DType::LOG:
        return 7;
    case DType::BIN:
        return 8;
    default:
        bp::fail_unsupported();
    }
}

// Checks the pointers, not the number of entries; dimension() and setupOduPermutation check the
// lengths they need.
const TensorReference &complete(const TensorReference *tensor) {
    if (!tensor || !tensor->data() || !tensor->dimensions() || !tensor->strides())
        bp::fail_unsupported();
    return *tensor;
}

void setupInput(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    const TensorReference &input = complete(spec.input());
    // The sizes are those of the whole input, not of the part on this tile. A convolution whose
    // input is not split later replaces the lines with those of its part.
    set_bits(registers.tensor_size0, 0, 13, columns(spec.whole_input()));
    set_bits(registers.tensor_size0, 14, 27, lines(spec.whole_input()));
    set_bits(registers.tensor_size1, 0, 13, channels(spec.whole_input()));
    set_bit(registers.z_config, 31);
    set_bits(registers.tensor_mode, 4, 7, inputCode(input.data_dtype()));
    if (input.data_dtype() != DType::FP16)
        set_bits(registers.mpe_cfg, 8, 15, zeroPoint(&input));
    set_bit(registers.kernel_pad_cfg, inputDenseBit, isDense(&input));
}

void setupWeights(const DPUInvariantSpec &spec, OperationClass operation, DPUInvariantRegisters &registers) {
    // Maximum pooling has no weights, so it takes a fixed type code and leaves before
    // spec.weights() is touched.
    if (operation == OperationClass::maximumPooling) {
        set_bits(registers.tensor_mode, 0, 3, 2);
        return;
    }
    DType type = DType::NOT_SET;
    if (operation == OperationClass::averagePooling) {
        // The weight is the constant 1 in the type of the input.
        type = spec.input()->data_dtype();
        // 0x3C00 is 1.0 as a half float, 0x3F80 the upper half of 1.0 as a 32-bit float, and
        // 0x0101 holds an integer 1 in both bytes. The 0 marks a type without such a constant and
        // is refused below.
        const uint32_t one = type == DType::FP16                      ? 0x3C00
                             : type == DType::U8 || type == DType::I8 ? 0x0101
                             : type == DType::BFP16                   ? 0x3F80
                                                                      : 0;
        if (one == 0)
            bp::fail_unsupported();
        set_bits(registers.elops_wload, 4, 19, one);
    } else {
        type = complete(spec.weights()).data_dtype();
    }
    set_bits(registers.tensor_mode, 0, 3, inputCode(type));
    // Average pooling of U8 comes here too, possibly without weights; zeroPoint then gives 0.
    if (type == DType::U8)
        set_bits(registers.mpe_cfg, 0, 7, zeroPoint(spec.weights()));
}

void setupKernel(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    const auto inRange = [](uint32_t value, uint32_t greatest) { return value >= 1 && value <= greatest; };
    // Strides are stored less one, so the greatest, 8, becomes 7 and just fits its three bits. A
    // stride of 0 would wrap around, hence the lower limit.
    if (!inRange(spec.kernel_width(), 11) || !inRange(spec.kernel_height(), 11) ||
        !inRange(spec.stride_x(), 8) || !inRange(spec.stride_y(), 8))
        bp::fail_unsupported();
    set_bit(registers.kernel_pad_cfg, 30);
    set_bits(registers.kernel_pad_cfg, 9, 12, spec.kernel_width());
    set_bits(registers.kernel_pad_cfg, 5, 8, spec.kernel_height());
    set_bits(registers.tensor_mode, 8, 10, spec.stride_x() - 1);
    // The stride in tensor_mode holds for both axes unless bit 17 announces a separate one for y.
    if (spec.stride_x() != spec.stride_y()) {
        set_bit(registers.kernel_pad_cfg, 17);
        set_bits(registers.kernel_pad_cfg, 18, 20, spec.stride_y() - 1);
    }
}

// The order in which the output is written decides its sizes along the three axes of the writer.
void setupOduPermutation(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    // Ratios of strides, for ZXY, ZYX, YZX, YXZ, XZY and XYZ.
    static constexpr uint8_t ratios[6][3][2] = {{{3, 4}, {1, 3}, {4, 2}}, {{1, 4}, {4, 3}, {3, 2}},
                                                {{1, 4}, {2, 3}, {4, 2}}, {{2, 4}, {4, 3}, {1, 2}},
                                                {{2, 4}, {1, 3}, {3, 2}}, {{3, 4}, {2, 3}, {1, 2}}};
    // Strides 1 to 4 belong to batch, channels, lines and columns. Dividing the stride of one axis
    // by that of the next inner one gives the inner axis's size, with any padding in it. For ZXY
    // with strides 12800, 1, 640 and 64 this yields 640/64 = 10 columns, 12800/640 = 20 lines and
    // 64/1 = 64 channels.
    const auto &strides = *spec.output()->strides();
    // The table has six rows and its entries reach stride 4, so both limits must hold before
    // anything is looked up.
    const auto permutation = static_cast<uint8_t>(spec.permutation());
    if (permutation >= std::size(ratios) || strides.size() < 5)
        bp::fail_unsupported();
    // Strides 2 to 4 serve as divisors; a zero in stride 1 would give a size of 0.
    for (uint32_t i = 1; i <= 4; i++)
        if (strides.Get(i) == 0)
            bp::fail_unsupported();
    uint32_t sizes[3];
    for (int i = 0; i < 3; i++) {
        const auto [numerator, denominator] = ratios[permutation][i];
        sizes[i] = bp::to_integer(strides.Get(numerator) / strides.Get(denominator));
        if (sizes[i] == 0)
            bp::fail_unsupported();
    }
    // Each row yields the sizes in the order X, Y, Z. They are stored less one, so the 10, 20 and
    // 64 of the example become 9, 19 and 63.
    set_bits(registers.te_dim1, 0, 12, sizes[0] - 1);
    set_bits(registers.te_dim0, 0, 12, sizes[1] - 1);
    set_bits(registers.te_dim0, 13, 25, sizes[2] - 1);
}

void setupOutput(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    const TensorReference &output = complete(spec.output());
    const bool sparse = !isDense(&output);
    set_bits(registers.odu_cfg, 0, 3, outputCode(output.data_dtype()));
    // The output's zero point goes here for sparse outputs only; Setup_PPE writes it to ppe_cfg
    // separately.
    set_bits(registers.odu_cfg, 5, 12, sparse ? zeroPoint(&output) : 0);
    set_bit(registers.odu_cfg, 13, sparse);
    set_bit(registers.odu_cfg, outputSparseBit, sparse);
    set_bit(registers.odu_cfg, 17);
    set_bit(registers.odu_cfg, 18, spec.odu_mode());
    set_bits(registers.odu_cfg, 21, 23, output.swizzling());
    set_bits(registers.odu_cfg, 25, 26, outputGrid(spec).odu);
    set_bits(registers.odu_cfg, 27, 29, spec.permutation());
    // Reads the strides without a check of the pointer, which complete() has made above.
    setupOduPermutation(spec, registers);
}

// A tensor that is absent leaves the address as it was; one that is present but cannot be read is
// refused.
void readReference(const TensorReference *tensor, uint64_t flags, RelativeAddress &address) {
    if (tensor && !readRelativeAddress(*tensor, flags, address))
        bp::fail_unsupported();
}

} // namespace

// Gives the height of the regular parts even when asked with the shorter last one. With 10 lines
// on 3 slices the regular height is 4: a part of 4 lines returns itself, and the last part of 2
// lines gives (10 - 2) / (3 - 1) = 4.
uint32_t tileHeight(uint32_t wholeLines, uint32_t partLines, uint32_t slices) {
    if (slices == 0)
        bp::fail_unsupported();
    // The division is rounded up by testing the remainder, which cannot overflow as adding slices
    // - 1 first could.
    if (partLines >= wholeLines / slices + (wholeLines % slices != 0))
        return partLines;
    // This is the shorter part, on the last tile.
    if (slices == 1)
        bp::fail_unsupported();
    return (wholeLines - partLines) / (slices - 1);
}

// Elementwise tasks count as grid 0 whatever the blob says. Both registers take their value from
// here, so that invariant and variant agree on the grid.
OutputGrid outputGrid(const DPUInvariantSpec &spec) {
    constexpr uint8_t elementwise = 5;
    switch (spec.dpu_task_type() == elementwise ? 0 : spec.grid()) {
    case 0:
    case 4:
        return {2, 0};
    case 3:
        return {3, 3};
    case 5:
        return {1, 1};
    default:
        return {0, 0};
    }
}

void buildDpuInvariantRegisters(const DpuTask &task, bool newerBlob, uint64_t flags, DPUInvariant &record,
                                DpuTaskInfo &info) {
    const DPUInvariantSpec &spec = task.invariant;
    DPUInvariantRegisters &registers = record.registers_;
    info.operation = operationOf(spec.dpu_task_type());

    setupInput(spec, registers);
    setupWeights(spec, info.operation, registers);
    setupKernel(spec, registers);
    setupOutput(spec, registers);
    // Has to follow setupInput, whose line and channel counts it may replace, and setupWeights,
    // which has checked the weights that an elementwise task dereferences.
    setupOperation(task, info.operation, registers);
    readReference(spec.input(), flags, info.input);
    readReference(spec.output(), flags, info.output);
    readReference(spec.weight_table(), flags, info.weight_table);
    // Maximum pooling has no weights, so the input's address fills their place.
    readReference(info.operation == OperationClass::maximumPooling ? spec.input() : spec.weights(), flags,
                  info.weights);
    Setup_PPE(task, info.operation, newerBlob, registers);

    constexpr uint8_t nowhere = 255;
    // The index is a mask of tiles and the lowest set bit names the cluster: 0b0110 gives 1. An
    // empty mask gives 255. The address must have been read above.
    record.cluster_ = info.input.index ? std::countr_zero(info.input.index) : nowhere;
    // An output that stays in the accumulators makes the task a continued convolution even if the
    // flag is not set.
    record.is_cont_conv_ = spec.is_cont_conv() ||
                           (spec.whole_output() &&
                            spec.whole_output()->locale() == bp::schema::MemoryLocation::MAC_Accumulators);
    record.hwp_cmx_base_offset_ = spec.hwp_cmx_base_offset();
}

} // namespace nn
