// OpenCL on one thread of the processor.
#pragma once

#define CL_HPP_ENABLE_EXCEPTIONS
#define CL_HPP_TARGET_OPENCL_VERSION 120
#define CL_HPP_MINIMUM_OPENCL_VERSION 120
#include <CL/opencl.hpp>

#include <cstdlib>

// A thread of its own would be a second core; a kernel from the cache isn't compiled.
inline const int openClSettings =
    setenv("POCL_MAX_PTHREAD_COUNT", "1", 1) + setenv("POCL_KERNEL_CACHE", "0", 1);

struct OpenCl {
    static constexpr uint32_t groupSize = 64;

    void run(const cl::Kernel &kernel, uint32_t threads) {
        queue.enqueueNDRangeKernel(kernel, cl::NullRange, threads, groupSize);
        queue.finish();
    }

    cl::Context context{CL_DEVICE_TYPE_CPU};
    cl::CommandQueue queue{context};
};
