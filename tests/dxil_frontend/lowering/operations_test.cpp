// The operations that compute, each run on the accelerator.

#include "dxil_frontend/passes/LoweringReport.h"
#include "shader.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Operator.h>

namespace {

// A value in the type's own bits.
struct Value {
    // The type's name in LLVM's text form. It is pasted into the shader as it stands, and widthOf
    // reads the width from it.
    const char *type;
    // Bits above the type's width must be 0, because the shader widens its results with zeros
    // before they are compared with this.
    uint64_t bits;
};

Value i1(bool value) {
    return {"i1", value};
}
Value i16(int value) {
    // The cast drops the copies of the sign bit: -1 becomes 0xFFFF, not sixteen F digits.
    return {"i16", static_cast<uint16_t>(value)};
}
Value i32(int64_t value) {
    // The parameter has 64 bits so that both -1 and 4000000000 can be written without a cast. Only
    // the low 32 bits are kept, and -1 becomes 0xFFFFFFFF.
    return {"i32", static_cast<uint32_t>(value)};
}
Value i64(int64_t value) {
    return {"i64", static_cast<uint64_t>(value)};
}
Value half(uint16_t bits) {
    // Takes the bits themselves, unlike f32 and f64, which convert a number.
    return {"half", bits};
}
Value f32(float value) {
    return {"float", std::bit_cast<uint32_t>(value)};
}
Value f64(double value) {
    return {"double", std::bit_cast<uint64_t>(value)};
}

constexpr float infinity = INFINITY;
constexpr uint16_t halfOne = 0x3C00, halfTwo = 0x4000;

// One call of an operation with the results expected from it. The same opcode may come several
// times, with other types or edge cases.
struct Operation {
    uint32_t opcode;
    // Only shown when a check fails. The shader is built from the opcode alone.
    const char *name;
    std::vector<Value> operands;
    // One result, or two if the operation returns a pair; addOperation relies on there being at
    // least one.
    std::vector<Value> results;
    // At 0 the bits must match exactly. Above 0 the result is read as a float, so it may only be
    // set where the result is an f32.
    float tolerance = 0; // of a single float
};

// Some results worked out: FirstbitHi counts from the top, so bit 16 of 0x10001 gives 31 - 16 =
// 15. UDiv takes -17 as 4294967279, which is 5 * 858993455 + 4. Msad skips the reference byte 0
// and adds |0xFF - 2|, |1 - 3| and |2 - 11| to 7. Ibfe uses five bits of its offset, so 60 means
// 28, and the remaining four bits 1001 give -7. In Fma the product 1 - 0x1p-104 rounds to 1 before
// 1 is taken away; rounding once would leave -0x1p-104.
const std::vector<Operation> operations = {
    {6, "FAbs", {f32(-2.5)}, {f32(2.5)}},
    {6, "FAbs", {f64(-2.5)}, {f64(2.5)}},
    {7, "Saturate", {f32(-0.5)}, {f32(0)}},
    {7, "Saturate", {f32(0.25)}, {f32(0.25)}},
    {7, "Saturate", {f32(1.5)}, {f32(1)}},
    {7, "Saturate of NaN", {f32(NAN)}, {f32(0)}},
    {8, "IsNaN", {f32(NAN)}, {i1(true)}},
    {8, "IsNaN of infinity", {f32(infinity)}, {i1(false)}},
    {9, "IsInf", {f32(-infinity)}, {i1(true)}},
    {9, "IsInf of NaN", {f32(NAN)}, {i1(false)}},
    {9, "IsInf of a large number", {f32(-3e38f)}, {i1(false)}},
    {10, "IsFinite", {f32(0x1p-127f)}, {i1(true)}},
    {10, "IsFinite of infinity", {f32(-infinity)}, {i1(false)}},
    {10, "IsFinite of NaN", {f32(NAN)}, {i1(false)}},
    {11, "IsNormal", {f32(0x1p-126f)}, {i1(true)}},
    {11, "IsNormal of a denormal", {f32(0x1p-127f)}, {i1(false)}},
    {11, "IsNormal of infinity", {f32(infinity)}, {i1(false)}},
    {11, "IsNormal", {half(0x0400)}, {i1(true)}},
    {12, "Cos", {f32(0.7f)}, {f32(std::cos(0.7f))}},
    {13, "Sin", {f32(0.7f)}, {f32(std::sin(0.7f))}},
    {14, "Tan", {f32(0.7f)}, {f32(std::sin(0.7f) / std::cos(0.7f))}},
    {15, "Acos", {f32(1)}, {f32(0)}},
    {15, "Acos", {f32(-0.4f)}, {f32(std::acos(-0.4f))}, 1e-4f},
    {16, "Asin of 0", {f32(0)}, {f32(1.570796f - 1.570729f)}},
    {16, "Asin", {f32(0.6f)}, {f32(std::asin(0.6f))}, 1e-4f},
    {17, "Atan", {f32(0.3f)}, {f32(std::atan(0.3f))}, 1e-4f},
    {17, "Atan above 1", {f32(-2)}, {f32(std::atan(-2.0f))}, 1e-4f},
    {18, "Hcos", {f32(1.5f)}, {f32(std::cosh(1.5f))}, 1e-5f},
    {19, "Hsin", {f32(1.5f)}, {f32(std::sinh(1.5f))}, 1e-5f},
    {20, "Htan", {f32(-0.5f)}, {f32(std::tanh(-0.5f))}, 1e-5f},
    {20, "Htan past the exponentials", {f32(89)}, {f32(1)}},
    {20, "Htan past the exponentials", {f32(-200)}, {f32(-1)}},
    {20, "Htan past the exponentials", {half(0x4A00)}, {half(halfOne)}},
    {21, "Exp", {f32(3)}, {f32(8)}},
    {22, "Frc", {f32(-0.25f)}, {f32(0.75f)}},
    {23, "Log", {f32(8)}, {f32(3)}},
    {24, "Sqrt", {f64(2)}, {f64(std::sqrt(2.0))}},
    {25, "Rsqrt", {f32(0)}, {f32(infinity)}},
    {25, "Rsqrt", {f32(16)}, {f32(0.25f)}},
    {26, "Round_ne", {f32(2.5f)}, {f32(2)}},
    {26, "Round_ne", {f32(3.5f)}, {f32(4)}},
    {27, "Round_ni", {f32(-2.2f)}, {f32(-3)}},
    {27, "Round_ni", {f32(2.7f)}, {f32(2)}},
    {28, "Round_pi", {f32(-2.7f)}, {f32(-2)}},
    {28, "Round_pi", {f32(2.2f)}, {f32(3)}},
    {29, "Round_z", {f32(-2.7f)}, {f32(-2)}},
    {29, "Round_z", {f32(2.7f)}, {f32(2)}},
    {30, "Bfrev", {i32(0x12)}, {i32(0x48000000)}},
    {31, "Countbits", {i32(0xF0F)}, {i32(8)}},
    {31, "Countbits", {i64(-1)}, {i32(64)}},
    {32, "FirstbitLo", {i32(8)}, {i32(3)}},
    {32, "FirstbitLo", {i16(0x18)}, {i32(3)}},
    {32, "FirstbitLo of 0", {i32(0)}, {i32(-1)}},
    {32, "FirstbitLo of 0", {i16(0)}, {i32(-1)}},
    {32, "FirstbitLo of 0", {i64(0)}, {i32(-1)}},
    {33, "FirstbitHi", {i32(0x10001)}, {i32(15)}},
    {33, "FirstbitHi", {i16(1)}, {i32(15)}},
    {33, "FirstbitHi of 0", {i32(0)}, {i32(32)}},
    {34, "FirstbitSHi", {i32(-1)}, {i32(32)}},
    {34, "FirstbitSHi", {i32(-256)}, {i32(24)}},
    {34, "FirstbitSHi", {i32(256)}, {i32(23)}},

    {35, "FMax", {f32(1), f32(-2)}, {f32(1)}},
    {35, "FMax with NaN", {f32(1), f32(NAN)}, {f32(1)}},
    {36, "FMin", {f32(1), f32(-2)}, {f32(-2)}},
    {36, "FMin with NaN", {f32(NAN), f32(1)}, {f32(1)}},
    {37, "IMax", {i32(-1), i32(1)}, {i32(1)}},
    {38, "IMin", {i32(-1), i32(1)}, {i32(-1)}},
    {39, "UMax", {i32(-1), i32(1)}, {i32(-1)}},
    {40, "UMin", {i32(-1), i32(1)}, {i32(1)}},

    {41, "IMul", {i32(-1), i32(-1)}, {i32(0), i32(1)}},
    {42, "UMul", {i32(-1), i32(-1)}, {i32(0xFFFFFFFE), i32(1)}},
    {43, "UDiv", {i32(-17), i32(5)}, {i32(858993455), i32(4)}},
    {44, "UAddc", {i32(-1), i32(1)}, {i32(0), i1(true)}},
    {44, "UAddc", {i32(5), i32(0)}, {i32(5), i1(false)}},
    {45, "USubb", {i32(0), i32(1)}, {i32(-1), i1(true)}},
    {45, "USubb", {i32(5), i32(0)}, {i32(5), i1(false)}},

    {46, "Fmad", {f32(2), f32(3), f32(4)}, {f32(10)}},
    {47, "Fma rounds twice", {f64(1 + 0x1p-52), f64(1 - 0x1p-52), f64(-1)}, {f64(0)}},
    {48, "IMad", {i32(-2), i32(3), i32(4)}, {i32(-2)}},
    {49, "UMad", {i32(0x80000001), i32(3), i32(4)}, {i32(0x80000007)}},
    {50, "Msad", {i32(0x00FF0102), i32(0x0102030B), i32(7)}, {i32(7 + 253 + 2 + 9)}},
    {51, "Ibfe", {i32(8), i32(4), i32(0xF70)}, {i32(-9)}},
    {51, "Ibfe of width 0", {i32(0), i32(4), i32(0xF70)}, {i32(0)}},
    {51, "Ibfe past the end", {i32(8), i32(28 + 32), i32(0x90000000)}, {i32(-7)}},
    {52, "Ubfe", {i32(8), i32(4), i32(0xF70)}, {i32(0xF7)}},
    {52, "Ubfe of width 0", {i32(0), i32(4), i32(0xF70)}, {i32(0)}},
    {52, "Ubfe past the end", {i32(8), i32(28), i32(0x90000000)}, {i32(9)}},
    {52, "Ubfe in five bits", {i32(32 + 8), i32(32 + 4), i32(0x12345F70)}, {i32(0xF7)}},
    {53, "Bfi", {i32(4), i32(8), i32(0xA), i32(-1)}, {i32(0xFFFFFAFF)}},
    {53, "Bfi of width 32", {i32(32), i32(8), i32(0xA), i32(5)}, {i32(5)}},

    {54, "Dot2", {f32(1), f32(2), f32(3), f32(4)}, {f32(11)}},
    {55, "Dot3", {f32(1), f32(2), f32(3), f32(4), f32(5), f32(6)}, {f32(32)}},
    {56, "Dot4", {f32(1), f32(2), f32(3), f32(4), f32(5), f32(6), f32(7), f32(8)}, {f32(70)}},
    {162,
     "Dot2AddHalf",
     {f32(0.5f), half(halfOne), half(halfTwo), half(halfTwo), half(halfOne)},
     {f32(4.5f)}},
    {162,
     "Dot2AddHalf in half precision",
     {f32(0), half(0x3C01), half(0), half(0x3C01), half(0)},
     {f32(1 + 0x1p-9f)}},
    {163, "Dot4AddI8Packed", {i32(10), i32(0x01FF0203), i32(0x04FB0687)}, {i32(10 + 4 + 5 + 12 - 3 * 121)}},
    {164, "Dot4AddU8Packed", {i32(3), i32(0xFF000080), i32(0xFF0001FE)}, {i32(3 + 255 * 255 + 128 * 254)}},

    {124, "BitcastI16toF16", {i16(halfOne)}, {half(halfOne)}},
    {127, "BitcastF32toI32", {f32(1)}, {i32(0x3F800000)}},
    {129, "BitcastF64toI64", {f64(1)}, {i64(0x3FF0000000000000)}},
    {130, "LegacyF32ToF16", {f32(-2)}, {i32(0xC000)}},
    {131, "LegacyF16ToF32", {i32(0x1234C000)}, {f32(-2)}},
    {132, "LegacyDoubleToFloat", {f64(0.1)}, {f32(0.1f)}},
    {133, "LegacyDoubleToSInt32", {f64(-3.9)}, {i32(-3)}},
    {134, "LegacyDoubleToUInt32", {f64(4e9)}, {i32(4000000000)}},
};

std::string number(size_t value) {
    return std::to_string(value);
}

uint32_t widthOf(const std::string &type) {
    // The name "half" has no digits to read and must be caught before the integer types.
    if (type == "half")
        return 16;
    // Other types are an "i" followed by their width, so "i16" gives 16. A name without a number
    // there makes std::stoi throw.
    return type == "float" ? 32 : type == "double" ? 64 : std::stoi(type.substr(1));
}

// A shader that takes each operand from its own eight bytes of u0 and puts each result into its own of u1.
class OperationsShader {
public:
    // All text is built here, so inputs and outputs are complete before a test sizes its memory by
    // them, and text() can be called without changing anything.
    explicit OperationsShader(const std::vector<Operation> &operations) {
        for (const Operation &operation : operations)
            addOperation(operation);
    }

    ShaderText text() const {
        // The declarations are collected apart from the code because they can't stand inside the
        // body of main.
        return {.body = declarations_ + R"(
define void @main() {
  %in = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
)" + code_ + "  ret void\n}\n",
                .buffers = {rawBuffer(0), rawBuffer(1)}};
    }

    // The operands' bits in the order the shader loads them: the entry i is read from byte 8 * i
    // of u0.
    std::vector<uint64_t> inputs;
    // The number of results stored so far, which is also the slot in u1 for the next one.
    size_t outputs = 0;

private:
    // A value in LLVM's text form can be defined only once, so each call gives a new name. The
    // letter makes it a name rather than a number, as plain numbers would have to follow LLVM's
    // own count.
    std::string value() { return "%v" + number(values_++); }

    std::string loadOperand(const Value &operand) {
        // An f32 passes through all the steps: eight bytes are loaded as i64, cut to i32 and
        // reinterpreted as float. An f64 needs no cut, an i32 no reinterpretation, and an i64
        // neither.
        const std::string wide = value(), field = value();
        code_ += "  " + wide + " = call %Wides @dx.op.rawBufferLoad.i64(i32 139, %Handle %in, i32 " +
                 number(8 * inputs.size()) + ", i32 undef, i8 1, i32 8)\n  " + field +
                 " = extractvalue %Wides " + wide + ", 0\n";
        // Must come after the load is written, whose offset is taken from the size before this
        // operand is added.
        inputs.push_back(operand.bits);
        const std::string bits = "i" + number(widthOf(operand.type));
        std::string loaded = field;
        if (bits != "i64")
            code_ += "  " + (loaded = value()) + " = trunc i64 " + field + " to " + bits + "\n";
        // Integer types are done here, as their name equals that of their bits. Only half, float
        // and double go on to the bitcast.
        if (bits == operand.type)
            return loaded;
        const std::string converted = value();
        code_ += "  " + converted + " = bitcast " + bits + " " + loaded + " to " + operand.type + "\n";
        return converted;
    }

    // Takes the steps of loadOperand backwards: first to an integer of the same width, then to 64
    // bits, then into the next slot.
    void storeResult(const Value &result, std::string stored) {
        const std::string bits = "i" + number(widthOf(result.type));
        if (bits != result.type) {
            const std::string converted = value();
            code_ += "  " + converted + " = bitcast " + result.type + " " + stored + " to " + bits + "\n";
            stored = converted;
        }
        if (bits != "i64") {
            const std::string wide = value();
            // Widening with zeros matches the bits in Value. An i1 that is true arrives as 1; with
            // sign extension it would arrive as all ones.
            code_ += "  " + wide + " = zext " + bits + " " + stored + " to i64\n";
            stored = wide;
        }
        // The slot is counted up as it is used, so results lie in u1 in the order of these calls,
        // eight bytes apart whatever their type.
        code_ += "  call void @dx.op.rawBufferStore.i64(i32 140, %Handle %out, i32 " + number(8 * outputs++) +
                 ", i32 undef, i64 " + stored + ", i64 undef, i64 undef, i64 undef, i8 1, i32 8)\n";
    }

    void addOperation(const Operation &operation) {
        // The opcode is the first argument of the call, ahead of the operands.
        std::string types = "i32", arguments = "i32 " + number(operation.opcode);
        for (const Value &operand : operation.operands) {
            types += std::string(", ") + operand.type;
            // Loading the operand appends to code_ at once, while the call is only written after
            // this loop. That puts the loads ahead of the call that uses them.
            arguments += std::string(", ") + operand.type + " " + loadOperand(operand);
        }
        std::string type = operation.results[0].type;
        // Two results come back as a struct, for UAddc as { i32, i1 }.
        if (operation.results.size() == 2)
            type = "{ " + type + ", " + operation.results[1].type + " }";
        // The count of values makes the function's name unique, so one opcode can be declared with
        // several types. The name doesn't tell which operation it is; the opcode has to. The first
        // FAbs uses %v0 to %v3 for its operand, so it calls @dx.op.tried4 and its result is %v4.
        const std::string name = "@dx.op.tried" + number(values_), result = value();
        declarations_ += "declare " + type + " " + name + "(" + types + ")\n";
        code_ += "  " + result + " = call " + type + " " + name + "(" + arguments + ")\n";
        if (operation.results.size() == 1)
            return storeResult(operation.results[0], result);
        // The fields are stored in the order of the expected results, which the comparison in the
        // test relies on.
        for (size_t i = 0; i < 2; ++i) {
            const std::string field = value();
            code_ += "  " + field + " = extractvalue " + type + " " + result + ", " + number(i) + "\n";
            storeResult(operation.results[i], field);
        }
    }

    std::string declarations_, code_;
    size_t values_ = 0;
};

TEST(Operations, GiveTheirExactResults) {
    OperationsShader shader(operations);
    // The parameters stand in the order in which the root table is filled below: u0 with the
    // operands, then u1 with the results.
    const LoweredShader lowered(shader.text(), {RootParameter::view(D3D12_RESOURCE_UAV, 0),
                                                RootParameter::view(D3D12_RESOURCE_UAV, 1)});
    accelerator::Accelerator device;
    std::span<uint64_t> in = device.memory().array<uint64_t>(shader.inputs.size());
    std::span<uint64_t> out = device.memory().array<uint64_t>(shader.outputs);
    // The operands have to be in the device's memory before the threads run.
    std::ranges::copy(shader.inputs, in.begin());
    device.runThreads(
        lowered.load(device),
        {.root = accelerator::RootTable().view(accelerator::describe(in)).view(accelerator::describe(out))},
        {1, 1, 1});

    // Walks through u1 in the order in which the shader stored its results: by operation, then by
    // result. An operation with two results takes two slots.
    size_t slot = 0;
    for (const Operation &operation : operations)
        for (const Value &expected : operation.results) {
            const uint64_t result = out[slot++];
            // Without a tolerance the bits are compared, not the numbers. So Saturate of -0.5 has
            // to give 0 and not -0, which would compare equal as a float.
            if (operation.tolerance > 0)
                EXPECT_NEAR(std::bit_cast<float>(static_cast<uint32_t>(result)),
                            std::bit_cast<float>(static_cast<uint32_t>(expected.bits)), operation.tolerance)
                    << operation.name;
            else
                EXPECT_EQ(result, expected.bits) << operation.name << std::hex << " 0x" << result;
        }
}

TEST(Operations, TakeTheirNumberOfOperands) {
    // Puts the operation alone into a shader, so that a failure can only come from it. Lowering
    // happens in the constructor of LoweredShader, which is why merely creating one has to throw.
    auto expectFailure = [](const Operation &operation) {
        const std::vector<RootParameter> views = {RootParameter::view(D3D12_RESOURCE_UAV, 0),
                                                  RootParameter::view(D3D12_RESOURCE_UAV, 1)};
        EXPECT_THROW(LoweredShader(OperationsShader({operation}).text(), views), LoweringError)
            << operation.name << " with " << operation.operands.size();
    };
    // A copy, because the operands are changed below and the table is shared with the other test.
    for (Operation operation : operations) {
        // Repeats the last operand, so the extra one has a type that the operation already takes
        // and only the number is wrong.
        operation.operands.push_back(operation.operands.back());
        expectFailure(operation);
        // Takes away the extra operand and one more: Dot2, which has four, is tried with five and
        // then with three. Operations with one operand are left with none.
        operation.operands.resize(operation.operands.size() - 2);
        expectFailure(operation);
    }
}

TEST(Operations, FastOnesKeepInfinitiesAndNaN) {
    // With the initial 1.0, %root is the square root of -3, which is NaN. Flags that rule out NaN
    // would make such a result meaningless, and the comparison and the values chosen by it too.
    // The shader is only lowered here, not run.
    const LoweredShader shader({.body = R"(
@place = global float 1.0
@doublePlace = global double 1.0
declare float @llvm.sqrt.f32(float)
define void @main() "no-nans-fp-math"="true" "no-infs-fp-math"="true" {
  %x = load float, float* @place
  %sum = fadd fast float %x, 2.0
  %negative = fneg fast float %sum
  %root = call fast float @llvm.sqrt.f32(float %negative)
  %isLess = fcmp fast olt float %root, %x
  br i1 %isLess, label %less, label %end
less:
  br label %end
end:
  %merged = phi fast float [ %x, %0 ], [ %root, %less ]
  %chosen = select fast i1 %isLess, float %x, float %merged
  store float %chosen, float* @place
  %wide = load double, double* @doublePlace
  %wideSum = fadd fast double %wide, 2.0
  store double %wideSum, double* @doublePlace
  ret void
}
)"},
                               {});
    const llvm::Function &entry = *shader.module->getFunction("main");
    // These attributes promise the same for the whole function as the flags do for one
    // instruction, so they have to go as well.
    EXPECT_FALSE(entry.hasFnAttribute("no-nans-fp-math") || entry.hasFnAttribute("no-infs-fp-math"));
    size_t count = 0;
    for (const llvm::Instruction &instruction : llvm::instructions(entry))
        if (llvm::isa<llvm::FPMathOperator>(instruction)) {
            const llvm::FastMathFlags flags = instruction.getFastMathFlags();
            // Checked for both floats and doubles, unlike the other flags below.
            EXPECT_FALSE(flags.noNaNs() || flags.noInfs()) << instruction.getOpcodeName();
            // The other five flags must all be kept on floats, and on the comparison too, whose
            // type is i1. On the double sum they must not all be set.
            EXPECT_EQ(flags.allowReassoc() && flags.noSignedZeros() && flags.allowReciprocal() &&
                          flags.allowContract() && flags.approxFunc(),
                      !instruction.getType()->isDoubleTy())
                << instruction.getOpcodeName();
            ++count;
        }
    // The two sums, the negation, the root, the comparison, the phi and the select. Without this
    // count, the loop would also pass if the instructions had been removed.
    EXPECT_EQ(count, 7u);
}

} // namespace
