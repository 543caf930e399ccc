// The accelerator, with kernels written by hand.
#include "standins/accelerator/accelerator.h"
#include "standins/dxil/program.h"

#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

using namespace accelerator;

namespace {

const std::string layout =
    "target datalayout = \"e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64\"\n";
// A root table of one view and one constant.
const std::string payload = layout + R"(
%Descriptor = type <{ i8*, i32, i32, i32, i8*, i32, [5 x i64] }>
%Payload = type <{ i32, [3 x i32], i64, <{ %Descriptor, [1 x i32] }>, [3 x i32], i32, [64 x i8] }>
@__PAYLOAD_DATA = externally_initialized global %Payload zeroinitializer, section ".payload.data", align 4
)";

Image load(Memory &memory, const std::string &text) {
    llvm::LLVMContext context;
    return loadModule(memory, *dxil::parseShader(text, "kernel", context));
}

// Each thread adds 1 to the word at its flat number and counts its core's threads in a global.
const std::string countingThread = payload + R"(
@seen = global i32 0
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
define void @main(i8* %pArg) {
  %x = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %y = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 1)
  %groupX = load i32, i32* getelementptr (%Payload, %Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 0), align 4
  %groupY = load i32, i32* getelementptr (%Payload, %Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 1), align 4
  %y2 = mul i32 %y, 2
  %inGroup = add i32 %x, %y2
  %groupY3 = mul i32 %groupY, 3
  %group = add i32 %groupX, %groupY3
  %group4 = mul i32 %group, 4
  %flat = add i32 %group4, %inGroup
  %base = load i8*, i8** getelementptr (%Payload, %Payload* @__PAYLOAD_DATA, i32 0, i32 3, i32 0, i32 0), align 4
  %first = load i32, i32* getelementptr (%Payload, %Payload* @__PAYLOAD_DATA, i32 0, i32 3, i32 1, i32 0), align 4
  %words = bitcast i8* %base to i32*
  %index = add i32 %first, %flat
  %slot = getelementptr i32, i32* %words, i32 %index
  %old = load i32, i32* %slot
  %new = add i32 %old, 1
  store i32 %new, i32* %slot
  %before = load i32, i32* @seen
  %now = add i32 %before, 1
  store i32 %now, i32* @seen
  %most = load i32, i32* %words
  %more = icmp ugt i32 %now, %most
  %max = select i1 %more, i32 %now, i32 %most
  store i32 %max, i32* %words
  ret void
}
)";

TEST(Accelerator, RunsEveryThreadOnceAndEachCoreOnFreshData) {
    Accelerator device;
    Image image = load(device.memory(), countingThread);
    for (uint32_t cores : {1u, 2u, 4u, 8u}) {
        std::span<uint32_t> words = device.memory().guardedArray<uint32_t>(25);
        const uint32_t firstSlot = 1;
        Dispatch dispatch{{3, 2, 1}, cores, RootTable().view(describe(words)).constants({&firstSlot, 1})};
        device.runThreads(image, dispatch, {2, 2, 1});
        EXPECT_EQ(std::vector(words.begin() + 1, words.end()), std::vector<uint32_t>(24, 1));
        EXPECT_EQ(words[0], (6 + cores - 1) / cores * 4) << cores << " cores";
    }
}

TEST(Accelerator, FinishedKernelHasToReportItself) {
    Accelerator device;
    const std::string flag =
        "store i32 1, i32* getelementptr (%Payload, %Payload* @__PAYLOAD_DATA, i32 0, i32 5)\n";
    const std::string head = payload + "define void @main(i8* %pArg) {\n";
    device.run(load(device.memory(), head + flag + "ret void }"), {.cores = 2});
    EXPECT_THROW(device.run(load(device.memory(), head + "ret void }"), {}), std::runtime_error);
}

TEST(Accelerator, HasTheOperationsOfTheCores) {
    Accelerator device;
    Image image = load(device.memory(), payload + R"(
@first = global <4 x i8> <i8 -1, i8 2, i8 3, i8 4>
@second = global <4 x i8> <i8 -2, i8 5, i8 6, i8 7>
@half = global half 0xH3C01
@angle = global float 0.5
declare i32 @llvm.vexla.sau.dp4.v4i8.rr(<4 x i8>, <4 x i8>)
declare i32 @llvm.vexla.sau.dp4m.v4i8.rr(<4 x i8>, <4 x i8>)
declare float @llvm.sin.f32(float)
define void @main(i8* %pArg) {
  %base = load i8*, i8** getelementptr (%Payload, %Payload* @__PAYLOAD_DATA, i32 0, i32 3, i32 0, i32 0), align 4
  %words = bitcast i8* %base to i32*
  %floats = bitcast i8* %base to float*
  %a = load <4 x i8>, <4 x i8>* @first
  %b = load <4 x i8>, <4 x i8>* @second
  %signed = call i32 @llvm.vexla.sau.dp4.v4i8.rr(<4 x i8> %a, <4 x i8> %b)
  store i32 %signed, i32* %words
  %mixed = call i32 @llvm.vexla.sau.dp4m.v4i8.rr(<4 x i8> %a, <4 x i8> %b)
  %word1 = getelementptr i32, i32* %words, i32 1
  store i32 %mixed, i32* %word1
  %angle = load float, float* @angle
  %sine = call float @llvm.sin.f32(float %angle)
  %word2 = getelementptr float, float* %floats, i32 2
  store float %sine, float* %word2
  %half = load half, half* @half
  %square = fmul half %half, %half
  %rounded = fpext half %square to float
  %word3 = getelementptr float, float* %floats, i32 3
  store float %rounded, float* %word3
  ret void
}
)");
    std::span<uint32_t> words = device.memory().array<uint32_t>(4);
    device.runThreads(image, {.root = RootTable().view(describe(words))}, {1, 1, 1});
    EXPECT_EQ(words[0], 2u + 10 + 18 + 28);
    EXPECT_EQ(static_cast<int32_t>(words[1]), -254 + 10 + 18 + 28);
    EXPECT_EQ(std::bit_cast<float>(words[2]), std::sin(0.5f));
    EXPECT_EQ(std::bit_cast<float>(words[3]), 1 + 0x1p-9f) << "halves are rounded after each operation";
}

TEST(Accelerator, RefusesCallsThatNobodyAnswers) {
    Accelerator device;
    for (const char *name : {"meta.dx.op.barrier", "dx.op.sample.f32", "pexa.PexISA.other"}) {
        const std::string quoted = "@\"" + std::string(name) + "\"()";
        try {
            load(device.memory(), layout + "declare void " + quoted + "\ndefine void @main() { call void " +
                                      quoted + "\n ret void }");
            ADD_FAILURE() << name;
        } catch (const std::runtime_error &error) {
            EXPECT_NE(std::string(error.what()).find(name), std::string::npos) << error.what();
        }
    }
}

} // namespace
