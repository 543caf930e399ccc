// The reduction in OpenCL C, on one thread of the first device: from its source to the first result, and run
// again and again.

#include "bench/dxil_frontend/opencl.h"

#include <benchmark/benchmark.h>

namespace {

constexpr uint32_t groups = 1 << 14;
constexpr uint32_t threads = OpenCl::groupSize * groups;

// Half of the remaining threads add their partner's sum in each round, so 64 values take six
// rounds, with half_ from 32 down to 1. With ones as input, partial[0] goes 2, 4, 8 and so on to
// 64. The barrier makes the partner's last write visible before it is read. The 32 is half of
// OpenCl::groupSize and has to change with it.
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

// compile() has to come before run(), because kernel_ is empty until then.
class Reduction {
public:
    Reduction() {
        openCl_.queue.enqueueFillBuffer(values_, 0u, 0, threads * sizeof(uint32_t));
        // Waits for the fill, which would otherwise run into the first measurement.
        openCl_.queue.finish();
    }

    void compile() {
        // The true builds the program at once. A new program in each call means that the source is
        // compiled again each time.
        kernel_ = cl::Kernel(cl::Program(openCl_.context, reduction, true), "reduce");
        kernel_.setArg(0, values_);
        kernel_.setArg(1, sums_);
        // Local memory has a size but no contents: 256 bytes for each group.
        kernel_.setArg(2, cl::Local(OpenCl::groupSize * sizeof(uint32_t)));
    }
    // The size counts threads, not groups.
    void run(uint32_t size) { openCl_.run(kernel_, size); }

private:
    OpenCl openCl_;
    cl::Buffer values_{openCl_.context, CL_MEM_READ_WRITE, threads * sizeof(uint32_t)};
    cl::Buffer sums_{openCl_.context, CL_MEM_READ_WRITE, groups * sizeof(uint32_t)};
    cl::Kernel kernel_;
};

void compileInOpenCL(benchmark::State &state) {
    try {
        Reduction reduction;
        for (auto _ : state) {
            reduction.compile();
            // A single group gives a first result while adding little to the time of compiling.
            reduction.run(OpenCl::groupSize);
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
// Counts the processor time of the whole process, since the kernel may run on a thread that
// belongs to the OpenCL library.
BENCHMARK(runInOpenCL)->Name("opencl/Run")->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

} // namespace
