// Whole shaders, from the lowering pass to what their kernels write.

#include "dxil_common/DumpDirectories.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/passes/LoweringReport.h"
#include "shader.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

using namespace accelerator;

namespace {

constexpr RootResourceType uav = D3D12_RESOURCE_UAV;

// The whole pass, as the compiler runs it.
struct Compiled {
    // The pass is given the addresses of the locals below and of entryName, so all of them have to
    // stay alive until the run is over. A compile that fails still yields a Compiled, and callers
    // look at failure before they load the module.
    Compiled(const ShaderText &shader, const std::vector<RootParameter> &parameters)
        : module(dxil::parseShader(shader.text(), "shader", context)) {
        const RootSignature signature(parameters);
        const uint32_t productFamily = 3;
        const uint64_t dumpNumber = 0;
        DXILLoweringPass *pass =
            createDXILLoweringPass(&productFamily, &signature.out.layout, &entryName, &dumpNumber, false);
        llvm::legacy::PassManager passes;
        // The pass manager owns the pass from here on and deletes it when it goes out of scope.
        // That is why the failure is read before the constructor returns.
        passes.add(pass);
        passes.run(*module);
        failure = pass->Failure();
        // verifyModule returns true for a broken module. The check also runs after a failed
        // compile, so what a failure leaves behind has to be well-formed too.
        EXPECT_FALSE(llvm::verifyModule(*module, &llvm::errs()));
    }

    std::string entryName, failure;
    // The context has to stand above the module: members are built in this order and destroyed in
    // reverse, and a module may not outlive its context.
    llvm::LLVMContext context;
    std::unique_ptr<llvm::Module> module;
};

// What a kernel with a single root view leaves in it.
std::vector<uint32_t> wordsWritten(const Compiled &kernel, Size3 groups, size_t count) {
    // The buffer lies in this device's memory, so its words are copied into the returned vector
    // before the device goes away.
    Accelerator device;
    const std::span<uint32_t> out = device.memory().guardedArray<uint32_t>(count);
    device.run(loadModule(device.memory(), *kernel.module),
               {.groups = groups, .cores = 4, .root = RootTable().view(describe(out))});
    return {out.begin(), out.end()};
}

// Thread (x, y) of 12 by 4 adds 1 to its own word, and all count in one word.
const ShaderText countingShader{.body = R"(
define void @main() {
  %slots = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %count = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %x = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %y = call i32 @dx.op.threadId.i32(i32 93, i32 1)
  %row = mul i32 %y, 12
  %index = add i32 %row, %x
  %place = mul i32 %index, 4
  %read = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %slots, i32 %place, i32 undef, i8 1, i32 4)
  %old = extractvalue %Words %read, 0
  %flat = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %sum = add i32 %old, %flat
  %new = add i32 %sum, 100
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %slots, i32 %place, i32 undef, i32 %new, i32 undef, i32 undef, i32 undef, i8 1, i32 4)
  %before = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %count, i32 0, i32 0, i32 undef, i32 undef, i32 1)
  ret void
}
)",
                                .buffers = {rawBuffer(0), rawBuffer(1)},
                                .groupSize = "i32 4, i32 2, i32 1"};
// The order matters: a RootTable built for these parameters gives the view for u0 first and the
// one for u1 second.
const std::vector<RootParameter> twoViews = {RootParameter::view(uav, 0), RootParameter::view(uav, 1)};

// The shader is run in two forms, as single threads that the device numbers itself and as a whole
// kernel that loops over its threads. Both have to leave the same words.
TEST(Program, EveryThreadRunsOnceOnAnyNumberOfCores) {
    const LoweredShader thread(countingShader, twoViews);
    const Compiled kernel(countingShader, twoViews);
    ASSERT_EQ(kernel.failure, "");
    EXPECT_EQ(kernel.entryName, "main");
    Accelerator device;
    // Both images are loaded once and then run again for each number of cores, so a run may not
    // depend on what an earlier one left in the image.
    const Image threadImage = thread.load(device), kernelImage = loadModule(device.memory(), *kernel.module);

    std::vector<uint32_t> expected;
    // Each slot starts at zero and gets 100 plus the thread's flattened number in its group of 4
    // by 2. Thread (5, 3) writes word 3 * 12 + 5 = 41, and its value is 100 + 3 % 2 * 4 + 5 % 4 =
    // 105. A second run of the same thread would add to that and show up as 210.
    for (uint32_t y = 0; y < 4; ++y)
        for (uint32_t x = 0; x < 12; ++x)
            expected.push_back(100 + y % 2 * 4 + x % 4);
    for (const uint32_t cores : {1u, 2u, 4u})
        for (const bool isKernel : {false, true}) {
            // The shader adds to what it finds, so each round needs buffers of its own.
            std::span<uint32_t> slots = device.memory().guardedArray<uint32_t>(48);
            std::span<uint32_t> count = device.memory().guardedArray<uint32_t>(1);
            // 3 by 2 groups of 4 by 2 threads make the 12 by 4 threads, 48 in all.
            const Dispatch dispatch{
                {3, 2, 1}, cores, RootTable().view(describe(slots)).view(describe(count))};
            // The kernel has its group size compiled in. The single threads don't, so runThreads
            // is told it.
            if (isKernel)
                device.run(kernelImage, dispatch);
            else
                device.runThreads(threadImage, dispatch, {4, 2, 1});
            // The message is the number of cores followed by 0 for threads or 1 for the kernel: 21
            // means the kernel on two cores.
            EXPECT_EQ(std::vector(slots.begin(), slots.end()), expected) << cores << isKernel;
            EXPECT_EQ(count[0], 48u) << cores << isKernel;
        }
}

// 1 by 2 by 4 groups of 2 by 3 by 2 threads span 2 by 6 by 8 threads. A row is therefore 2 words
// or 8 bytes, and a plane is 12 words or 48 bytes, which are the factors in the shader.
TEST(Program, ThreadsAreNumberedInThreeDimensions) {
    const Compiled kernel({.body = R"(
define void @main() {
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %x = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %y = call i32 @dx.op.threadId.i32(i32 93, i32 1)
  %z = call i32 @dx.op.threadId.i32(i32 93, i32 2)
  %planes = mul i32 %z, 48
  %rows = mul i32 %y, 8
  %words = mul i32 %x, 4
  %row = add i32 %planes, %rows
  %place = add i32 %row, %words
  %flat = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 %place, i32 undef, i32 %flat, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
)",
                           .buffers = {rawBuffer(0)},
                           .groupSize = "i32 2, i32 3, i32 2"},
                          {RootParameter::view(uav, 0)});
    ASSERT_EQ(kernel.failure, "");
    const std::vector<uint32_t> out = wordsWritten(kernel, {1, 2, 4}, 2 * 6 * 8);
    // The three terms take x, y and z back out of the word's index and reduce them to the place in
    // the group. Word 19 belongs to thread (1, 3, 1), which gives 1 + 0 * 2 + 1 * 6 = 7. The
    // middle term needs no y alone, because the 6 rows of a plane are a multiple of 3.
    for (uint32_t i = 0; i < out.size(); ++i)
        EXPECT_EQ(out[i], i % 2 + i / 2 % 3 * 2 + i / 12 % 2 * 6) << i;
}

TEST(Program, OptionsChangeTheKernel) {
    PlexJit::CompilerOptions &options = PlexJit::compilerOptions;
    // Compiles the counting shader under the options of the moment and returns how many threads
    // ran. The compile has to happen in here, while the caller's Setting is alive. Bits named in
    // hiddenBits are taken out of the counter's address, so the count arrives only if the kernel
    // puts them back itself.
    auto countThreads = [](Address hiddenBits = 0) {
        const Compiled kernel(countingShader, twoViews);
        EXPECT_EQ(kernel.failure, "");
        Accelerator device;
        std::span<uint32_t> slots = device.memory().array<uint32_t>(48),
                            count = device.memory().array<uint32_t>(1);
        Descriptor countView = describe(count);
        // The counter's real address must have these bits set, or clearing them would change
        // nothing and the test would prove nothing.
        EXPECT_EQ(countView.base & hiddenBits, hiddenBits);
        countView.base &= ~hiddenBits;
        device.run(loadModule(device.memory(), *kernel.module),
                   {{3, 2, 1}, 1, RootTable().view(describe(slots)).view(countView)});
        return count[0];
    };
    // The dispatch stays at 6 groups. Forcing 2 by 1 by 1 gives 6 * 2 = 12 threads, while a list
    // of only two numbers is ignored and leaves the shader's own 4 by 2, so 48.
    for (const auto &[size, threads] : {std::pair{std::vector{2u, 1u, 1u}, 12u}, {{2, 1}, 48}}) {
        const Setting forced(options.forceThreadGroupDims, size);
        EXPECT_EQ(countThreads(), threads);
    }
    {
        // Without its loop the kernel runs a single group of 4 * 2 = 8 threads, although the
        // dispatch asks for six groups.
        const Setting oneGroup(options.disableDispatchLoop, true);
        EXPECT_EQ(countThreads(), 8u);
    }
    {
        // The kernel has to set bit 30 in the address by itself here, as the view comes without
        // it.
        const Setting uncached(options.forceNoCache, true);
        EXPECT_EQ(countThreads(1u << 30), 48u);
    }
    // Sizes below 1024 are raised to 1024, 1500 goes up to 2048, and 8192 is kept. No shader is
    // compiled for this, as the function reads the option directly.
    for (const auto &[wanted, size] : {std::pair{0u, 1024u}, {1, 1024}, {1500, 2048}, {8192, 8192}}) {
        const Setting stack(options.shaderStackSize, wanted);
        EXPECT_EQ(GetShaderStackSize(), size);
    }
    // With this option the kernel only declares its payload, and something outside the module has
    // to define it.
    const Setting forHost(options.compileX86, true);
    EXPECT_TRUE(Compiled(countingShader, twoViews).module->getNamedGlobal("__PAYLOAD_DATA")->isDeclaration());
}

// Each group adds up its threads' numbers in shared memory.
TEST(Program, BarriersAndSharedMemory) {
    // The sum is folded in halves, with widths 4, 2 and 1. In each round the threads below the
    // width add the word that lies width places further on, and the barrier makes sure that the
    // round before is complete. For group 0 the first round leaves 4, 6, 8, 10, the second 12, 16,
    // and the third 28 in word 0, which thread 0 writes out. A value such as %width has to survive
    // the barrier for each thread separately.
    const ShaderText shader{.body = R"(
@"\01?sums$ = s@@3" = external addrspace(3) global [8 x i32], align 4
define void @main() {
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %i = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %group = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  %own = getelementptr [8 x i32], [8 x i32] addrspace(3)* @"\01?sums$ = s@@3", i32 0, i32 %i
  store i32 %id, i32 addrspace(3)* %own
  br label %step
step:
  %width = phi i32 [ 4, %0 ], [ %half, %next ]
  call void @dx.op.barrier(i32 80, i32 9)
  %takesPart = icmp ult i32 %i, %width
  br i1 %takesPart, label %add, label %next
add:
  %other = add i32 %i, %width
  %address = getelementptr [8 x i32], [8 x i32] addrspace(3)* @"\01?sums$ = s@@3", i32 0, i32 %other
  %a = load i32, i32 addrspace(3)* %own
  %b = load i32, i32 addrspace(3)* %address
  %sum = add i32 %a, %b
  store i32 %sum, i32 addrspace(3)* %own
  br label %next
next:
  %half = lshr i32 %width, 1
  %more = icmp ne i32 %half, 0
  br i1 %more, label %step, label %done
done:
  %first = icmp eq i32 %i, 0
  br i1 %first, label %write, label %end
write:
  %total = load i32, i32 addrspace(3)* %own
  %place = mul i32 %group, 4
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 %place, i32 undef, i32 %total, i32 undef, i32 undef, i32 undef, i8 1)
  br label %end
end:
  ret void
}
)",
                            .buffers = {rawBuffer(0)},
                            .groupSize = "i32 8, i32 1, i32 1"};
    PlexJit::CompilerOptions &options = PlexJit::compilerOptions;
    bool noOption = false;
    // One option at a time is turned to the opposite of its present value, whatever that is. The
    // pointer to noOption stands for a round in which no real option changes.
    for (bool *option :
         {&noOption, &options.useSplitBarriers, &options.inlineContFns, &options.addDebugInfo}) {
        const Setting changed(*option, !*option);
        const Compiled kernel(shader, {RootParameter::view(uav, 0)});
        ASSERT_EQ(kernel.failure, "");
        // The lowering drops the characters of the name that aren't letters or digits, which
        // leaves sumss3. The second argument is needed because getGlobalVariable otherwise returns
        // null for a global with internal linkage.
        const llvm::GlobalVariable *shared = kernel.module->getGlobalVariable("sumss3", true);
        ASSERT_TRUE(shared);
        // The shader only declares this memory as external, so the kernel has to turn it into a
        // global of its own.
        EXPECT_TRUE(shared->hasInternalLinkage());

        Accelerator device;
        const Image image = loadModule(device.memory(), *kernel.module);
        // With three groups on one or two cores, some core runs more than one group and meets the
        // shared words of the group before.
        for (const uint32_t cores : {1u, 2u}) {
            std::span<uint32_t> sums = device.memory().guardedArray<uint32_t>(3);
            device.run(image, {{3, 1, 1}, cores, RootTable().view(describe(sums))});
            // Group 1 adds 8 to 15, which is 92, and group 2 adds 16 to 23, which is 156.
            EXPECT_EQ(std::vector(sums.begin(), sums.end()), (std::vector<uint32_t>{28, 92, 156})) << cores;
        }
    }
}

// What stands beside the entry may go by the name of one of the kernel's own pieces.
TEST(Program, ShaderMayUseTheKernelsNames) {
    // The four globals hold one bit each, so the function returns 1 + 2 + 4 + 8 = 15 only if each
    // of them is still the shader's own. If a global were merged with the kernel's piece of that
    // name, its bit could be lost or others could appear.
    const Compiled kernel({.body = R"(
@main_CF1 = internal global i32 1
@ThreadGroupSize_X = internal global i32 2
@__PAYLOAD_DATA = internal global i32 4
@__barrier_context_store = internal global i32 8
define internal i32 @main_CF0() noinline {
  %a = load i32, i32* @main_CF1
  %b = load i32, i32* @ThreadGroupSize_X
  %c = load i32, i32* @__PAYLOAD_DATA
  %d = load i32, i32* @__barrier_context_store
  %ab = or i32 %a, %b
  %cd = or i32 %c, %d
  %all = or i32 %ab, %cd
  ret i32 %all
}
define void @main() {
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  call void @dx.op.barrier(i32 80, i32 9)
  %all = call i32 @main_CF0()
  %place = mul i32 %id, 4
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 %place, i32 undef, i32 %all, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
)",
                           .buffers = {rawBuffer(0)},
                           .groupSize = "i32 2, i32 1, i32 1"},
                          {RootParameter::view(uav, 0)});
    ASSERT_EQ(kernel.failure, "");
    EXPECT_EQ(wordsWritten(kernel, {2, 1, 1}, 4), std::vector<uint32_t>(4, 15));
}

// A function's thread group changes from call to call, although it was a constant to the shader's compiler.
TEST(Program, FunctionsReadTheirThreadGroup) {
    // Either set of attributes lets LLVM treat the call as independent of other memory, since its
    // one argument is null. The kernel could then compute the group once and reuse it. The
    // attributes stand on the function and on the call, because LLVM honours them in both places.
    for (const std::string known : {"readnone", "readonly argmemonly"}) {
        const Compiled kernel(
            {.body = "define internal i32 @group(i32* %unused) noinline nounwind willreturn " + known + R"( {
  %group = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  ret i32 %group
}
define void @main() {
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %group = call i32 @group(i32* null) )" +
                     known + R"(
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %place = mul i32 %id, 4
  call void @dx.op.bufferStore.i32(i32 69, %Handle %out, i32 %place, i32 undef, i32 %group, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
)",
             .buffers = {rawBuffer(0)},
             .groupSize = "i32 2, i32 1, i32 1"},
            {RootParameter::view(uav, 0)});
        ASSERT_EQ(kernel.failure, "");
        // Three groups of two threads each write their own group's number. A result carried over
        // from the first group would leave zeros further on.
        EXPECT_EQ(wordsWritten(kernel, {3, 1, 1}, 6), (std::vector<uint32_t>{0, 0, 1, 1, 2, 2})) << known;
    }
}

// A piece of code that must not compile, and why.
struct Wrong {
    // Instructions for the body of main, placed behind the values %id, %raw, %structured and
    // %typed that they may use.
    const char *code;
    // A part of the expected failure. It is searched for, not compared as a whole.
    const char *reason;
};

// The list goes from unknown operations and wrong operands to handles, then to loads, counters and
// atomics. An entry that ends main's block has to open another one, because a return still follows
// it: that is what the label at the end of the unreachable loop is for.
const std::vector<Wrong> wrongOperations = {
    {"%a = call float @dx.op.other(i32 83, float 1.0) %b = fadd float %a, %a", "isn't supported"},
    {"%a = call float @dx.op.other(i32 300, float 1.0) %b = fadd float %a, %a", "isn't supported"},
    {"call void @dx.op.textureStore(i32 67, %Handle %raw, i32 0)", "isn't supported"},
    {"%a = call float @dx.op.other(i32 %id, float 1.0) %b = fadd float %a, %a", "isn't supported"},
    {"%a = call i32 @dx.op.threadId.i32(i32 93, i32 3)", "operand 1 of operation 93 is above 2"},
    {"%a = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 %id)",
     "operand 1 of operation 95 isn't a constant"},
    {"%a = call float @dx.op.other(i32 30, float 1.0)",
     "operand 1 of operation 30 is float instead of an integer"},
    {"%a = call i32 @dx.op.threadId.i32(i32 6, i32 1)",
     "operand 1 of operation 6 is i32 instead of a floating-point number"},
    {"%a = call float @dx.op.other(i32 8, float 1.0)", "the result of operation 8 is float instead of i1"},
    {"%a = call float @dx.op.bits(i32 31, i32 7)", "the result has a wrong type"},
    {"%a = call float @dx.op.bits(i32 95, i32 0)", "the result of operation 95 is float instead of i32"},
    {"ret void\ndead:\n%a = call i32 @dx.op.threadId.i32(i32 127, i32 %a)\nbr label %dead\nunused:",
     "operands of a wrong type"},
    {"call void @synchronise()", "is used outside the shader's entry function"},
    {"%a = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %typed, i32 0, i32 undef)",
     "only raw and structured buffers"},
    {"%a = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 7, i32 0, i1 false)",
     "no buffer to write at place 7, only u0 at 0, u1 at 1, u2 at 2, u9 at 3"},
    {"%a = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)",
     "the shader has no buffer to read"},
    {"%a = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 0, i1 false)",
     "the handle asks for register 0, and the buffer has register 1"},
    {"%a = call %Handle @dx.op.createHandle(i32 57, i8 3, i32 0, i32 0, i1 false)",
     "unsupported resource class!"},
    {"%a = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 3, i32 9, i1 false)",
     "Root table for this resource not found: u9 in space 0"},
    {"%a = select i1 true, %Handle %raw, %Handle %raw "
     "%b = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %a, i32 0, i32 undef)",
     "Resource not found!"},
    {"%a = select i1 true, %Handle %raw, %Handle %raw", "a buffer's handle is used by something other"},
    {"%a = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %raw, i32 0, i32 undef, i8 5, i32 4)",
     "the mask of components"},
    {"%a = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %raw, i32 0, i32 undef, i8 1, i32 3)",
     "the alignment isn't a power of two"},
    {"%a = call i32 @dx.op.bufferUpdateCounter(i32 70, %Handle %structured, i8 1)", "no counter"},
    {"%a = call i32 @dx.op.bufferUpdateCounter(i32 70, %Handle %raw, i8 1)",
     "Unexpected/unsupported resource shape"},
    {"%a = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %raw, i32 1, i32 0, i32 undef, i32 undef, i32 1)",
     "Unsupported operation: operand 2 can only be 0"},
    {"%a = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %raw, i32 0, i32 0, i32 0, i32 undef, i32 1)",
     "Expecting only c0 to be defined"},
};

// Starts from a raw buffer's description and changes only the number of its shape. If the text to
// replace weren't found, replace would throw, so a raw buffer can't pass for a typed one.
std::string typedBuffer(uint32_t shaderRegister) {
    std::string tuple = rawBuffer(shaderRegister);
    return tuple.replace(tuple.find("i32 11"), 6, "i32 10");
}

// Four buffers are described but only three have a root parameter, so that a handle to u9 is found
// among the shader's buffers and then fails for its root table. The declarations are for calls
// whose types or number of operands no real operation has.
Compiled compileOperation(const std::string &code) {
    return Compiled({.body = R"(
declare float @dx.op.other(i32, float)
declare void @dx.op.any(i32, ...)
declare float @dx.op.bits(i32, i32)
declare float @dx.op.unused(i32, float) readnone
declare void @dx.op.textureStore(i32, %Handle, i32)
define internal void @synchronise() {
  call void @dx.op.barrier(i32 80, i32 9)
  ret void
}
define void @main() {
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %raw = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %structured = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %typed = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
)" + code + "\n ret void\n}\n",
                     .buffers = {rawBuffer(0), structuredBuffer(1, 16), typedBuffer(2), rawBuffer(9)}},
                    {RootParameter::view(uav, 0), RootParameter::view(uav, 1), RootParameter::view(uav, 2)});
}

TEST(Program, WhatCannotBeLoweredFailsTheCompile) {
    for (const Wrong &wrong : wrongOperations) {
        const Compiled kernel = compileOperation(wrong.code);
        EXPECT_NE(kernel.failure.find(wrong.reason), std::string::npos) << wrong.code << "\n"
                                                                        << kernel.failure;
        // A failed compile leaves no function with a body, so no half-lowered kernel can be taken
        // for a finished one.
        EXPECT_TRUE(llvm::all_of(*kernel.module, [](auto &function) { return function.isDeclaration(); }));
    }
    // The same operation 83 fails in the list above, where its result is used. Here the call is
    // readnone and its result is unused, so it can be deleted and nothing of it needs lowering.
    EXPECT_EQ(compileOperation("%a = call float @dx.op.unused(i32 83, float 1.0)").failure, "")
        << "nothing is lost without it";
}

// Beside the arithmetic.
TEST(Program, OperationsTakeTheirNumberOfOperands) {
    // Each string is a complete operand list, starting with the operation's number. The test then
    // makes it one operand too long and one too short.
    for (const std::string right :
         {"i32 0, i32 4", "i32 1, i32 4, i32 %id", "i32 2, half* null, i32 0, i8 0",
          "i32 3, half* null, i32 0, i8 0, half 0.0", "i32 57, i8 1, i32 0, i32 0, i1 false",
          "i32 58, %Handle %raw, i32 0, i32 4", "i32 59, %Handle %raw, i32 0",
          "i32 68, %Handle %raw, i32 0, i32 0",
          "i32 69, %Handle %raw, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i8 15",
          "i32 70, %Handle %structured, i8 1", "i32 72, %Handle %raw, i32 0",
          "i32 78, %Handle %raw, i32 0, i32 0, i32 undef, i32 undef, i32 1", "i32 80, i32 9", "i32 93, i32 0",
          "i32 94, i32 0", "i32 95, i32 0", "i32 96", "i32 139, %Handle %raw, i32 0, i32 0, i8 15, i32 4",
          "i32 140, %Handle %raw, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i8 15, i32 4"}) {
        // Counting commas works because no operand has a comma inside it: "i32 80, i32 9" has one,
        // so two operands.
        const std::string count = std::to_string(llvm::StringRef(right).count(',') + 1);
        auto expectFailure = [&](const std::string &operands) {
            // The callee takes variable arguments, so a call with a wrong number of operands is
            // still valid IR and gets as far as the lowering.
            const std::string call = "call void (i32, ...) @dx.op.any(" + operands + ")";
            // The comma behind the count belongs to the message and keeps a 1 from matching a 10.
            EXPECT_NE(compileOperation(call).failure.find("operands instead of " + count + ","),
                      std::string::npos)
                << call;
        };
        expectFailure(right + ", i32 0");
        // A lone operand is the operation's number itself. Without it there would be no operation
        // left to check.
        if (count != "1")
            expectFailure(right.substr(0, right.rfind(',')));
    }
}

TEST(Program, WhatLlvmGaveUpOnIsLeftAlone) {
    llvm::LLVMContext context;
    const auto module = dxil::parseShader("define void @main() {\n ret void\n}\n", "shader", context);
    std::string failure;
    // An LlvmError has its text passed on as the failure, but the bodies stay in the module,
    // unlike after the failures of the lowering itself.
    RunGuarded(*module, failure, [] { throw LlvmError("stuck"); });
    EXPECT_EQ(failure, "stuck");
    EXPECT_FALSE(module->getFunction("main")->empty());
}

TEST(Program, WrongDescriptionsFailTheCompile) {
    const std::string plain = "define void @main() {\n ret void\n}\n";
    const std::string good = ShaderText{.body = plain}.text();
    // Runs the pass directly, without a pass manager, so it can live on the stack. The root layout
    // may be null here because these shaders use no buffer.
    auto failureOf = [](const std::string &text) {
        llvm::LLVMContext context;
        const auto module = dxil::parseShader(text, "shader", context);
        const uint32_t productFamily = 3;
        const uint64_t dumpNumber = 0;
        std::string entryName;
        DXILLoweringPass pass(&productFamily, nullptr, &entryName, &dumpNumber, false);
        pass.runOnModule(*module);
        return pass.Failure();
    };
    // Changes the first match only. A text that no longer occurs makes replace throw, so a stale
    // entry can't go unnoticed.
    auto with = [&](const std::string &from, const std::string &to) {
        std::string changed = good;
        return changed.replace(changed.find(from), from.size(), to);
    };
    // The unchanged shader has to compile, or the failures below could have some cause other than
    // the one change made in each.
    EXPECT_EQ(failureOf(good), "");
    // The size of 65536 by 65536 by 1 is there because its product is 2 to the power of 32, which
    // wraps to 0 in 32 bits. The last entry is well-formed by itself, but a second function calls
    // the entry point.
    const std::pair<std::string, const char *> wrong[] = {
        {with("!dx.entryPoints = !{!2}", ""), "EntryPoint.size() == 1"},
        {with("!dx.entryPoints = !{!2}", "!dx.entryPoints = !{!2, !2}"), "EntryPoint.size() == 1"},
        {with("!{void ()* @main", "!{null"), "the entry point has no function"},
        {with("!{void ()* @main", "!{i32 1"), "isn't a function"},
        {with("i32 4, !{", "i32 8, !{"), "how large its thread groups are"},
        {with("i32 1, i32 1, i32 1}", "i32 1, i32 1}"), "operand 2 should be a number in !{i32 1, i32 1}"},
        {with("i32 1, i32 1, i32 1}", "i32 0, i32 1, i32 1}"), "the thread group's size"},
        {with("i32 1, i32 1, i32 1}", "i32 65536, i32 65536, i32 1}"), "the thread group's size"},
        {with("define void", "define internal void"), "isn't visible outside its module"},
        {with("@main() {", "@main() personality i8* null {"), "handles exceptions"},
        {with("!{i32 1, i32 2}", "!{i32 1, !\"2\"}"), "operand 1 should be a number in !{i32 1, !\"2\"}"},
        {with(plain, plain + "define void @user() {\n call void @main()\n ret void\n}\n"),
         "Unexpected use of entrypoint function"},
    };
    for (const auto &[text, reason] : wrong)
        EXPECT_NE(failureOf(text).find(reason), std::string::npos) << failureOf(text);
}

// Only the entry called main takes a parameter, and of these cases only the one with product
// family 2 is exported.
TEST(Program, EntryKeepsItsNameAndOnlyMainGetsTheKernelsSignature) {
    struct {
        std::string name;
        uint32_t productFamily;
        unsigned parameters;
        bool isExported;
        unsigned isEmpty;
    } cases[] = {{"main", 2, 1, true, 1}, {"main", 3, 1, false, 0}, {"Blur_CFilter", 3, 0, false, 1}};
    for (const auto &test : cases) {
        // The fence has an effect, so the body counts as more than a bare return and can't be
        // optimised away.
        const std::string code = test.isEmpty ? "" : " fence seq_cst\n";
        const LoweredShader shader(
            {.body = "define void @" + test.name + "() {\n" + code + " ret void\n}\n", .entry = test.name},
            {}, test.productFamily);
        const llvm::Function *entry = shader.module->getFunction(test.name);
        ASSERT_TRUE(entry);
        EXPECT_EQ(shader.entryName, test.name);
        EXPECT_EQ(entry->getSection(), ".entrypoint");
        EXPECT_EQ(entry->arg_size(), test.parameters);
        EXPECT_EQ(entry->hasDLLExportStorageClass(), test.isExported);
        // The flag is kept as metadata on the function, with the number as a constant in its first
        // operand.
        EXPECT_EQ(llvm::mdconst::extract<llvm::ConstantInt>(entry->getMetadata("isEmpty")->getOperand(0))
                      ->getZExtValue(),
                  test.isEmpty);
    }

    // A name that looks like a piece of a kernel is still an entry's.
    ShaderText named = countingShader;
    named.entry = "Blur_CFilter";
    named.body.replace(named.body.find("@main"), 5, "@Blur_CFilter");
    const Compiled kernel(named, twoViews);
    ASSERT_EQ(kernel.failure, "");
    Accelerator device;
    std::span<uint32_t> slots = device.memory().array<uint32_t>(48),
                        count = device.memory().array<uint32_t>(1);
    // The entry isn't called main, so the loader has to be told the name that the pass reported.
    device.run(loadModule(device.memory(), *kernel.module, kernel.entryName),
               {{3, 2, 1}, 1, RootTable().view(describe(slots)).view(describe(count))});
    EXPECT_EQ(count[0], 48u);
}

TEST(Program, ControlFlowAloneWhenAskedFor) {
    const Setting alone(PlexJit::compilerOptions.testDivLoopTransform, true);
    const Compiled kernel(countingShader, twoViews);
    EXPECT_EQ(kernel.failure, "");
    // The operations are still called under their own name, so the pass stopped before it lowered
    // them.
    EXPECT_FALSE(kernel.module->getFunction("dx.op.threadId.i32")->use_empty());
}

TEST(Program, DumpsTheModuleBehindEachPass) {
    const Setting dumping(PlexJit::compilerOptions.shaderDumpEnable, true);
    ShaderText named = countingShader;
    // The name needs quotes in IR because of its slash. In the names of the dumps the quotes are
    // gone and the slash is an underscore, which keeps the files inside their folder.
    named.entry = "\"../odd\"";
    named.body.replace(named.body.find("@main"), 5, "@\"../odd\"");
    const Compiled kernel(named, twoViews);
    const std::filesystem::path folder = GetProcessDumpDir(true);
    EXPECT_EQ(kernel.failure, "");
    std::set<std::string> dumps;
    for (const std::filesystem::directory_entry &dump : std::filesystem::directory_iterator(folder)) {
        dumps.insert(dump.path().filename());
        EXPECT_GT(dump.file_size(), 100u) << dump;
    }
    // The names are already collected, so the folder can go before they are compared, and a later
    // run doesn't find old dumps in it.
    std::filesystem::remove_all(folder);

    // What each pass manager runs, and on what.
    const std::pair<std::string, std::vector<std::string>> managers[] = {
        {"Module", {"StaticVariables"}},
        {"Module", {"UnexternGlobals", "SROA", "Barriers"}},
        {".._odd",
         {"SROA", "Aggressive Dead Code Elimination", "SingleReturn", "Warps", "AllocasToGlobalContext",
          "SpillBuffer", "Combine redundant instructions", "Induction Variable Simplification",
          "Simplify the CFG", "HoistGroupID", "WarpLowering"}},
        {"Module",
         {"Inliner for always_inline functions", "Combine redundant instructions", "Early CSE",
          "Simplify the CFG", "Dead Global Elimination"}},
        {".._odd", {"GroupDispatcherLoop", "HoistAllocas", "KernelWrapper", "HoistDescriptors"}},
    };
    // The number restarts with each manager, so the last pass of the third one is expected as
    // "_.._odd_10_0_WarpLowering.ll". The set compares each pass's place within its manager, but
    // not the order of the managers.
    std::set<std::string> expected;
    for (const auto &[subject, passes] : managers)
        for (size_t i = 0; i < passes.size(); ++i)
            expected.insert("_" + subject + "_" + std::to_string(i) + "_0_" + passes[i] + ".ll");
    EXPECT_EQ(dumps, expected);
}

} // namespace
