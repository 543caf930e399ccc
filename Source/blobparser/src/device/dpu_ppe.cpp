// The registers of the post-processing.
#include "device/dpu_tensor.h"
#include "support/numbers.h"

#include <bit>
#include <cmath>
#include <limits>

namespace nn {
namespace {

using bp::set_bit;
using bp::set_bits;
using bp::schema::PPEFixedFunctionSpec;
using bp::schema::PPETaskSpec;

// Programs how results are scaled, what slope negative values get and where values are clamped.
// Setup_PPE first reduces the blob's task, in its older or newer form, to PpeParams. It then
// writes a neutral scale, the type conversion with the slope, the zero point, the clamps, and last
// the scale of the operation class. That order matters, because the last step writes some of the
// type and control bits again. The modes of Slope separate untouched values, zeroed negatives, the
// same with an upper limit, and negatives multiplied by a factor.
enum class Slope { none, rectify, rectifyAndClamp, scaled };

struct PpeParams {
    Slope mode = Slope::none;
    uint32_t alpha = 0; // slope for negative values, the bits of a float
    // Used for newer blobs; older ones take the lower clamp from the output type.
    int32_t clamp_low = 0;
    int32_t clamp_high = 0;
};

constexpr uint32_t minusZero = 0x80000000; // a slope of 0 for negative values
// Older blobs carry this value, or 0, as the upper clamp when there is no limit.
constexpr int32_t noUpperClamp = std::numeric_limits<int32_t>::max();

bool isFloat(DType type) {
    return type == DType::FP32 || type == DType::FP16 || type == DType::FP8 || type == DType::BFP16;
}

// Narrower than inputCode: I2 and BIN have a code there but are refused here.
bool isInputType(DType type) {
    switch (type) {
    case DType::FP16:
    case DType::FP8:
    case DType::BFP16:
    case DType::U8:
    case DType::I8:
    case DType::I4:
    case DType::U4:
        return true;
    default:
        return false;
    }
}

bool isOutputType(DType type) {
    return isInputType(type) || type == DType::FP32 || type == DType::I32;
}

bool isByte(DType type) {
    return type == DType::U8 || type == DType::I8;
}

// Accepts multipliers from -2047 to 2047 and shifts up to 31, the most that the five bits of the
// shift hold.
void checkScale(const PPEFixedFunctionSpec &fixed) {
    if (fixed.multiplier() <= -2048 || fixed.multiplier() >= 2048 || fixed.shift() > 31)
        bp::fail_unsupported();
}

// Blobs up to 3.34.1 imply the kind of slope by the clamps and the shift.
void readOlderParams(const PPEFixedFunctionSpec &fixed, PpeParams &params) {
    const int32_t high = fixed.clamp_high();
    // A nonzero shift together with operations means a scaled slope. Multiplier 3 with shift 4
    // becomes 3 / 16 = 0.1875, kept as the bits of a float.
    if (fixed.ppe_ops() && fixed.ppe_ops()->size() && fixed.shift() != 0) {
        checkScale(fixed);
        params.mode = Slope::scaled;
        params.alpha = std::bit_cast<uint32_t>(
            std::ldexp(static_cast<float>(fixed.multiplier()), -static_cast<int>(fixed.shift())));
    } else if (fixed.clamp_low() == 0 && high >= 0) {
        // An upper clamp of 6 gives rectifyAndClamp, while 0 or the greatest integer gives
        // rectify. So rectifyAndClamp from an older blob implies a clamp above 0, which encodeHalf
        // needs.
        params.mode = high == 0 || high == noUpperClamp ? Slope::rectify : Slope::rectifyAndClamp;
        params.alpha = minusZero;
    }
}

// Newer ones name it by the last operation.
void readNewerParams(const PPETaskSpec &task, DType input, PpeParams &params) {
    // Not checked here, since readParams returns early when it is absent.
    const PPEFixedFunctionSpec &fixed = *task.fixed_function();
    const auto *operations = fixed.ppe_ops();
    // Earlier operations in the list are ignored. An empty list gives 0, which matches no case and
    // leaves Slope::none.
    switch (operations && operations->size() ? operations->Get(operations->size() - 1) : 0) {
    case 8:
        params.mode = Slope::rectify;
        params.alpha = minusZero;
        break;
    case 9:
        params.mode = Slope::rectifyAndClamp;
        params.alpha = minusZero;
        break;
    case 10:
        // Byte inputs use the multiplier and shift of the fixed function, float inputs the slope
        // stored below, so the range matters for the former.
        if (isByte(input))
            checkScale(fixed);
        params.mode = Slope::scaled;
        params.alpha = std::bit_cast<uint32_t>(task.fp_slope());
        break;
    }
}

// A mode other than none is set only when a fixed function exists; setupTypes relies on this when
// it dereferences it.
PpeParams readParams(const PPETaskSpec *task, DType input, bool newerBlob) {
    PpeParams params;
    if (!task || !task->fixed_function())
        return params;
    if (newerBlob)
        readNewerParams(*task, input, params);
    else
        readOlderParams(*task->fixed_function(), params);
    params.clamp_low = task->fixed_function()->clamp_low();
    params.clamp_high = task->fixed_function()->clamp_high();
    return params;
}

// ---- Registers

void setScale(DPUInvariantRegisters &registers, uint32_t multiplier, uint32_t shift) {
    set_bits(registers.ppe_scale, 16, 31, multiplier);
    set_bits(registers.ppe_scale, 2, 7, shift);
}

void setSlope(DPUInvariantRegisters &registers, uint32_t multiplier, uint32_t shift) {
    set_bits(registers.ppe_prelu, 16, 26, multiplier);
    set_bits(registers.ppe_prelu, 8, 12, shift);
}

// The slope is a float; the integer side does nothing.
void setupFloatPath(const PpeParams &params, DPUInvariantRegisters &registers) {
    // Without a slope the register gets 0 and the enable bit is cleared, so alpha has no effect.
    const bool hasSlope = params.mode != Slope::none;
    set_bit(registers.ppe_fp_cfg, 5, hasSlope);
    registers.ppe_fp_prelu = hasSlope ? params.alpha : 0;
    set_bit(registers.ppe_scale_ctrl, 0);
    // Multiplier 1 and shift 0 are the neutral integer slope.
    setSlope(registers, 1, 0);
}

// Takes one of three ways: BFP16 output, float input, or integer input. The first two go through
// setupFloatPath; the last writes the integer slope.
void setupTypes(DType input, DType output, const PpeParams &params, const PPEFixedFunctionSpec *fixed,
                DPUInvariantRegisters &registers) {
    if (output == DType::BFP16) {
        if (isByte(input))
            bp::fail_unsupported();
        set_bits(registers.ppe_fp_cfg, 0, 4, 0b10010);
        setupFloatPath(params, registers);
        return;
    }
    if (isFloat(input)) {
        // BFP16 has returned above, so the last code, 4, stands for the integer outputs.
        const uint32_t code = output == DType::FP32   ? 0
                              : output == DType::FP16 ? 1
                              : output == DType::FP8  ? 3
                                                      : 4;
        set_bits(registers.ppe_fp_cfg, 0, 3, code);
        setupFloatPath(params, registers);
        return;
    }
    if (output == DType::FP32)
        bp::fail_unsupported();
    set_bits(registers.ppe_fp_cfg, 0, 3, 0b1000);
    // FP32 was refused and BFP16 handled before, which leaves FP16 and FP8 as float outputs.
    if (isFloat(output))
        set_bits(registers.ppe_misc, 8, 9, output == DType::FP16 ? 1 : 2);
    switch (params.mode) {
    case Slope::none:
        return setSlope(registers, 1, 0);
    // Multiplier 0 turns negative values into 0. The upper limit is left to setupClamps.
    case Slope::rectify:
    case Slope::rectifyAndClamp:
        return setSlope(registers, 0, 0);
    // Here fixed cannot be null. The special case below needs a shift of 0, which older blobs
    // never combine with this mode.
    case Slope::scaled:
        // For inputs of 4 bits a slope of 1 is programmed as 0, shifted by 1.
        if (fixed->multiplier() == 1 && fixed->shift() == 0 && !isByte(input))
            return setSlope(registers, 0, 1);
        return setSlope(registers, fixed->multiplier(), fixed->shift());
    }
}

// The upper 16 bits, rounded to nearest and ties to even.
uint32_t roundToBfloat(float value) {
    // Adding 0x7FFF carries into the upper half when the lower half is above 0x8000; the lowest
    // kept bit settles the tie. 257 is 0x43808000 and stays at 0x4380, which is 256, while 259 is
    // 0x43818000 and rises to 0x4382, which is 260.
    const auto bits = std::bit_cast<uint32_t>(value);
    return (bits + 0x7FFF + (bits >> 16 & 1)) >> 16;
}

// Rounds to nearest and ties to even; what is too large becomes infinity.
uint32_t encodeHalf(uint32_t value) {
    constexpr uint32_t infinity = 0x7C00;
    constexpr int mantissaBits = 10;
    // The value must not be 0, as there would be no highest bit. The one caller passes an upper
    // clamp that readOlderParams found to be above 0.
    const int highest = std::bit_width(value) - 1;
    if (highest >= 16)
        return infinity;
    const uint32_t fraction = value - (1u << highest);
    // For 6 the highest bit is 2, so the exponent is 17 << 10 = 0x4400. The fraction 2 moves up by
    // 8 and gives 0x4600, exactly 6.0.
    const uint32_t exponent = (highest + 15) << mantissaBits;
    const int excess = highest - mantissaBits;
    if (excess <= 0)
        return exponent + (fraction << -excess);
    const uint32_t mantissa = fraction >> excess;
    // 2049 falls back to 2048 and 2051 rises to 2052. The sum, unlike an OR, lets a carry reach
    // the exponent: 65535 becomes 0x7C00, infinity.
    return exponent + ((fraction + (1u << (excess - 1)) - 1 + (mantissa & 1)) >> excess);
}

void setupClamps(DType output, const PpeParams &params, bool newerBlob, DPUInvariantRegisters &registers) {
    // Newer blobs hold the clamps ready for the registers, whatever the output type.
    if (newerBlob) {
        registers.ppe_scale_lclamp = params.clamp_low;
        registers.ppe_scale_hclamp = params.clamp_high;
        return;
    }
    struct Range {
        int32_t low;
        int32_t high;
    };
    // Older blobs are clamped to the range of the output type; wide and float outputs get the
    // whole range of the integer.
    const Range range = output == DType::U8   ? Range{0, 0xFF}
                        : output == DType::I8 ? Range{-0x80, 0x7F}
                        : output == DType::U4 ? Range{0, 0xF}
                        : output == DType::I4 ? Range{-8, 7}
                                              : Range{std::numeric_limits<int32_t>::min(), noUpperClamp};
    registers.ppe_scale_lclamp = range.low;
    registers.ppe_scale_hclamp = range.high;
    if (params.mode != Slope::rectifyAndClamp)
        return;
    const uint32_t clamp = params.clamp_high;
    // The limit is written in the format of the output: 6 becomes 0x4600 for FP16 and FP32, 0x46
    // for FP8, 0x40C0 for BFP16, and stays 6 for integers.
    registers.ppe_scale_hclamp = output == DType::FP32 || output == DType::FP16 ? encodeHalf(clamp)
                                 : output == DType::FP8                         ? encodeHalf(clamp) >> 8
                                 : output == DType::BFP16 ? roundToBfloat(params.clamp_high)
                                                          : clamp;
}

void setFloatScale(DPUInvariantRegisters &registers, float scale) {
    set_bits(registers.ppe_scale_ctrl, 0, 1, 3);
    registers.pppe_fp_scale = std::bit_cast<uint32_t>(scale);
}

// Takes the first entry of each list; where a list is missing the scale is neutral, 1 shifted by
// 0.
void setTensorScale(DPUInvariantRegisters &registers, const TensorReference &tensor) {
    setScale(registers, firstOr<uint16_t>(tensor.quant_mult(), 1), firstOr<uint8_t>(tensor.quant_shift(), 0));
}

void Setup_PPEScale(const DPUInvariantSpec &spec, OperationClass operation,
                    DPUInvariantRegisters &registers) {
    const TensorReference &input = *spec.input();
    const TensorReference &output = *spec.output();
    const PPETaskSpec *const task = spec.ppe_task();
    const bool floatInput = isFloat(input.data_dtype());
    // Convolution and depthwise operations keep the neutral scale that Setup_PPE has written.
    switch (operation) {
    case OperationClass::elementwise:
    case OperationClass::averagePooling:
        if (floatInput) {
            setFloatScale(registers, task ? task->fp_scale() : 1);
            break;
        }
        // Integer results take the multiplier and shift of the output tensor.
        setTensorScale(registers, output);
        set_bit(registers.ppe_fp_cfg, 3);
        if (operation == OperationClass::elementwise) {
            set_bit(registers.ppe_scale_ctrl, 0);
            set_bits(registers.ppe_scale, 10, 11, task ? task->scale_selector() : 0);
        }
        break;
    case OperationClass::maximumPooling:
        set_bit(registers.ppe_scale_ctrl, 0);
        set_bits(registers.ppe_scale, 10, 11, 3);
        // Float values pass with scale 1. Integers that become FP16 are scaled by the input's own
        // quantisation, and other outputs keep the neutral scale.
        if (floatInput)
            setFloatScale(registers, 1);
        else if (output.data_dtype() == DType::FP16)
            setTensorScale(registers, input);
        // Writes the conversion code of setupTypes again, so it has to run after it.
        if (input.data_dtype() == DType::FP16 || input.data_dtype() == DType::BFP16)
            set_bits(registers.ppe_fp_cfg, 0, 3, 0b1000);
        break;
    default:
        break;
    }
}

} // namespace

void Setup_PPE(const DpuTask &task, OperationClass operation, bool newerBlob,
               DPUInvariantRegisters &registers) {
    const DPUInvariantSpec &spec = task.invariant;
    const DType input = spec.input()->data_dtype();
    const DType output = spec.output()->data_dtype();
    if (!isInputType(input) || !isOutputType(output))
        bp::fail_unsupported();
    const PpeParams params = readParams(spec.ppe_task(), input, newerBlob);
    setScale(registers, 1, 0);
    setupTypes(input, output, params, spec.ppe_task() ? spec.ppe_task()->fixed_function() : nullptr,
               registers);
    // Float outputs have no zero point to add, and maximum pooling is left without one.
    if (!isFloat(output) && operation != OperationClass::maximumPooling)
        set_bits(registers.ppe_cfg, 0, 8, zeroPoint(spec.output()));
    setupClamps(output, params, newerBlob, registers);
    Setup_PPEScale(spec, operation, registers);
}

} // namespace nn
