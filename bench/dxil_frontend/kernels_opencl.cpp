// Ordinary kernels on one core of the accelerator, as an HLSL compiler emits them, in turns with the same
// kernels in OpenCL C.

#include "bench/dxil_frontend/opencl.h"
#include "standins/driver/loaded_kernel.h"
#include "standins/dxil/program.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>

namespace {

// One row of the table: the same work written twice. makeShader wraps the shader text,
// KernelInOpenCl wraps the OpenCL text, and compare runs both on equal input.
struct Kernel {
    const char *name;
    // Also the number of elements in o. It has to be a multiple of the group size, 64, since
    // compare divides it into whole groups.
    uint32_t threads;
    uint32_t components; // of an element of a
    // The shader text begins inside the block %start, which its phis may name, and has to leave
    // its last block open for the closing "ret void". Its unnamed values begin at %1, because the
    // wrapper has used %0 and LLVM wants them numbered in order.
    const char *shader, *openCl;
};

// Both find the buffers a and b to read, o to write, the count n, and the thread's number i.
const Kernel kernels[] = {
    {"early return", 1 << 18, 1, R"(
  %isInside = icmp ult i32 %i, %n
  br i1 %isInside, label %inside, label %end

inside:
  %1 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %i, i32 0)
  %2 = extractvalue %Floats %1, 0
  %3 = fmul fast float %2, 3.0
  call void @dx.op.bufferStore.f32(i32 69, %Handle %o, i32 %i, i32 0, float %3, float undef, float undef, float undef, i8 1)
  br label %end

end:
)",
     R"(
    if (i >= n)
        return;
    o[i] = a[i] * 3;
)"},
    {"three neighbours", 1 << 18, 1, R"(
  %1 = add i32 %i, -1
  %2 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %1, i32 0)
  %3 = extractvalue %Floats %2, 0
  %isFirst = icmp eq i32 %i, 0
  %left = select i1 %isFirst, float 0.0, float %3
  %4 = add i32 %i, 1
  %5 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %4, i32 0)
  %6 = extractvalue %Floats %5, 0
  %hasRight = icmp ult i32 %4, %n
  %right = select i1 %hasRight, float %6, float 0.0
  %7 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %i, i32 0)
  %8 = extractvalue %Floats %7, 0
  %9 = fadd fast float %8, %left
  %10 = fadd fast float %9, %right
  call void @dx.op.bufferStore.f32(i32 69, %Handle %o, i32 %i, i32 0, float %10, float undef, float undef, float undef, i8 1)
)",
     "o[i] = (i > 0 ? a[i - 1] : 0) + a[i] + (i + 1 < n ? a[i + 1] : 0);"},
    {"length of a float3", 1 << 16, 3, R"(
  %1 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %i, i32 0)
  %x = extractvalue %Floats %1, 0
  %y = extractvalue %Floats %1, 1
  %z = extractvalue %Floats %1, 2
  %2 = fmul fast float %x, %x
  %3 = fmul fast float %y, %y
  %4 = fadd fast float %2, %3
  %5 = fmul fast float %z, %z
  %6 = fadd fast float %4, %5
  %7 = call float @dx.op.unary.f32(i32 24, float %6)
  call void @dx.op.bufferStore.f32(i32 69, %Handle %o, i32 %i, i32 0, float %7, float undef, float undef, float undef, i8 1)
)",
     // vload3 takes five times as long.
     R"(
    const float x = a[3 * i], y = a[3 * i + 1], z = a[3 * i + 2];
    o[i] = sqrt(x * x + y * y + z * z);
)"},
    {"sums of 64", 1 << 14, 1, R"(
  %first = shl i32 %i, 6
  br label %loop

loop:
  %sum = phi float [ 0.0, %start ], [ %more, %loop ]
  %k = phi i32 [ 0, %start ], [ %next, %loop ]
  %place = add i32 %k, %first
  %1 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %place, i32 0)
  %2 = extractvalue %Floats %1, 0
  %more = fadd fast float %2, %sum
  %next = add nuw nsw i32 %k, 1
  %isDone = icmp eq i32 %next, 64
  br i1 %isDone, label %end, label %loop

end:
  call void @dx.op.bufferStore.f32(i32 69, %Handle %o, i32 %i, i32 0, float %more, float undef, float undef, float undef, i8 1)
)",
     R"(
    float sum = 0;
    for (uint k = 0; k < 64; ++k)
        sum += a[64 * i + k];
    o[i] = sum;
)"},
    {"matrix product", 1 << 14, 1, R"(
  %row = and i32 %i, -64
  %column = and i32 %i, 63
  br label %loop

loop:
  %sum = phi float [ 0.0, %start ], [ %more, %loop ]
  %k = phi i32 [ 0, %start ], [ %next, %loop ]
  %placeA = add i32 %k, %row
  %1 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %placeA, i32 0)
  %2 = extractvalue %Floats %1, 0
  %rowB = shl i32 %k, 6
  %placeB = add i32 %rowB, %column
  %3 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %b, i32 %placeB, i32 0)
  %4 = extractvalue %Floats %3, 0
  %5 = fmul fast float %4, %2
  %more = fadd fast float %5, %sum
  %next = add nuw nsw i32 %k, 1
  %isDone = icmp eq i32 %next, 64
  br i1 %isDone, label %end, label %loop

end:
  call void @dx.op.bufferStore.f32(i32 69, %Handle %o, i32 %i, i32 0, float %more, float undef, float undef, float undef, i8 1)
)",
     R"(
    float sum = 0;
    for (uint k = 0; k < 64; ++k)
        sum += a[i / 64 * 64 + k] * b[64 * k + i % 64];
    o[i] = sum;
)"},
    {"exp2", 1 << 18, 1, R"(
  %1 = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %a, i32 %i, i32 0)
  %2 = extractvalue %Floats %1, 0
  %3 = call float @dx.op.unary.f32(i32 21, float %2)
  call void @dx.op.bufferStore.f32(i32 69, %Handle %o, i32 %i, i32 0, float %3, float undef, float undef, float undef, i8 1)
)",
     "o[i] = exp2(a[i]);"},
};

// Puts the kernel's body between a shared head, which makes the handles, i and n, and the metadata
// that describes the four resources.
driver::Shader makeShader(const Kernel &kernel) {
    using Kind = driver::Resource::Kind;
    // The stride of a is the one part of the metadata that changes: a float3 has 4 * 3 = 12 bytes,
    // a float 4. The bufferLoad index counts such elements, so thread 2 of "length of a float3"
    // reads the floats 6 to 8, as a[3 * i] does in OpenCL.
    const std::string text = R"(
%Handle = type { i8* }
%Floats = type { float, float, float, float, i32 }
%Constants = type { i32, i32, i32, i32 }

declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Constants @dx.op.cbufferLoadLegacy.i32(i32, %Handle, i32)
declare %Floats @dx.op.bufferLoad.f32(i32, %Handle, i32, i32)
declare void @dx.op.bufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8)
declare float @dx.op.unary.f32(i32, float)

define void @main() {
start:
  %a = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %b = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 1, i32 1, i1 false)
  %o = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %0 = call %Constants @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 0)
  %n = extractvalue %Constants %0, 0
)" + std::string(kernel.shader) +
                             R"(
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}
!1 = !{!{!2, !3}, !{!4}, !{!5}, null}
!2 = !{i32 0, i8* undef, !"a", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 )" +
                             std::to_string(4 * kernel.components) + R"(}}
!3 = !{i32 1, i8* undef, !"b", i32 0, i32 1, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!4 = !{i32 0, i8* undef, !"o", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}
!5 = !{i32 0, i8* undef, !"constants", i32 0, i32 0, i32 1, i32 4, null}
)";
    // The order of this list is the order of the buffers that compare hands to LoadedKernel: a, b,
    // o, constants. A change here has to be made there too, and in the index with which the result
    // is read back.
    return {dxil::assembleProgram(text),
            {{Kind::read, 0, 0, "a", true},
             {Kind::read, 1, 0, "b", true},
             {Kind::write, 0, 0, "o", true},
             {Kind::constants, 0, 0, "constants", false}}};
}

// From 0.5 to 1.5.
driver::Words numbers(uint32_t count) {
    // Element 0 is 0.5, element 1008 is about 1.499, and element 1009 starts again at 0.5. As 1009
    // isn't a multiple of 64, neighbouring groups get different numbers, and a kernel that read
    // the wrong row would give another result.
    driver::Words words(count);
    for (uint32_t i = 0; i < count; ++i)
        words[i] = std::bit_cast<uint32_t>(0.5f + static_cast<float>(i % 1009) / 1009);
    return words;
}

// Holds one kernel of the table with buffers of its own, ready to be run many times. Construction
// does the building and copying, so run() can be timed alone.
class KernelInOpenCl {
public:
    KernelInOpenCl(const Kernel &kernel, const driver::Words &a, const driver::Words &b, uint32_t n)
        : threads_(kernel.threads), a_(makeBuffer(a)), b_(makeBuffer(b)),
          o_(makeBuffer(driver::Words(threads_))) {
        // The body becomes the rest of a function that already has i, so an early "return" in it
        // ends just that thread. A text that doesn't build throws here.
        cl::Program program(
            openCl_.context,
            "kernel void run(global const float *a, global const float *b, global float *o, uint n) {"
            "    const uint i = get_global_id(0);" +
                std::string(kernel.openCl) + "}");
        // Gives OpenCL's compiler the freedom that the "fast" flags on the shader's operations
        // give the other side, so that the two are compared on equal terms.
        program.build("-cl-fast-relaxed-math");
        kernel_ = cl::Kernel(program, "run");
        kernel_.setArg(0, a_);
        kernel_.setArg(1, b_);
        kernel_.setArg(2, o_);
        kernel_.setArg(3, n);
    }

    // Returns when the queue has finished, so the time around this call covers the whole kernel
    // and not just its start.
    void run() { openCl_.run(kernel_, threads_); }
    driver::Words result() {
        // The buffer was made with threads_ elements too, so the copy fills the vector exactly.
        driver::Words words(threads_);
        cl::copy(openCl_.queue, o_, words.begin(), words.end());
        return words;
    }

private:
    // The false means that the buffer isn't read-only. The contents are copied into it, so the
    // vector may go away when this returns.
    cl::Buffer makeBuffer(driver::Words words) { return {openCl_.queue, words.begin(), words.end(), false}; }

    // Has to stay the first member, and threads_ has to stay before o_: members are initialised in
    // the order of declaration, makeBuffer uses the queue, and o_ takes its size from threads_.
    OpenCl openCl_;
    uint32_t threads_;
    cl::Buffer a_, b_, o_;
    cl::Kernel kernel_;
};

bool areClose(const driver::Words &some, const driver::Words &others) {
    // Vectors of different lengths are unequal.
    return std::ranges::equal(some, others, [](uint32_t x, uint32_t y) {
        // The error is relative: 2.00001 against 2 is off by 0.000005 and passes. Equal bits are
        // accepted apart from that, because two zeros divide to NaN, which fails the comparison.
        // "early return" needs this for the elements it leaves at zero.
        return std::abs(std::bit_cast<float>(x) / std::bit_cast<float>(y) - 1) < 1e-5f || x == y;
    });
}

// Of the runs in 10 ms.
template <typename Run>
double shortestTime(Run run) {
    using Clock = std::chrono::steady_clock;
    Clock::duration shortest = Clock::duration::max();
    // With runs of 4 ms, three are started, at 0, 4 and 8 ms, and the loop stops at 12. A run that
    // takes longer than the 10 ms still counts.
    const auto end = Clock::now() + std::chrono::milliseconds(10);
    for (auto start = Clock::now(); start < end;) {
        run();
        const auto next = Clock::now();
        shortest = std::min(shortest, next - start);
        // One reading of the clock ends a run and starts the next.
        start = next;
    }
    return std::chrono::duration<double>(shortest).count();
}

void compare(benchmark::State &state, const Kernel &kernel) {
    try {
        // "sums of 64" needs the most of a, 2^14 * 64 = 2^20 floats, and the matrix product reads
        // b as 64 rows of 64, which is 2^12. A new kernel that reads further needs larger buffers.
        const driver::Words a = numbers(1 << 20), b = numbers(1 << 12);
        // Leaves the last 27 threads outside n, so that in "early return" the last group is mixed:
        // 37 of its threads write and 27 don't.
        const uint32_t n = kernel.threads - 27;
        driver::LoadedKernel here(driver::Compiler(3).compile(makeShader(kernel)),
                                  {a, b, driver::Words(kernel.threads), {n, 0, 0, 0}});
        KernelInOpenCl there(kernel, a, b, n);
        // For 2^18 threads this is 4096 groups. The 64 is also the group size written in the
        // metadata of makeShader.
        const auto runHere = [&] { here.run({kernel.threads / OpenCl::groupSize, 1, 1}, 1); };
        const auto runThere = [&] { there.run(); };
        // These runs aren't timed. They produce the results to compare, and they take any work
        // that is done just once, at the first run, out of the figures.
        runHere();
        runThere();
        // Buffer 2 is o in the list above.
        const driver::Words ours = here.buffer(2), theirs = there.result();
        if (!areClose(ours, theirs))
            return state.SkipWithError("the results differ");
        // The shortest time of all turns is kept, since disturbances only make a run longer.
        // Taking turns lets a slow spell of the machine fall on both sides instead of one.
        double shortestHere = INFINITY, shortestThere = INFINITY;
        for (auto _ : state) {
            shortestHere = std::min(shortestHere, shortestTime(runHere));
            shortestThere = std::min(shortestThere, shortestTime(runThere));
        }
        state.counters["here"] = shortestHere;
        state.counters["opencl"] = shortestThere;
    } catch (const std::exception &error) {
        // Failures of OpenCL arrive here too, because cl::Error is a std::exception. The benchmark
        // is then marked as skipped and the others go on.
        state.SkipWithError(error.what());
    }
}

// Runs while static objects are initialised, so the benchmarks are known before main looks for
// them. The table has to be defined above it in the same file.
const bool areRegistered = [] {
    for (const Kernel &kernel : kernels)
        benchmark::RegisterBenchmark((std::string("kernels/") + kernel.name).c_str(), compare, kernel)
            ->Iterations(25);
    return true;
}();

} // namespace
