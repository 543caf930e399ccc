// The reduction in OpenCL C, on one thread of the first device: from its source to the first result, and run
// again and again.

#define CL_HPP_ENABLE_EXCEPTIONS
#define CL_HPP_TARGET_OPENCL_VERSION 120
#define CL_HPP_MINIMUM_OPENCL_VERSION 120
#include <CL/opencl.hpp>

#include <benchmark/benchmark.h>

#include <cstdlib>

namespace {

constexpr uint32_t groupSize = 64;
constexpr uint32_t groups = 1 << 14;
constexpr uint32_t threads = groupSize * groups;

constexpr char reduction[] = R"(
kernel void reduce(global const uint *values, global uint *sums, local uint *partial) {
    const uint thread = get_local_id(0);
    partial[thread] = values[get_global_id(0)];
    for (uint half_ = 32; half_ > 0; half_ /= 2) {
        barrier(CLK_LOCAL_MEM_FENCE);
        if (thread < half_)
            partial[thread] += partial[thread + half_];
    }
    if (thread == 0)
        sums[get_group_id(0)] = partial[0];
}
)";

// A thread of its own would be a second core; a kernel from the cache isn't compiled.
const int settings = setenv("POCL_MAX_PTHREAD_COUNT", "1", 1) + setenv("POCL_KERNEL_CACHE", "0", 1);

class Reduction {
public:
    Reduction()
        : context_(CL_DEVICE_TYPE_CPU), queue_(context_),
          values_(context_, CL_MEM_READ_WRITE, threads * sizeof(uint32_t)),
          sums_(context_, CL_MEM_READ_WRITE, groups * sizeof(uint32_t)) {
        queue_.enqueueFillBuffer(values_, 0u, 0, threads * sizeof(uint32_t));
        queue_.finish();
    }

    void compile() {
        kernel_ = cl::Kernel(cl::Program(context_, reduction, true), "reduce");
        kernel_.setArg(0, values_);
        kernel_.setArg(1, sums_);
        kernel_.setArg(2, cl::Local(groupSize * sizeof(uint32_t)));
    }
    void run(uint32_t size) {
        queue_.enqueueNDRangeKernel(kernel_, cl::NullRange, size, groupSize);
        queue_.finish();
    }

private:
    cl::Context context_;
    cl::CommandQueue queue_;
    cl::Buffer values_, sums_;
    cl::Kernel kernel_;
};

void compileInOpenCL(benchmark::State &state) {
    try {
        Reduction reduction;
        for (auto _ : state) {
            reduction.compile();
            reduction.run(groupSize);
        }
    } catch (const cl::Error &error) {
        state.SkipWithError(error.what());
    }
}
BENCHMARK(compileInOpenCL)->Name("opencl/SourceToResult")->Unit(benchmark::kMillisecond)->UseRealTime();

void runInOpenCL(benchmark::State &state) {
    try {
        Reduction reduction;
        reduction.compile();
        reduction.run(threads); // compiles it for this group size
        for (auto _ : state)
            reduction.run(threads);
        state.SetItemsProcessed(state.iterations() * threads);
    } catch (const cl::Error &error) {
        state.SkipWithError(error.what());
    }
}
BENCHMARK(runInOpenCL)->Name("opencl/Run")->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

} // namespace
