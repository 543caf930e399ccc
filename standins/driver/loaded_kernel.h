// The part of the driver that runs a compiled shader.
#pragma once

#include "standins/accelerator/accelerator.h"
#include "standins/accelerator/linked_image.h"
#include "standins/driver/compiler.h"

namespace driver {

using Words = std::vector<uint32_t>;

// A kernel on the accelerator, with its buffers bound. Kernels have fixed addresses, so there can be only one
// at a time.
class LoadedKernel {
public:
    // buffers: what the shader's resources hold, in their order.
    LoadedKernel(const Kernel &kernel, const std::vector<Words> &buffers);

    void run(accelerator::Size3 groups, uint32_t cores);
    Words buffer(size_t resource) const { return {buffers_[resource].begin(), buffers_[resource].end()}; }

private:
    // Loaded first: the accelerator's own memory goes wherever there is room.
    accelerator::LinkedImage linked_;
    accelerator::Accelerator device_;
    std::vector<std::span<uint32_t>> buffers_;
};

} // namespace driver
