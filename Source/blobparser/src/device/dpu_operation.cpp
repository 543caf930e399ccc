// What each class of operations adds to the registers that all workloads of a task share.
#include "device/dpu_tensor.h"
#include "support/numbers.h"

#include <algorithm>
#include <bit>

namespace nn {
namespace {

using bp::has_bit;
using bp::set_bit;
using bp::set_bits;

// Adds to the shared registers what depends on the operation class. setupOperation picks one
// function per class, and these share helpers for split inputs, storage elements and channel
// masks. The input, weights and kernel steps must have run before, since sizes are written again
// here and tensors are dereferenced. setupStorageElements marks a split input in kernel_pad_cfg,
// which the convolution and later the variant's registers read back. The helper below divides the
// channels by the storage element size and rounds up, so 40 channels in elements of 16 make 3.
uint32_t storageElements(const TensorReference &input) {
    const uint32_t size = input.data()->storage_element_size();
    if (size == 0)
        bp::fail_unsupported();
    const uint32_t count = channels(&input);
    return count / size + (count % size != 0);
}

void setupStorageElements(const DpuTask &task, DPUInvariantRegisters &registers) {
    const DPUInvariantSpec &spec = task.invariant;
    // With a single slice there are no neighbouring parts to describe, and the split bit stays
    // clear.
    if (!spec.input_split() || task.slices < 2)
        return;
    const TensorReference *const whole = spec.whole_input();
    // The last tile may hold fewer lines, but the value describes the regular parts, so its height
    // is worked out from the whole.
    const uint32_t height = tileHeight(lines(whole), lines(spec.input()), task.slices);
    // The product is rounded down to a multiple of 4 before it is scaled: 10 lines of 15 columns
    // give 150, then 148, then 606208. A multiple of 4 times 4096 leaves bits 0 to 13 clear, which
    // the sparse case fills.
    uint32_t size = (height * columns(whole) & ~3u) * 4096;
    if (!isDense(spec.input())) {
        size *= storageElements(*spec.input());
        // The low bits take the number of elements divided by 128. With 64 channels on the 150
        // positions above, 9600 >> 7 is 75.
        set_bits(size, 0, 13, channels(whole) * columns(whole) * height >> 7);
    }
    // One for each part but the last, and never fewer than two.
    std::fill_n(registers.se_sp_size, std::clamp<size_t>(task.slices - 1, 2, std::size(registers.se_sp_size)),
                size);
    set_bit(registers.kernel_pad_cfg, inputSplitBit);
}

void setupZ(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    // A size of 0 ends here, so storageElements cannot fail further down.
    if (isDense(spec.input()) || spec.input()->data()->storage_element_size() == 0)
        return;
    // The code is the logarithm of the size, rounded down, less 3 and at least 1: 16 gives 1 and
    // 64 gives 3. Size 4096 gives 9, the greatest code; from 8192 on, 0 is written.
    const int logarithm = std::bit_width(spec.input()->data()->storage_element_size()) - 1;
    const int code = std::max(1, logarithm - 3);
    set_bits(registers.z_config, 4, 12, storageElements(*spec.input()) - 1);
    set_bits(registers.z_config, 0, 3, code < 10 ? code : 0);
}

// Small inputs are read with the channels that the mask selects.
void setupChannelMask(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    const uint16_t mask = spec.input_channel_mask();
    if (mask == 0)
        return;
    set_bits(registers.kernel_pad_cfg, 15, 16, 3);
    set_bit(registers.kernel_pad_cfg, 23);
    // Replaces the channel count from setupInput by the width of the mask.
    set_bits(registers.tensor_size1, 0, 13, 16);
    set_bits(registers.z_config, 13, 28, mask);
    // The blob's own flag wins if present. Otherwise up to four selected channels count as sparse:
    // 0x000F sets the bit, 0x001F does not.
    const auto sparse = spec.mask_is_sparse();
    set_bit(registers.kernel_pad_cfg, 24, sparse ? *sparse != 0 : std::popcount(mask) <= 4);
}

void setupConvolution(const DpuTask &task, DPUInvariantRegisters &registers) {
    const DPUInvariantSpec &spec = task.invariant;
    set_bit(registers.tensor_mode, 11);
    set_bit(registers.kernel_pad_cfg, 21);
    set_bit(registers.kernel_pad_cfg, weightsDenseBit, isDense(spec.weights()));
    // Must come before the test below, because it is what sets the split bit.
    setupStorageElements(task, registers);
    // The size of a split input stays that of the whole tensor.
    if (!has_bit(registers.kernel_pad_cfg, inputSplitBit))
        set_bits(registers.tensor_size0, 14, 27, lines(spec.input()));
    setupZ(spec, registers);
    setupChannelMask(spec, registers);
}

void setupDepthwise(const DpuTask &task, DPUInvariantRegisters &registers) {
    set_bits(registers.tensor_mode, 11, 12, 3);
    set_bits(registers.kernel_pad_cfg, 21, 22, 3);
    // Average pooling arrives here too and may have no weights; isDense treats an absent tensor as
    // dense.
    set_bit(registers.kernel_pad_cfg, weightsDenseBit, isDense(task.invariant.weights()));
    setupStorageElements(task, registers);
}

void setupMaximumPooling(const DpuTask &task, DPUInvariantRegisters &registers) {
    set_bit(registers.kernel_pad_cfg, 22);
    set_bit(registers.elops_wload, 26);
    set_bits(registers.tensor_mode, 11, 12, 3);
    set_bit(registers.tensor_mode, 15);
    setupStorageElements(task, registers);
}

void setupElementwise(const DPUInvariantSpec &spec, DPUInvariantRegisters &registers) {
    if (spec.kernel_height() != 1 || spec.kernel_width() != 1)
        bp::fail_unsupported();
    // The output of an elementwise task may not be split along the channels.
    if (spec.whole_output() && channels(spec.whole_output()) != channels(spec.output()))
        bp::fail_unsupported();
    set_bit(registers.tensor_mode, 11);
    set_bit(registers.kernel_pad_cfg, 21);
    set_bit(registers.kernel_pad_cfg, weightsDenseBit, isDense(spec.weights()));
    set_bit(registers.elops_wload, 0);
    // The fallback of 1 makes a tensor without a shift count as not scaled; the first shift has to
    // be present and 0.
    const auto isScaled = [](const TensorReference &tensor) {
        return tensor.quant_mult() && tensor.quant_mult()->size() &&
               firstOr<uint8_t>(tensor.quant_shift(), 1) == 0;
    };
    // Both operands need a multiplier, otherwise both get 1. The second operand of the operation
    // is kept in the weights.
    const bool scaled = isScaled(*spec.input()) && isScaled(*spec.weights());
    set_bits(registers.elop_scale, 16, 31, scaled ? spec.input()->quant_mult()->Get(0) : 1);
    set_bits(registers.elop_scale, 0, 15, scaled ? spec.weights()->quant_mult()->Get(0) : 1);
    setupZ(spec, registers);
}

} // namespace

// Average pooling is programmed as a depthwise operation with one more bit. The class none adds
// nothing, and operationOf does not return it.
void setupOperation(const DpuTask &task, OperationClass operation, DPUInvariantRegisters &registers) {
    switch (operation) {
    case OperationClass::convolution:
        return setupConvolution(task, registers);
    case OperationClass::averagePooling:
        set_bit(registers.elops_wload, 26);
        return setupDepthwise(task, registers);
    case OperationClass::depthwise:
        return setupDepthwise(task, registers);
    case OperationClass::maximumPooling:
        return setupMaximumPooling(task, registers);
    case OperationClass::elementwise:
        return setupElementwise(task.invariant, registers);
    case OperationClass::none:
        return;
    }
}

} // namespace nn
