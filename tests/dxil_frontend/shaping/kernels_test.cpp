// Kernels with exact results, under both barrier passes.

#include "kernel.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Knobs.h"
#include "standins/accelerator/accelerator.h"
#include "tests/dxil_frontend/setting.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>

#include <gtest/gtest.h>

#include <functional>

namespace {

// Every text begins with these: the thread, its group, and its own place among the results.
const std::string opening = R"(
define void @main() {
entry:
  %t = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %g = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  %firstThread = mul i32 %g, 8
  %n = add i32 %firstThread, %t
  %result = getelementptr i32, i32* inttoptr (i32 RESULTS to i32*), i32 %n
)";

// The kernels below are put together at start-up from this string and the opening, so both have to
// be defined above them.
const std::string barrier = "  call void @dx.op.barrier(i32 80, i32 9)\n";

// Every product is made in front of a barrier and used behind it, so a value has to come through
// each of the 40. Thread t ends with (t + 1) times 3 to the 40th, cut to 32 bits.
std::string manyBarriers() {
    std::string text = opening + "  %v0 = add i32 %t, 1\n";
    for (int step = 0; step < 40; ++step)
        text +=
            "  %v" + std::to_string(step + 1) + " = mul i32 %v" + std::to_string(step) + ", 3\n" + barrier;
    return text + "  store i32 %v40, i32* %result\n  ret void\n}\n";
}

// x = n; if (g & 1) { wait; x += 1; } if (g & 2) { wait; x += 2; } ...
std::string conditionalBarriers(int count) {
    // A # stands for the step's number and a $ for the one before. The number is also the mask:
    // step 3 waits if either of the two lowest bits of g is set. The condition depends on the
    // group alone, so a barrier is reached by all of its threads or by none.
    const std::string step = R"(
  %bits# = and i32 %g, #
  %skips# = icmp eq i32 %bits#, 0
  br i1 %skips#, label %joined#, label %wait#
wait#:
)" + barrier + R"(
  %more# = add i32 %x$, #
  br label %joined#
joined#:
  %x# = phi i32 [ %x$, %joined$ ], [ %more#, %wait# ]
)";
    // Step 0 is there so that the first step finds an %x0 and a block joined0 to refer to.
    std::string text = opening + "  %x0 = add i32 %n, 0\n  br label %joined0\njoined0:\n";
    for (int number = 1; number <= count; ++number)
        for (char letter : step)
            text += letter == '#'   ? std::to_string(number)
                    : letter == '$' ? std::to_string(number - 1)
                                    : std::string(1, letter);
    return text + "  store i32 %x" + std::to_string(count) + ", i32* %result\n  ret void\n}\n";
}

// Each value is used twice by the next, so a walk over the operands of %v64 that doesn't remember
// what it has seen would follow 2 to the 64th paths. Of all the products, only the last is needed
// behind the barrier.
std::string squarings() {
    std::string text = opening + "  %v0 = add i32 %t, 3\n";
    for (int step = 0; step < 64; ++step) {
        const std::string value = "%v" + std::to_string(step);
        text += "  %v" + std::to_string(step + 1) + " = mul i32 " + value + ", " + value + "\n";
    }
    return text + barrier + "  store i32 %v64, i32* %result\n  ret void\n}\n";
}

// The text needs the placeholder RESULTS, which compileText replaces, and each thread stores one
// word at %result. The expected word follows from the thread's place in its group, 0 to 7, and the
// group's number; its unsigned arithmetic wraps as i32 does in the kernel.
struct Kernel {
    const char *name;
    std::string text;
    std::function<uint32_t(uint32_t thread, uint32_t group)> expected;
};

std::ostream &operator<<(std::ostream &out, const Kernel &kernel) {
    return out << kernel.name;
}

// Code after the opening is still in its block, which is why PHIs name %entry. In Reduction, slot
// t starts as 8g + t. With a half of 4, threads 0 to 3 add slots 4 to 7 to their own; with 2,
// threads 0 and 1 add slots 2 and 3; with 1, thread 0 adds slot 1. Slot 0 then holds the sum of
// all eight, 64g + 28. The barrier at the top of a round keeps a thread from reading a slot before
// the previous round's sum is in it.
const Kernel kernels[] = {
    {"Reduction", "@shared = external addrspace(3) global [8 x i32]\n" + opening + R"(
  %slot = getelementptr [8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 %t
  store i32 %n, i32 addrspace(3)* %slot
  br label %loop
loop:
  %half = phi i32 [ 4, %entry ], [ %next, %joined ]
)" + barrier + R"(
  %adds = icmp ult i32 %t, %half
  br i1 %adds, label %add, label %joined
add:
  %from = add i32 %t, %half
  %other = getelementptr [8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 %from
  %a = load i32, i32 addrspace(3)* %slot
  %b = load i32, i32 addrspace(3)* %other
  %sum = add i32 %a, %b
  store i32 %sum, i32 addrspace(3)* %slot
  br label %joined
joined:
  %next = lshr i32 %half, 1
  %more = icmp ne i32 %next, 0
  br i1 %more, label %loop, label %done
done:
)" + barrier + R"(
  %all = load i32, i32 addrspace(3)* getelementptr ([8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 0)
  store i32 %all, i32* %result
  ret void
}
)",
     [](uint32_t, uint32_t group) { return 64 * group + 28; }},

    {"BarrierUnderUniformIfInLoop", opening + R"(
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %i2, %joined ]
  %x = phi i32 [ %t, %entry ], [ %x2, %joined ]
  %both = add i32 %i, %g
  %odd = trunc i32 %both to i1
  %x3 = mul i32 %x, 3
  br i1 %odd, label %wait, label %joined
wait:
)" + barrier + R"(
  %more = add i32 %x3, 100
  br label %joined
joined:
  %y = phi i32 [ %more, %wait ], [ %x3, %loop ]
  %x2 = add i32 %y, %i
  %i2 = add i32 %i, 1
  %again = icmp ult i32 %i2, 5
  br i1 %again, label %loop, label %done
done:
  store i32 %x2, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) {
         // The parity of i + group is the same for all threads of a group, so they wait together
         // or not at all. Thread 2 of group 0 goes from 2 to 6, 119, 359, 1180 and 3544: it waits,
         // and adds 100, in rounds 1 and 3.
         uint32_t x = thread;
         for (uint32_t i = 0; i < 5; ++i)
             x = 3 * x + ((i + group) % 2 ? 100 : 0) + i;
         return x;
     }},

    // Both entries have the same value, and only one comes through a barrier.
    {"PhiThroughBarrier", opening + R"(
  %v = mul i32 %t, 5
  %odd = trunc i32 %g to i1
  br i1 %odd, label %plain, label %wait
plain:
  br label %joined
wait:
)" + barrier + R"(
  br label %joined
joined:
  %x = phi i32 [ %v, %plain ], [ %v, %wait ]
  %y = phi i32 [ 7, %plain ], [ %n, %wait ]
  %sum = add i32 %x, %y
  store i32 %sum, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) { return 5 * thread + (group % 2 ? 7 : 8 * group + thread); }},

    // 20 bytes each, read with instructions that fault where they aren't aligned.
    {"AlignedLocalArray", opening + R"(
  %a = alloca [5 x i32], align 16
  %b = alloca i32, i32 5, align 16
  %a4 = bitcast [5 x i32]* %a to <4 x i32>*
  %b4 = bitcast i32* %b to <4 x i32>*
  %v = insertelement <4 x i32> <i32 1, i32 2, i32 3, i32 4>, i32 %t, i32 2
  store volatile <4 x i32> %v, <4 x i32>* %a4, align 16
  store volatile <4 x i32> %v, <4 x i32>* %b4, align 16
  %last = getelementptr i32, i32* %b, i32 4
  store volatile i32 %n, i32* %last
)" + barrier + R"(
  %w = load volatile <4 x i32>, <4 x i32>* %a4, align 16
  %x = load volatile <4 x i32>, <4 x i32>* %b4, align 16
  %y = load volatile i32, i32* %last
  %w2 = extractelement <4 x i32> %w, i32 2
  %x2 = extractelement <4 x i32> %x, i32 2
  %wx = mul i32 %w2, %x2
  %sum = add i32 %wx, %y
  store i32 %sum, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) { return thread * thread + 8 * group + thread; }},

    {"WideValues", opening + R"(
  %wide = zext i32 %n to i64
  %high = shl i64 %wide, 33
  %byte = trunc i32 %n to i8
  %real = uitofp i32 %n to double
)" + barrier + R"(
  %low = lshr i64 %high, 31
  %a = trunc i64 %low to i32
  %b = zext i8 %byte to i32
  %c = fptoui double %real to i32
  %ab = add i32 %a, %b
  %abc = add i32 %ab, %c
  store i32 %abc, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) { return 6 * (8 * group + thread); }},

    // The code behind both barriers is the same; more follows.
    {"SameCodeBehindTwoBarriers", opening + R"(
  %odd = trunc i32 %g to i1
  br i1 %odd, label %one, label %other
one:
)" + barrier + R"(
  br label %joined
other:
)" + barrier + R"(
  br label %joined
joined:
)" + barrier + R"(
  store i32 %n, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) { return 8 * group + thread; }},

    // The word is read before the barrier and written behind it.
    {"ReadOnlyOnce", opening + R"(
  store i32 %t, i32* %result
  %before = load i32, i32* %result
)" + barrier + R"(
  store i32 1000, i32* %result
)" + barrier + R"(
  %now = load i32, i32* %result
  %sum = add i32 %before, %now
  store i32 %sum, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t) { return 1000 + thread; }},

    // The compiler has globals of these names too.
    {"GlobalsWithTakenNames",
     "@__PAYLOAD_DATA = global i32 2\n"
     "@__barrier_context_store = global i32 3\n"
     "@ThreadGroupSize_Y = global i32 4\n" +
         opening + R"(
  %a = load i32, i32* @__PAYLOAD_DATA
  %b = load i32, i32* @__barrier_context_store
  %c = load i32, i32* @ThreadGroupSize_Y
  %ab = mul i32 %a, %b
  %abc = mul i32 %ab, %c
)" + barrier +
         R"(
  %old = load i32, i32* %result
  %sum = add i32 %old, %abc
  store i32 %sum, i32* %result
  ret void
}
)",
     [](uint32_t, uint32_t) { return 24; }},

    {"ManyBarriers", manyBarriers(),
     [](uint32_t thread, uint32_t) {
         uint32_t value = thread + 1;
         for (int step = 0; step < 40; ++step)
             value *= 3;
         return value;
     }},

    {"ConditionalBarriers", conditionalBarriers(20),
     [](uint32_t thread, uint32_t group) {
         // Group 0 never waits. Group 2 waits in the ten steps whose number has the bit of value 2
         // set, from 2, 3, 6 and 7 up to 19, which adds 105: its thread 0 ends with 16 + 105 =
         // 121.
         uint32_t x = 8 * group + thread;
         for (uint32_t step = 1; step <= 20; ++step)
             x += group & step ? step : 0;
         return x;
     }},

    {"Squarings", squarings(),
     [](uint32_t thread, uint32_t) {
         // Only 1 and 0 come out. An even thread starts from an odd number, whose repeated squares
         // end at 1 in 32 bits; an odd thread starts from an even one, and 4 goes to 16, 256,
         // 65536 and then 0.
         uint32_t value = thread + 3;
         for (int step = 0; step < 64; ++step)
             value *= value;
         return value;
     }},

    // Each thread starts from the initialisers. Addresses of the variables are constants, in a PHI too.
    {"StaticVariables", R"(
@pair = internal global [2 x i32] [i32 1, i32 2]
@mixed = internal global { i8, [3 x i16] } { i8 7, [3 x i16] [i16 10, i16 20, i16 30] }
@table = internal global [4 x i32] [i32 3, i32 1, i32 4, i32 1]
)" + opening + R"(
  %old = load i16, i16* getelementptr ({ i8, [3 x i16] }, { i8, [3 x i16] }* @mixed, i32 0, i32 1, i32 2)
  %new = add i16 %old, 100
  store i16 %new, i16* getelementptr ({ i8, [3 x i16] }, { i8, [3 x i16] }* @mixed, i32 0, i32 1, i32 2)
  %odd = trunc i32 %t to i1
  br i1 %odd, label %second, label %joined
second:
  br label %joined
joined:
  %slot = phi i32* [ getelementptr ([2 x i32], [2 x i32]* @pair, i32 0, i32 0), %entry ],
                   [ getelementptr ([2 x i32], [2 x i32]* @pair, i32 0, i32 1), %second ]
  %before = load i32, i32* %slot
  %after = add i32 %before, %n
  store i32 %after, i32* %slot
)" + barrier + R"(
  %a = load i32, i32* getelementptr ([2 x i32], [2 x i32]* @pair, i32 0, i32 0)
  %b = load i32, i32* getelementptr ([2 x i32], [2 x i32]* @pair, i32 0, i32 1)
  %c = load i16, i16* getelementptr ({ i8, [3 x i16] }, { i8, [3 x i16] }* @mixed, i32 0, i32 1, i32 2)
  %c32 = zext i16 %c to i32
  %digit = and i32 %t, 3
  %place = getelementptr [4 x i32], [4 x i32]* @table, i32 0, i32 %digit
  %d = load i32, i32* %place
  %b2 = mul i32 %b, 1000
  %ab = add i32 %a, %b2
  %cd = mul i32 %c32, %d
  %sum = add i32 %ab, %cd
  store i32 %sum, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) {
         // In thread 1 of group 0, n is 1 and the second of the pair goes from 2 to 3, so a +
         // 1000b is 3001. 30 + 100 = 130, times the table's 1, brings that to 3131. If the threads
         // shared the variables, the additions of one would show in another's result.
         const uint32_t n = 8 * group + thread;
         const uint32_t digits[] = {3, 1, 4, 1};
         return (thread % 2 ? 1 + 1000 * (2 + n) : 1 + n + 2000) + 130 * digits[thread % 4];
     }},

    {"NoBarrier", opening + R"(
  %a = alloca [5 x i32], align 32
  %a4 = bitcast [5 x i32]* %a to <4 x i32>*
  %v = insertelement <4 x i32> zeroinitializer, i32 %n, i32 1
  store volatile <4 x i32> %v, <4 x i32>* %a4, align 32
  %w = load volatile <4 x i32>, <4 x i32>* %a4, align 32
  %x = extractelement <4 x i32> %w, i32 1
  store i32 %x, i32* %result
  ret void
}
)",
     [](uint32_t thread, uint32_t group) { return 8 * group + thread; }},
};

// Only the first RESULTS is replaced. In a text without one, find returns npos and replace throws
// std::out_of_range, which isn't the std::runtime_error of a failed compile. The address has to
// fit into the 32 bits of the text's inttoptr; the default, 64, serves kernels that are only
// looked at and never run.
std::unique_ptr<llvm::Module> compileText(llvm::LLVMContext &context, std::string text, bool splitBarriers,
                                          uint32_t resultAddress = 64, Size3 groupSize = {8, 1, 1}) {
    text.replace(text.find("RESULTS"), 7, std::to_string(resultAddress));
    std::unique_ptr<llvm::Module> kernel = parseShader(context, text, groupSize);
    compileKernel(*kernel, splitBarriers);
    return kernel;
}

class ExactKernels : public testing::TestWithParam<Kernel> {};

// Each kernel is compiled six times, for both barrier passes under three settings, and each result
// runs on one core and on three: twelve runs that all have to give the same 40 words.
TEST_P(ExactKernels, Run) {
    constexpr uint32_t groups = 5;
    accelerator::Accelerator device;
    const std::span<uint32_t> results = device.memory().array<uint32_t>(8 * groups);
    std::vector<uint32_t> expected;
    // Results lie group after group: word 19 belongs to thread 3 of group 2.
    for (uint32_t thread = 0; thread < 8 * groups; ++thread)
        expected.push_back(GetParam().expected(thread % 8, thread / 8));

    // A spill cost of 10 and the highest there is, both with fusing and hoisting, then 10 without
    // either.
    for (bool splitBarriers : {false, true})
        for (const auto &[maxSpillCost, isPlain] : {std::pair(10u, false), {~0u, false}, {10u, true}}) {
            // The settings have to be alive while compileText runs, and end with the loop's body,
            // so that no combination leaks into the next or into another test.
            const Setting knob(PlexJit::GlobalKnobs.KNOB_MAX_SPILL_OPT_COST, maxSpillCost);
            const Setting fusing(PlexJit::compilerOptions.disableFuseContinuations, isPlain);
            const Setting hoisting(PlexJit::compilerOptions.disableHoistAllocas, isPlain);
            llvm::LLVMContext context;
            const std::unique_ptr<llvm::Module> kernel =
                compileText(context, GetParam().text, splitBarriers, accelerator::addressOf(results.data()));
            const accelerator::Image image = loadModule(device.memory(), *kernel);
            for (uint32_t cores : {1u, 3u}) {
                // Words of the run before would hide a store that is missing, and
                // GlobalsWithTakenNames adds to what it finds: 0 + 24.
                std::ranges::fill(results, 0);
                device.run(image, {{groups, 1, 1}, cores});
                EXPECT_EQ(std::vector(results.begin(), results.end()), expected)
                    << (splitBarriers ? "split barriers, " : "") << (isPlain ? "plain, " : "") << cores
                    << " cores, cost " << maxSpillCost;
            }
        }
}

// The kernels' names become part of the tests' names, so they have to be unique and made of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(, ExactKernels, testing::ValuesIn(kernels),
                         [](const auto &info) { return std::string(info.param.name); });

// Behind the barrier each thread has its own value and that of the thread opposite.
TEST(Kernels, WaitForAllThreadsInThreeDimensions) {
    // Three different sizes, so that mixed-up dimensions give a wrong place. A thread's place is x
    // + 2y + 6z, 0 to 23.
    constexpr Size3 groupSize = {2, 3, 4};
    accelerator::Accelerator device;
    const std::span<uint32_t> results = device.memory().array<uint32_t>(3 * 24);
    const std::string text = R"(
@shared = external addrspace(3) global [24 x i32]
define void @main() {
  %x = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %y = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 1)
  %z = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 2)
  %g = call i32 @dx.op.groupId.i32(i32 94, i32 2)
  %rows = mul i32 %y, 2
  %planes = mul i32 %z, 6
  %row = add i32 %planes, %rows
  %flat = add i32 %row, %x
  %groups = mul i32 %g, 24
  %n = add i32 %groups, %flat
  %own = getelementptr [24 x i32], [24 x i32] addrspace(3)* @shared, i32 0, i32 %flat
  store i32 %n, i32 addrspace(3)* %own
)" + barrier + R"(
  %opposite = sub i32 23, %flat
  %other = getelementptr [24 x i32], [24 x i32] addrspace(3)* @shared, i32 0, i32 %opposite
  %theirs = load i32, i32 addrspace(3)* %other
  %high = mul i32 %theirs, 1000
  %both = add i32 %high, %n
  %result = getelementptr i32, i32* inttoptr (i32 RESULTS to i32*), i32 %n
  store i32 %both, i32* %result
  ret void
}
)";
    for (bool splitBarriers : {false, true}) {
        llvm::LLVMContext context;
        const std::unique_ptr<llvm::Module> kernel =
            compileText(context, text, splitBarriers, accelerator::addressOf(results.data()), groupSize);
        std::ranges::fill(results, 0);
        device.run(loadModule(device.memory(), *kernel), {{1, 1, 3}, 2});
        // Word 25 is place 1 of group 1. The thread opposite is at 22 and stored 24 + 22 = 46, so
        // the word is 46025.
        for (uint32_t n = 0; n < results.size(); ++n)
            EXPECT_EQ(results[n], 1000 * (n / 24 * 24 + 23 - n % 24) + n) << splitBarriers;
    }
}

// Four neighbours along x or y in one warp, as the vectoriser makes them. A row of six takes two warps, and
// two lanes of the second stand for no thread.
TEST(Kernels, RunSeveralLanesAtOnce) {
    accelerator::Accelerator device;
    const std::span<uint32_t> results = device.memory().array<uint32_t>(2 * 6 * 2);
    for (uint32_t dimension : {0u, 1u})
        for (bool splitBarriers : {false, true}) {
            const std::string along = std::to_string(dimension), across = std::to_string(1 - dimension);
            // The first warp of a row has lanes 0 to 3, the second 4 to 7. The mask leaves out 6
            // and 7, whose words are the first two of the next row, or lie behind the array in the
            // last. The squares come through the barrier as a whole vector and are added to what
            // is in memory, so a thread that ran twice would show.
            const std::string text = R"(
declare <4 x i32> @llvm.masked.load.v4i32.p0v4i32(<4 x i32>*, i32, <4 x i1>, <4 x i32>)
declare void @llvm.masked.store.v4i32.p0v4i32(<4 x i32>, <4 x i32>*, i32, <4 x i1>)
define void @main() !simd_width !{i32 4} !simd_dim !{i32 )" +
                                     along + R"(} {
  %first = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 )" +
                                     along + R"()
  %row = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 )" +
                                     across + R"()
  %plane = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 2)
  %lane0 = insertelement <4 x i32> undef, i32 %first, i32 0
  %same = shufflevector <4 x i32> %lane0, <4 x i32> undef, <4 x i32> zeroinitializer
  %lanes = add <4 x i32> %same, <i32 0, i32 1, i32 2, i32 3>
  %values = mul <4 x i32> %lanes, %lanes
)" + barrier + R"(
  %planes = mul i32 %plane, 2
  %rows = add i32 %planes, %row
  %words = mul i32 %rows, 6
  %n = add i32 %words, %first
  %result = getelementptr i32, i32* inttoptr (i32 RESULTS to i32*), i32 %n
  %place = bitcast i32* %result to <4 x i32>*
  %exists = icmp ult <4 x i32> %lanes, <i32 6, i32 6, i32 6, i32 6>
  %before = call <4 x i32> @llvm.masked.load.v4i32.p0v4i32(<4 x i32>* %place, i32 4, <4 x i1> %exists, <4 x i32> undef)
  %sums = add <4 x i32> %before, %values
  call void @llvm.masked.store.v4i32.p0v4i32(<4 x i32> %sums, <4 x i32>* %place, i32 4, <4 x i1> %exists)
  ret void
}
)";
            Size3 groupSize = {2, 2, 2};
            groupSize[dimension] = 6;
            llvm::LLVMContext context;
            const std::unique_ptr<llvm::Module> kernel =
                compileText(context, text, splitBarriers, accelerator::addressOf(results.data()), groupSize);
            std::ranges::fill(results, 0);
            device.run(loadModule(device.memory(), *kernel), {});
            // Word 10 is place 4 in the second row, lane 0 of its second warp, and has to be 16.
            for (uint32_t n = 0; n < results.size(); ++n)
                EXPECT_EQ(results[n], (n % 6) * (n % 6)) << n << " along " << along << splitBarriers;
        }
}

// An alloca in the loop over thread groups would take new stack for each of them.
TEST(Kernels, MakeLocalsOnceForAllGroups) {
    // The call is inlined, so its local becomes one of main's. The volatile accesses keep it from
    // being optimised away, and the index, the thread's 0 to 7, stays within the 64 elements.
    const std::string helper = "define i32 @helper(i32 %x) alwaysinline {\n"
                               "  %a = alloca [64 x i32]\n"
                               "  %at = getelementptr [64 x i32], [64 x i32]* %a, i32 0, i32 %x\n"
                               "  store volatile i32 %x, i32* %at\n"
                               "  %y = load volatile i32, i32* %at\n"
                               "  ret i32 %y\n}\n";
    // The first two cases hoist, without and with a barrier behind the call; the third turns
    // hoisting off and shows where the local lands without it.
    for (const auto &[between, isHoisted] :
         {std::pair(std::string(), true), {barrier, true}, {std::string(), false}}) {
        const std::string text = helper + opening + "  %a = call i32 @helper(i32 %t)\n" + between +
                                 "  store i32 %a, i32* %result\n  ret void\n}\n";
        const Setting hoisting(PlexJit::compilerOptions.disableHoistAllocas, !isHoisted);
        llvm::LLVMContext context;
        const std::unique_ptr<llvm::Module> kernel = compileText(context, text, false);
        int locals = 0;
        for (const llvm::Instruction &instruction : llvm::instructions(*kernel->getFunction("main")))
            if (llvm::isa<llvm::AllocaInst>(instruction)) {
                // An alloca in the entry block is made once in a call of the kernel; one elsewhere
                // is made again each time control gets there.
                EXPECT_EQ(instruction.getParent()->isEntryBlock(), isHoisted);
                ++locals;
            }
        // Without the count, a kernel that had lost its local would pass unchecked.
        EXPECT_EQ(locals, 1);
    }
}

// The text has four pieces of code: the one in front of its barriers and one behind each of the
// three. Those behind the first two are the same, so fusing leaves three pieces.
TEST(Kernels, ShareCodeBehindBarriersUnlessToldNotTo) {
    const Kernel &kernel =
        *std::ranges::find(kernels, std::string("SameCodeBehindTwoBarriers"), &Kernel::name);
    // Inlining is off so that each continuation remains a function that can be counted by its
    // name.
    const Setting separate(PlexJit::compilerOptions.inlineContFns, false);
    for (const auto &[isFused, continuations] : {std::pair(true, 3), {false, 4}}) {
        const Setting fusing(PlexJit::compilerOptions.disableFuseContinuations, !isFused);
        llvm::LLVMContext context;
        const std::unique_ptr<llvm::Module> module = compileText(context, kernel.text, true);
        EXPECT_EQ(llvm::count_if(*module, [](auto &function) { return function.getName().contains("_CF"); }),
                  continuations);
    }
}

// alignToByte is on in both rounds, so the difference comes from compileX86 alone: the store keeps
// its 4 or goes down to 1. Its address is loaded from memory, so no pass can work out a better
// alignment from a constant.
TEST(Kernels, AssumeNoAlignmentOnlyForTheHost) {
    const std::string text = opening + "  %other = load i32*, i32** inttoptr (i32 64 to i32**)\n"
                                       "  store volatile i32 %n, i32* %other, align 4\n  ret void\n}\n";
    for (const auto &[isForHost, alignment] : {std::pair(false, 4u), {true, 1u}}) {
        const Setting host(PlexJit::compilerOptions.compileX86, isForHost);
        const Setting toByte(PlexJit::compilerOptions.alignToByte, true);
        llvm::LLVMContext context;
        const std::unique_ptr<llvm::Module> kernel = compileText(context, text, false);
        for (const llvm::Instruction &instruction : llvm::instructions(*kernel->getFunction("main")))
            if (const auto *store = llvm::dyn_cast<llvm::StoreInst>(&instruction);
                store && store->isVolatile()) {
                EXPECT_EQ(store->getAlign().value(), alignment);
            }
    }
}

// Twice the barriers should come to about twice the instructions. The factor of 3 leaves room for
// that but not for quadratic growth, which would give about 4.
TEST(Kernels, GrowInStepWithTheirBarriers) {
    const auto sizeWith = [](int barriers) {
        llvm::LLVMContext context;
        return compileText(context, conditionalBarriers(barriers), false)->getInstructionCount();
    };
    EXPECT_LT(sizeWith(80), 3 * sizeWith(40));
}

// Each code goes behind the opening and has to fail under both barrier passes with the exception
// that compileKernel throws.
TEST(KernelErrors, WhatCannotBeShapedFailsTheCompile) {
    // In order: a local whose size depends on n; one whose size overflows; a local and a value of
    // 2 to the 29th bytes, which for 8 threads come to 2 to the 32nd, one more than 32 bits can
    // hold; a token, which LLVM can't keep in memory, needed on both sides of a barrier; a
    // variable used in a second function besides main; and three operations that the shader itself
    // calls, without any barrier.
    const std::pair<const char *, std::string> wrong[] = {
        {"", "%a = alloca i32, i32 %n\n" + barrier + "store volatile i32 2, i32* %a"},
        // 4 bytes for each element come to 4 bytes in 64 bits.
        {"", "%a = alloca i32, i64 4611686018427387905\n" + barrier + "store volatile i32 2, i32* %a"},
        // Half a gigabyte for each of the 8 threads, as a local and as a value.
        {"", "%a = alloca [134217728 x i32]\n" + barrier +
                 "store volatile [134217728 x i32] undef, [134217728 x i32]* %a"},
        {"", "%a = insertvalue [134217728 x i32] undef, i32 %n, 0\n" + barrier +
                 "%b = extractvalue [134217728 x i32] %a, 0\nstore i32 %b, i32* %result"},
        {"declare token @llvm.coro.id(i32, i8*, i8*, i8*)\ndeclare i8* @llvm.coro.begin(token, i8*)",
         "%a = call token @llvm.coro.id(i32 0, i8* null, i8* null, i8* null)\n" + barrier +
             "%b = call i8* @llvm.coro.begin(token %a, i8* null)"},
        {"@own = internal global i32 1\ndefine i32 @read() {\n  %own = load i32, i32* @own\n  ret i32 "
         "%own\n}",
         "store i32 %n, i32* @own\n%a = call i32 @read()"},
        {"declare i32 @meta.warp.spill()", "%a = call i32 @meta.warp.spill()"},
        {"declare i32 @meta.scratch.offset()", "%a = call i32 @meta.scratch.offset()"},
        {"declare i64 @pexa.PexISA.DCL.SystemValue(i32)",
         "%a = call i64 @pexa.PexISA.DCL.SystemValue(i32 17)"},
    };
    for (const auto &[declaration, code] : wrong)
        for (bool splitBarriers : {false, true}) {
            const std::string text = declaration + opening + code + "\n  ret void\n}\n";
            llvm::LLVMContext context;
            EXPECT_THROW(compileText(context, text, splitBarriers), std::runtime_error) << code;
        }
}

} // namespace
