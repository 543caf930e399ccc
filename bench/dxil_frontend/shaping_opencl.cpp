// The reduction of shaders.c in OpenCL C, on one thread of the first device.

#define CL_HPP_ENABLE_EXCEPTIONS
#define CL_HPP_TARGET_OPENCL_VERSION 120
#define CL_HPP_MINIMUM_OPENCL_VERSION 120
#include <CL/opencl.hpp>

#include <benchmark/benchmark.h>

#include <cstdlib>

namespace {

constexpr uint32_t groupSize = 64;
// That makes 1,048,576 threads in 16,384 groups.
constexpr uint32_t threads = groupSize << 14;

// Adds up a group's 64 words in six rounds, with half_ going from 32 down to 1: thread 0 first
// takes in shared[32], then shared[16], and so on to shared[1]. The barrier before each round
// waits for the sums of the round before.
constexpr char reduction[] = R"(
kernel void reduce(global uint *words, local uint *shared) {
    const uint thread = get_local_id(0), group = get_group_id(0);
    shared[thread] = words[group * 64 + thread];
    for (uint half_ = 32; half_ > 0; half_ /= 2) {
        barrier(CLK_LOCAL_MEM_FENCE);
        if (thread < half_)
            shared[thread] += shared[thread + half_];
    }
    barrier(CLK_LOCAL_MEM_FENCE);
    if (thread == 0)
        words[group * 64] = shared[0];
}
)";

void reduceInOpenCL(benchmark::State &state) {
    // Set before the first OpenCL call, since PoCL reads it when it sets up its threads.
    setenv("POCL_MAX_PTHREAD_COUNT", "1", 1);
    try {
        cl::Context context(CL_DEVICE_TYPE_CPU);
        cl::CommandQueue queue(context);
        cl::Program program(context, reduction, true);
        cl::Buffer words(context, CL_MEM_READ_WRITE, threads * sizeof(uint32_t));
        // Each run writes its sums back into the words. Zeros keep the input the same for all
        // runs.
        queue.enqueueFillBuffer(words, 0u, 0, threads * sizeof(uint32_t));
        cl::Kernel kernel(program, "reduce");
        kernel.setArg(0, words);
        kernel.setArg(1, cl::Local(groupSize * sizeof(uint32_t)));
        const auto run = [&] {
            queue.enqueueNDRangeKernel(kernel, cl::NullRange, threads, groupSize);
            queue.finish();
        };
        run(); // compiles it for this group size
        for (auto _ : state)
            run();
        state.SetItemsProcessed(state.iterations() * threads);
    } catch (const cl::Error &error) {
        state.SkipWithError(error.what());
    }
}

// Process time also counts the driver's own threads, where the kernel may run.
BENCHMARK(reduceInOpenCL)
    ->Name("run/Reduction_OpenCL")
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

} // namespace
