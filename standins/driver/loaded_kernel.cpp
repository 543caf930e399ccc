#include "standins/driver/loaded_kernel.h"

#include <algorithm>

namespace driver {

LoadedKernel::LoadedKernel(const Kernel &kernel, const std::vector<Words> &buffers)
    : linked_(accelerator::loadLinkedImage(kernel.image, kernel.rootTableSize)) {
    for (const Words &words : buffers) {
        // In whole rows of a constant buffer, so that it is aligned like one.
        const std::span<uint32_t> buffer =
            device_.memory().guardedArray<uint32_t>((words.size() + 3) / 4 * 4).first(words.size());
        std::ranges::copy(words, buffer.begin());
        const std::span<uint32_t> counter = device_.memory().array<uint32_t>(1);
        device_.heap()[buffers_.size()] = accelerator::describe(buffer, counter.data());
        buffers_.push_back(buffer);
    }
}

void LoadedKernel::run(accelerator::Size3 groups, uint32_t cores) {
    device_.run(linked_.image, {groups, cores, accelerator::RootTable().table(0)});
}

} // namespace driver
