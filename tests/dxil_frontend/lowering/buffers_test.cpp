// Buffers: where they are bound, and what each access reads and writes.

#include "dxil_frontend/passes/LoweringReport.h"
#include "shader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

using namespace accelerator;

namespace {

// Lowers small shaders and runs them to see which bytes each buffer access touches. A ShaderText
// gives the code and its resources, the RootParameters say where the resources are bound, and
// LoweredShader joins the two. To run one, a test takes arrays from the device's memory, fills
// them, describes them in a RootTable or in the heap, and compares the arrays afterwards. The
// RootTable has to be filled in the order of the root parameters, as its entries don't name the
// parameter they belong to.
constexpr RootResourceType uav = D3D12_RESOURCE_UAV, cbv = D3D12_RESOURCE_CBV;

// Two buffers, u0 to read and u1 to write.
std::string copyShader(const std::string &code) {
    // Gives the snippets their %in and %out. The return is added behind them, so the code must not
    // end its last block itself. In createHandle, i8 1 is the class of UAVs, followed by the index
    // of the resource and the register.
    return R"(define void @main() {
  %in = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
)" + code + "  ret void\n}\n";
}

// A span has no comparison of its own, so results are copied to vectors, which compare by value
// and print when a check fails.
template <typename T>
std::vector<T> copyOf(std::span<T> values) {
    return {values.begin(), values.end()};
}

// A single thread, for shaders that don't ask for its id.
void runOnce(Accelerator &device, const LoweredShader &shader, const RootTable &root) {
    device.runThreads(shader.load(device), {.root = root}, {1, 1, 1});
}

// A shader from copyShader, lowered once with u0 and u1 as root views. Lowering takes place in the
// constructor, so a shader that can't be lowered throws there, before a device is needed.
class Copy {
public:
    Copy(const std::string &code, const std::string &in, const std::string &out, uint64_t flags = 0)
        : shader_({.body = copyShader(code), .buffers = {in, out}, .flags = flags},
                  {RootParameter::view(uav, 0), RootParameter::view(uav, 1)}) {}

    template <typename In, typename Out>
    void run(Accelerator &device, std::span<In> in, std::span<Out> out) {
        // Same order as the parameters above: u0, then u1.
        runOnce(device, shader_, RootTable().view(describe(in)).view(describe(out)));
    }

private:
    LoweredShader shader_;
};

TEST(Buffers, ThreeComponentsTouchNothingBehindThem) {
    // The load of mask 7 covers bytes 4 to 15, which end with the array; a fourth component would
    // lie behind it. %w, which the mask leaves out, has to come out as 0.
    Copy copy(R"(
  %read = call %Floats @dx.op.rawBufferLoad.f32(i32 139, %Handle %in, i32 4, i32 undef, i8 7, i32 4)
  %x = extractvalue %Floats %read, 0
  %y = extractvalue %Floats %read, 1
  %z = extractvalue %Floats %read, 2
  %w = extractvalue %Floats %read, 3
  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %out, i32 0, i32 undef, float %z, float %y, float %x, float undef, i8 7, i32 4)
  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %out, i32 12, i32 undef, float %w, float undef, float undef, float undef, i8 1, i32 4)
)",
              rawBuffer(0), rawBuffer(1));
    Accelerator device;
    std::span<float> in = device.memory().guardedArray<float>(4);
    std::span<float> out = device.memory().guardedArray<float>(4);
    std::ranges::copy(std::vector<float>{9, 1, 2, 3}, in.begin());
    // Would stay if the store of %w didn't happen, so the 0 expected last is one that was written.
    out[3] = 5;
    copy.run(device, in, out);
    EXPECT_EQ(copyOf(out), (std::vector<float>{3, 2, 1, 0}));
}

TEST(Buffers, ShortElementsAndMasks) {
    // Mask 0 touches nothing, so the offset of 1000000000 doesn't matter and %zero is 0. The load
    // at byte 2 gives 2, 3 and 4, stored as z, x and zero: 4, 2, 0.
    Copy copy(R"(
  %read = call %Halves @dx.op.rawBufferLoad.f16(i32 139, %Handle %in, i32 2, i32 undef, i8 7, i32 2)
  %x = extractvalue %Halves %read, 0
  %z = extractvalue %Halves %read, 2
  %none = call %Halves @dx.op.rawBufferLoad.f16(i32 139, %Handle %in, i32 1000000000, i32 undef, i8 0, i32 2)
  %zero = extractvalue %Halves %none, 0
  call void @dx.op.rawBufferStore.f16(i32 140, %Handle %out, i32 0, i32 undef, half %z, half %x, half %zero, half undef, i8 7, i32 2)
  call void @dx.op.rawBufferStore.f16(i32 140, %Handle %out, i32 1000000000, i32 undef, half %z, half undef, half undef, half undef, i8 0, i32 2)
)",
              rawBuffer(0), rawBuffer(1));
    Accelerator device;
    std::span<uint16_t> in = device.memory().guardedArray<uint16_t>(4);
    std::span<uint16_t> out = device.memory().guardedArray<uint16_t>(3);
    // As halves these are tiny subnormal numbers, so they also show that the bits pass through
    // unchanged.
    std::ranges::copy(std::vector<uint16_t>{1, 2, 3, 4}, in.begin());
    copy.run(device, in, out);
    EXPECT_EQ(copyOf(out), (std::vector<uint16_t>{4, 2, 0}));
}

// Flags of a shader. With minimumPrecision alone a 16-bit type takes 32 bits in a buffer and is
// converted on the way; nativePrecision beside it keeps 16.
constexpr uint64_t minimumPrecision = 0x20, nativePrecision = 0x800000;

TEST(Buffers, MinimumPrecisionTakes32Bits) {
    Copy copy(R"(
  %read = call %Halves @dx.op.rawBufferLoad.f16(i32 139, %Handle %in, i32 1, i32 4, i8 7, i32 4)
  %x = extractvalue %Halves %read, 0
  %y = extractvalue %Halves %read, 1
  %z = extractvalue %Halves %read, 2
  call void @dx.op.rawBufferStore.f16(i32 140, %Handle %out, i32 0, i32 undef, half %z, half %y, half %x, half undef, i8 7, i32 4)
  %one = call %Halves @dx.op.rawBufferLoad.f16(i32 139, %Handle %in, i32 0, i32 12, i8 1, i32 4)
  %w = extractvalue %Halves %one, 0
  call void @dx.op.rawBufferStore.f16(i32 140, %Handle %out, i32 12, i32 undef, half %w, half undef, half undef, half undef, i8 1, i32 4)
)",
              structuredBuffer(0, 16), rawBuffer(1), minimumPrecision);
    Accelerator device;
    std::span<float> in = device.memory().guardedArray<float>(8);
    std::span<float> out = device.memory().guardedArray<float>(4);
    // Element 1 at offset 4 is byte 20, so x, y and z are -2, 0.5 and 70000, which is too large
    // for a half and comes out as infinity. The 1.0009765 at byte 12 lies just below 1 + 1/1024
    // and is rounded to it; cutting bits off would give 1.
    std::ranges::copy(std::vector<float>{9, 9, 9, 1.0009765f, 9, -2, 0.5f, 70000}, in.begin());
    copy.run(device, in, out);
    EXPECT_EQ(copyOf(out), (std::vector<float>{INFINITY, 0.5f, -2, 1.0009766f}));
}

// A row of constants has eight native 16-bit numbers, or four of minimum precision.
TEST(Buffers, ShortConstantsAndIntegers) {
    // Reads one number by each kind of load and stores the four results over the input buffer,
    // whose own load comes first. The components are chosen so that the two widths give different
    // results.
    const std::string body = R"(
%Shorts = type { i16, i16, i16, i16, i32 }
%Row.i16 = type { i16, i16, i16, i16 }
%Row.f16 = type { half, half, half, half }
declare %Row.i16 @dx.op.cbufferLoadLegacy.i16(i32, %Handle, i32)
declare %Row.f16 @dx.op.cbufferLoadLegacy.f16(i32, %Handle, i32)
declare half @dx.op.cbufferLoad.f16(i32, %Handle, i32, i32)
declare %Shorts @dx.op.bufferLoad.i16(i32, %Handle, i32, i32)
define void @main() {
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %integers = call %Row.i16 @dx.op.cbufferLoadLegacy.i16(i32 59, %Handle %constants, i32 0)
  %integer = extractvalue %Row.i16 %integers, 2
  %a = sext i16 %integer to i32
  %halves = call %Row.f16 @dx.op.cbufferLoadLegacy.f16(i32 59, %Handle %constants, i32 1)
  %half = extractvalue %Row.f16 %halves, 3
  %b = fptosi half %half to i32
  %single = call half @dx.op.cbufferLoad.f16(i32 58, %Handle %constants, i32 24, i32 4)
  %c = fptosi half %single to i32
  %shorts = call %Shorts @dx.op.bufferLoad.i16(i32 68, %Handle %buffer, i32 0, i32 undef)
  %short = extractvalue %Shorts %shorts, 1
  %d = sext i16 %short to i32
  call void @dx.op.bufferStore.i32(i32 69, %Handle %buffer, i32 0, i32 undef, i32 %a, i32 %b, i32 %c, i32 %d, i8 15)
  ret void
}
)";
    // The second row is 0, 6, 7 and 8 as floats. The upper half of 6 is 2.375 as a half.
    const uint32_t constants[] = {1, 2, 3, 4, 0, 0x40C00000, 0x40E00000, 0x41000000};
    // At 32 bits a number, the loads take words 2, 7 and 6 of the constants and word 1 of the
    // buffer, cut to 16 bits: 3, 8, 7 and -1. At 16 bits, they take the low half of word 1, the
    // upper half of word 5 and the low half of word 6, then the upper half of the buffer's word 0:
    // 2, 2.375 cut to 2, 0 and 4. Without either flag the width is 16 as well.
    struct {
        uint64_t flags;
        std::vector<uint32_t> expected;
    } cases[] = {{minimumPrecision, {3, 8, 7, 0xFFFFFFFF}},
                 {minimumPrecision | nativePrecision, {2, 2, 0, 4}},
                 {0, {2, 2, 0, 4}}};
    for (const auto &test : cases) {
        const LoweredShader shader({.body = body,
                                    .buffers = {rawBuffer(0)},
                                    .constants = {constantBuffer(0, 32)},
                                    .flags = test.flags},
                                   {RootParameter::constants(0, 8), RootParameter::view(uav, 0)});
        Accelerator device;
        std::span<uint32_t> buffer = device.memory().guardedArray<uint32_t>(4);
        std::ranges::copy(std::vector<uint32_t>{0x40003, 0x5FFFF, 6, 7}, buffer.begin());
        runOnce(device, shader, RootTable().constants(constants).view(describe(buffer)));
        EXPECT_EQ(copyOf(buffer), test.expected) << test.flags;
    }
}

// Whether to widen them with a sign, the program doesn't say.
TEST(Buffers, IntegersOfMinimumPrecisionAreNotStored) {
    // Constructing the Copy is the whole test, as lowering either throws there or succeeds.
    auto store = [](uint64_t flags) {
        Copy(R"(
  call void @dx.op.bufferStore.i16(i32 69, %Handle %out, i32 0, i32 undef, i16 1, i16 undef, i16 undef, i16 undef, i8 1)
)",
             rawBuffer(0), rawBuffer(1), flags);
    };
    EXPECT_THROW(store(minimumPrecision), LoweringError);
    EXPECT_NO_THROW(store(minimumPrecision | nativePrecision));
}

TEST(Buffers, StructuredBufferAndItsDimensions) {
    Copy copy(R"(
  %read = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %in, i32 3, i32 4)
  %x = extractvalue %Words %read, 0
  %y = extractvalue %Words %read, 1
  %size = call %Words @dx.op.getDimensions(i32 72, %Handle %in, i32 undef)
  %count = extractvalue %Words %size, 0
  %zero = extractvalue %Words %size, 1
  %outSize = call %Words @dx.op.getDimensions(i32 72, %Handle %out, i32 undef)
  %outCount = extractvalue %Words %outSize, 0
  %sum = add i32 %outCount, %zero
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 0, i32 0, i32 %x, i32 %y, i32 %count, i32 %sum, i8 15)
)",
              structuredBuffer(0, 16), structuredBuffer(1, 4));
    Accelerator device;
    std::span<uint32_t> in = device.memory().array<uint32_t>(24), out = device.memory().array<uint32_t>(4);
    // The values tell their index. Element 3 of 16 bytes at offset 4 starts at byte 52, word 13,
    // so 113 and 114 are read. The 24 words make 96 / 16 = 6 elements; the 4 words of the output,
    // at 4 bytes each, make 4.
    for (uint32_t i = 0; i < in.size(); ++i)
        in[i] = 100 + i;
    copy.run(device, in, out);
    EXPECT_EQ(copyOf(out), (std::vector<uint32_t>{113, 114, 6, 4}));
}

// b0 in rows of 16 bytes, whatever their elements.
const std::string constantsShader = R"(
%Row.f32 = type { float, float, float, float }
%Row.f16 = type { half, half, half, half, half, half, half, half }
%Row.f64 = type { double, double }
declare %Row.f32 @dx.op.cbufferLoadLegacy.f32(i32, %Handle, i32)
declare %Row.f16 @dx.op.cbufferLoadLegacy.f16(i32, %Handle, i32)
declare %Row.f64 @dx.op.cbufferLoadLegacy.f64(i32, %Handle, i32)
declare float @dx.op.cbufferLoad.f32(i32, %Handle, i32, i32)
define void @main() {
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %floats = call %Row.f32 @dx.op.cbufferLoadLegacy.f32(i32 59, %Handle %constants, i32 0)
  %float = extractvalue %Row.f32 %floats, 3
  %halves = call %Row.f16 @dx.op.cbufferLoadLegacy.f16(i32 59, %Handle %constants, i32 1)
  %half0 = extractvalue %Row.f16 %halves, 0
  %half7 = extractvalue %Row.f16 %halves, 7
  %wide0 = fpext half %half0 to float
  %wide7 = fpext half %half7 to float
  %doubles = call %Row.f64 @dx.op.cbufferLoadLegacy.f64(i32 59, %Handle %constants, i32 2)
  %double = extractvalue %Row.f64 %doubles, 1
  %narrow = fptrunc double %double to float
  %single = call float @dx.op.cbufferLoad.f32(i32 58, %Handle %constants, i32 4, i32 4)
  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %out, i32 0, i32 undef, float %float, float %wide0, float %wide7, float %narrow, i8 15, i32 4)
  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %out, i32 16, i32 undef, float %single, float undef, float undef, float undef, i8 1, i32 4)
  ret void
}
)";

TEST(Buffers, ConstantBufferRowsHave16Bytes) {
    // One row per member: four floats, eight halves, two doubles, 48 bytes in all. 0x3C00 and
    // 0x4000 are 1 and 2 as halves.
    struct {
        float floats[4] = {1, 2, 3, 4};
        uint16_t halves[8] = {0x3C00, 0, 0, 0, 0, 0, 0, 0x4000};
        double doubles[2] = {5, 6};
    } constants;
    // The last float of row 0, the first and last half of row 1, the second double of row 2, then
    // the float at byte 4.
    const std::vector<float> expected = {4, 1, 2, 6, 2};
    uint32_t words[12];
    // The root table takes words, and memcpy is the defined way to see the struct as such.
    std::memcpy(words, &constants, sizeof words);
    // The same text is lowered twice, with b0 as a view and as root constants, so that just the
    // place of the constants differs.
    const ShaderText text{.body = constantsShader,
                          .buffers = {rawBuffer(0)},
                          .constants = {constantBuffer(0, sizeof constants)}};
    Accelerator device;
    std::span<uint32_t> buffer = device.memory().guardedArray<uint32_t>(12);
    std::ranges::copy(words, buffer.begin());

    std::span<float> fromView = device.memory().array<float>(5);
    const LoweredShader bound(text, {RootParameter::view(cbv, 0), RootParameter::view(uav, 0)});
    runOnce(device, bound, RootTable().view(describe(buffer)).view(describe(fromView)));
    EXPECT_EQ(copyOf(fromView), expected);

    // In the root table, where only words are aligned.
    std::span<float> fromRoot = device.memory().array<float>(5);
    const LoweredShader inlined(text, {RootParameter::constants(0, 12), RootParameter::view(uav, 0)});
    runOnce(device, inlined, RootTable().constants(words).view(describe(fromRoot)));
    EXPECT_EQ(copyOf(fromRoot), expected);
}

TEST(Buffers, AtomicAdditionGivesTheOldValue) {
    Copy copy(R"(
  %first = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %in, i32 0, i32 4, i32 undef, i32 undef, i32 3)
  %second = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %in, i32 0, i32 4, i32 undef, i32 undef, i32 -1)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 0, i32 undef, i32 %first, i32 %second, i32 undef, i32 undef, i8 3)
)",
              rawBuffer(0), rawBuffer(1));
    Accelerator device;
    std::span<uint32_t> in = device.memory().array<uint32_t>(2), out = device.memory().array<uint32_t>(2);
    // Adding 3 gives 10 back and leaves 13; adding -1, which wraps around as unsigned, gives 13
    // back and leaves 12. Word 0 lies before the offset of 4 and stays 0.
    in[1] = 10;
    copy.run(device, in, out);
    EXPECT_EQ(copyOf(in), (std::vector<uint32_t>{0, 12}));
    EXPECT_EQ(copyOf(out), (std::vector<uint32_t>{10, 13}));
}

TEST(Buffers, DescriptorTableWithOffsets) {
    // u4 and on, from descriptor 10 of the table; the table starts at descriptor 5 of the heap.
    const std::vector<RootParameter> parameters = {
        RootParameter::table({{D3D12DDI_DESCRIPTOR_RANGE_TYPE_SRV, 3, 0, 0, 0, 0},
                              {D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, 8, 4, 0, 0, 10}})};
    // Each thread writes to its own buffer, u4 to u6, but they share a counter. Counting up gives
    // the value before, counting down the value after: thread 0 goes from 7 to 8, gets 8 as it
    // goes on to 9, and gets 8 when it goes back.
    const LoweredShader shader({.body = R"(
define void @main() {
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %register = add i32 %id, 4
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 %register, i1 false)
  %up = call i32 @dx.op.bufferUpdateCounter(i32 70, %Handle %buffer, i8 1)
  %up2 = call i32 @dx.op.bufferUpdateCounter(i32 70, %Handle %buffer, i8 1)
  %down = call i32 @dx.op.bufferUpdateCounter(i32 70, %Handle %buffer, i8 -1)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %buffer, i32 0, i32 0, i32 %id, i32 %up2, i32 %down, i32 undef, i8 7)
  ret void
}
)",
                                .buffers = {structuredBuffer(4, 16)},
                                .groupSize = "i32 3, i32 1, i32 1"},
                               parameters);
    Accelerator device;
    std::span<uint32_t> counter = device.memory().array<uint32_t>(1);
    counter[0] = 7;
    std::vector<std::span<uint32_t>> buffers;
    for (uint32_t i = 0; i < 3; ++i) {
        buffers.push_back(device.memory().array<uint32_t>(4));
        // u4 is descriptor 10 of a table that starts at 5, hence 15 for thread 0.
        device.heap()[5 + 10 + i] = describe(buffers.back(), counter.data());
    }
    device.runThreads(shader.load(device), {.root = RootTable().table(5)}, {3, 1, 1});
    EXPECT_EQ(copyOf(buffers[0]), (std::vector<uint32_t>{0, 8, 8, 0}));
    // Thread 2 begins at 9, as each thread before it left the counter one higher. These numbers
    // hold while the threads run one after another.
    EXPECT_EQ(copyOf(buffers[2]), (std::vector<uint32_t>{2, 10, 10, 0}));
    EXPECT_EQ(counter[0], 10u);
}

TEST(Buffers, EachClassAndSpaceHasItsOwnRegisters) {
    constexpr uint32_t open = D3D12DDI_DESCRIPTOR_RANGE_OPEN;
    // Descriptor 0 is u0, 1 is t0, and the open range of space 1 starts at 2. So u1 of space 1 is
    // descriptor 2 + 1 = 3.
    const std::vector<RootParameter> parameters = {
        RootParameter::table({{D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 0, open},
                              {D3D12DDI_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0, open},
                              {D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, open, 0, 1, 0, open}})};
    const LoweredShader shader(
        {.body = R"(
define void @main() {
  %t0 = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %u0 = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %u1.space1 = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %u1.space1, i32 0, i32 undef, i32 3, i32 undef, i32 undef, i32 undef, i8 1)
  %read = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %t0, i32 0, i32 undef)
  %x = extractvalue %Words %read, 0
  call void @dx.op.bufferStore.i32(i32 69, %Handle %u0, i32 0, i32 undef, i32 %x, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
)",
         .views = {"i32 0, i8* undef, !\"\", i32 0, i32 0, i32 1, i32 11, i32 0, null"},
         .buffers = {rawBuffer(0),
                     "i32 1, i8* undef, !\"\", i32 1, i32 0, i32 -1, i32 11, i1 false, i1 false, "
                     "i1 false, null"}},
        parameters);
    Accelerator device;
    std::span<uint32_t> buffers = device.memory().array<uint32_t>(16);
    // Four words per descriptor: t0 reads from word 4, and u1 of space 1 begins at word 12. A
    // mix-up of class or space would read or write other words.
    buffers[4] = 7;
    for (uint32_t i = 0; i < 4; ++i)
        device.heap()[i] = describe(buffers.subspan(4 * i, 4));
    runOnce(device, shader, RootTable().table(0));
    EXPECT_EQ(buffers[0], 7u);
    EXPECT_EQ(buffers[12], 3u);
}

TEST(Buffers, EveryRootParameterHasItsPlace) {
    constexpr uint32_t samplers = D3D12DDI_DESCRIPTOR_RANGE_TYPE_SAMPLER;
    const RootParameter table = RootParameter::table({{D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 0, 0}});
    // Tables without ranges, a sampler table and constants without values are there to shift the
    // parameters that the shader uses.
    const RootParameter noRanges = RootParameter::table({}), view = RootParameter::view(uav, 1);
    const RootParameter samplerTable = RootParameter::table({{samplers, 1, 0, 0, 0, 0}});
    const RootParameter values = RootParameter::constants(0, 4), noValues = RootParameter::constants(7, 0);
    const std::string body = R"(
declare i32 @dx.op.cbufferLoad.i32(i32, %Handle, i32, i32)
define void @main() {
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %last = call i32 @dx.op.cbufferLoad.i32(i32 58, %Handle %constants, i32 12, i32 4)
  %first = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %second = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %group = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %first, i32 0, i32 undef, i32 %last, i32 undef, i32 undef, i32 undef, i8 1)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %second, i32 0, i32 undef, i32 %last, i32 %group, i32 undef, i32 undef, i8 3)
  ret void
}
)";
    const ShaderText text{
        .body = body, .buffers = {rawBuffer(0), rawBuffer(1)}, .constants = {constantBuffer(0, 16)}};
    const uint32_t constants[] = {1, 2, 3, 4};
    Accelerator device;
    // Makes new arrays for each layout. The table reaches first through heap[9], while the caller
    // builds the root from the descriptor of second, as it knows the order of its parameters.
    auto expectWorks = [&](const std::vector<RootParameter> &parameters, auto makeRoot) {
        std::span<uint32_t> first = device.memory().array<uint32_t>(1),
                            second = device.memory().array<uint32_t>(2);
        device.heap()[9] = describe(first);
        const LoweredShader shader(text, parameters);
        // Six groups write second[1] in turn, so the id of the last one, 5, remains.
        device.runThreads(shader.load(device), {.groups = {6, 1, 1}, .root = makeRoot(describe(second))},
                          {1, 1, 1});
        EXPECT_EQ(first[0], 4u);
        EXPECT_EQ(copyOf(second), (std::vector<uint32_t>{4, 5}));
    };
    expectWorks({table, view, values}, [&](const Descriptor &second) {
        return RootTable().table(9).view(second).constants(constants);
    });
    expectWorks({samplerTable, table, noRanges, noValues, view, values, noRanges},
                [&](const Descriptor &second) {
                    // The sampler table and the empty tables still take an entry, where 0 serves
                    // as a filler; noValues takes none.
                    return RootTable().table(0).table(9).table(0).view(second).constants(constants).table(0);
                });
}

TEST(Buffers, AccessesOutsideReadZeroAndWriteNothing) {
    // The fourth component is the fixed 1, so a row of the output with 0, 0, 0, 1 was stored and
    // not just left alone.
    const ShaderText text{.body = R"(
%Row = type { i32, i32, i32, i32 }
declare %Row @dx.op.cbufferLoadLegacy.i32(i32, %Handle, i32)
declare i32 @dx.op.cbufferLoad.i32(i32, %Handle, i32, i32)
define void @main() {
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %row = call %Row @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 %id)
  %fromRow = extractvalue %Row %row, 0
  %behind = call i32 @dx.op.cbufferLoad.i32(i32 58, %Handle %constants, i32 16, i32 4)
  %offset = mul i32 %id, 16
  %read = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %buffer, i32 %offset, i32 undef, i8 1, i32 4)
  %fromBuffer = extractvalue %Words %read, 0
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %out, i32 %offset, i32 undef, i32 %fromRow, i32 %behind, i32 %fromBuffer, i32 1, i8 15, i32 4)
  ret void
}
)",
                          .buffers = {rawBuffer(0), rawBuffer(1)},
                          .constants = {constantBuffer(0, 16)},
                          .groupSize = "i32 3, i32 1, i32 1"};
    const LoweredShader shader(text,
                               {RootParameter::constants(0, 4),
                                RootParameter::table({{D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, 2, 0, 0, 0, 0}})});
    Accelerator device;
    std::span<uint32_t> in = device.memory().guardedArray<uint32_t>(4);
    // Room for two rows: thread 0 reads 5 and 6, thread 1 reads behind the constants and the
    // buffer and gets zeros, and thread 2 would store at byte 32, the end, so its write is
    // dropped.
    std::span<uint32_t> out = device.memory().guardedArray<uint32_t>(8);
    in[0] = 6;
    device.heap()[0] = describe(in);
    device.heap()[1] = describe(out);
    const uint32_t constants[] = {5, 0, 0, 0};
    device.runThreads(shader.load(device), {.root = RootTable().constants(constants).table(0)}, {3, 1, 1});
    EXPECT_EQ(copyOf(out), (std::vector<uint32_t>{5, 0, 6, 1, 0, 0, 0, 1}));
}

// Each component counts by itself, but of a structured buffer only whole elements do.
TEST(Buffers, AccessesAcrossTheEnd) {
    // %start is 3 & 4 = 0, worked out from loaded data so that the offset isn't a constant when
    // the shader is lowered.
    const LoweredShader shader({.body = R"(
%Row = type { i32, i32, i32, i32 }
declare %Row @dx.op.cbufferLoadLegacy.i32(i32, %Handle, i32)
define void @main() {
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %halves = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %pairs = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %row = call %Row @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 1)
  %a = extractvalue %Row %row, 0
  %b = extractvalue %Row %row, 1
  %far = call %Row @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 268435456)
  %c = extractvalue %Row %far, 0
  %start = and i32 %a, 4
  %pair = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %pairs, i32 1, i32 %start, i8 1, i32 4)
  %d = extractvalue %Words %pair, 0
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %out, i32 0, i32 undef, i32 %a, i32 %b, i32 %c, i32 %d, i8 15, i32 4)
  %read = call %Halves @dx.op.rawBufferLoad.f16(i32 139, %Handle %halves, i32 2, i32 undef, i8 7, i32 2)
  %x = extractvalue %Halves %read, 0
  %y = extractvalue %Halves %read, 1
  %z = extractvalue %Halves %read, 2
  call void @dx.op.rawBufferStore.f16(i32 140, %Handle %halves, i32 -2, i32 undef, half %x, half %y, half %z, half undef, i8 7, i32 2)
  ret void
}
)",
                                .buffers = {rawBuffer(0), structuredBuffer(1, 8), rawBuffer(2)},
                                .constants = {constantBuffer(0, 32)}},
                               {RootParameter::table({{D3D12DDI_DESCRIPTOR_RANGE_TYPE_CBV, 1, 0, 0, 0, 0},
                                                      {D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, 3, 0, 0, 0, 1}})});
    Accelerator device;
    std::span<uint32_t> constants = device.memory().guardedArray<uint32_t>(5);
    std::span<uint16_t> halves = device.memory().guardedArray<uint16_t>(3);
    std::span<uint32_t> pairs = device.memory().guardedArray<uint32_t>(3);
    std::span<uint32_t> out = device.memory().guardedArray<uint32_t>(4);
    // Row 268435456 starts at byte 2^32, which is 0 in 32 bits. The 9 would show up in %c if the
    // offset wrapped around.
    constants[0] = 9;
    // Word 4 starts row 1 and is the last there is, so %a is 3 and %b, past the end, is 0.
    constants[4] = 3;
    std::ranges::copy(std::vector<uint16_t>{1, 2, 3}, halves.begin());
    // Lies inside the 12 bytes, but element 1 takes bytes 8 to 15 and isn't whole, so %d is 0.
    pairs[2] = 7;
    device.heap()[0] = describe(constants);
    device.heap()[1] = describe(halves);
    device.heap()[2] = describe(pairs);
    device.heap()[3] = describe(out);
    runOnce(device, shader, RootTable().table(0));
    EXPECT_EQ(copyOf(out), (std::vector<uint32_t>{3, 0, 0, 0}));
    // The load at byte 2 gives 2, 3 and, past the end, 0. The store starts at -2, so the 2 falls
    // outside, the 3 and the 0 land at bytes 0 and 2, and the third number stays.
    EXPECT_EQ(copyOf(halves), (std::vector<uint16_t>{3, 0, 3}));
}

TEST(Buffers, HandleMayStandBehindItsUse) {
    Accelerator device;
    std::span<uint32_t> out = device.memory().array<uint32_t>(1);
    // The text has the use in an earlier block than the handle, though control passes the handle
    // first. Lowering that goes through the blocks as written would meet %out before it is known.
    const LoweredShader shader({.body = R"(
define void @main() {
  br label %first
second:
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 0, i32 undef, i32 7, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
first:
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  br label %second
}
)",
                                .buffers = {rawBuffer(0)}},
                               {RootParameter::view(uav, 0)});
    runOnce(device, shader, RootTable().view(describe(out)));
    EXPECT_EQ(out[0], 7u);
}

TEST(Buffers, RegistersKeepBits) {
    // Registers hold bits, whatever type reads them: the i16 load takes the low half of the word.
    // The indexed store turns 1.0 into the half 0x3C00, which the i32 load gives with zeros above
    // it, and which is 0x3F800000 when widened to a float.
    Copy copy(R"(
  %read = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %in, i32 0, i32 undef)
  %x = extractvalue %Words %read, 0
  call void @dx.op.tempRegStore.i32(i32 1, i32 4, i32 %x)
  %i32 = call i32 @dx.op.tempRegLoad.i32(i32 0, i32 4)
  %i16 = call i16 @dx.op.tempRegLoad.i16(i32 0, i32 4)
  %wide16 = zext i16 %i16 to i32
  %array = alloca half, i32 8
  %one = fpext half 0xH3C00 to float
  call void @dx.op.minPrecXRegStore.f32(i32 3, half* %array, i32 1, i8 2, float %one)
  %half = call half @dx.op.minPrecXRegLoad.f16(i32 2, half* %array, i32 1, i8 2)
  %word = call i32 @dx.op.minPrecXRegLoad.i32(i32 2, half* %array, i32 1, i8 2)
  call void @dx.op.tempRegStore.f16(i32 1, i32 5, half %half)
  %back = call half @dx.op.tempRegLoad.f16(i32 0, i32 5)
  %backWide = fpext half %back to float
  %backBits = bitcast float %backWide to i32
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 0, i32 undef, i32 %i32, i32 %wide16, i32 %word, i32 %backBits, i8 15)
)",
              rawBuffer(0), rawBuffer(1));
    Accelerator device;
    std::span<uint32_t> in = device.memory().array<uint32_t>(4), out = device.memory().array<uint32_t>(4);
    in[0] = 0x12345678;
    copy.run(device, in, out);
    EXPECT_EQ(copyOf(out), (std::vector<uint32_t>{0x12345678, 0x5678, 0x3C00, 0x3F800000}));
}

} // namespace
