// Stands in for the device: runs kernels on cores that share a descriptor heap and memory.
#pragma once

#include "standins/accelerator/image.h"

namespace accelerator {

// One entry of the descriptor heap, and a root view's place in the root table.
struct Descriptor {
    Address base = 0;
    uint32_t unused0 = 0;
    uint32_t size = 0;
    uint32_t unused1 = 0;
    Address counter = 0;
    uint32_t unused2[11] = {};
};
static_assert(sizeof(Descriptor) == 64);

template <typename T>
Descriptor describe(std::span<T> buffer, const uint32_t *counter = nullptr) {
    Descriptor descriptor;
    descriptor.base = addressOf(buffer.data());
    descriptor.size = static_cast<uint32_t>(buffer.size_bytes());
    descriptor.counter = addressOf(counter);
    return descriptor;
}

// The arguments of a root signature, one call for each root parameter in their order.
class RootTable {
public:
    // A descriptor table that starts at that descriptor of the heap.
    RootTable &table(uint32_t firstDescriptor) { return append(&firstDescriptor, 4); }
    RootTable &view(const Descriptor &descriptor) { return append(&descriptor, sizeof descriptor); }
    RootTable &constants(std::span<const uint32_t> values) {
        return append(values.data(), values.size_bytes());
    }

    const std::string &bytes() const { return bytes_; }

private:
    RootTable &append(const void *value, size_t size) {
        bytes_.append(static_cast<const char *>(value), size);
        return *this;
    }

    std::string bytes_;
};

struct Dispatch {
    Size3 groups = {1, 1, 1};
    uint32_t cores = 1;
    RootTable root = {};
};

// Runs kernels inside this process. The cores share heap and buffers; they run one after another, each on
// fresh data of its own, and core n begins with thread group n.
class Accelerator {
public:
    Memory &memory() { return memory_; }
    std::span<Descriptor> heap() { return heap_; }

    // A finished kernel, which loops over its threads and thread groups itself. Throws std::runtime_error if
    // a core doesn't report that it is done.
    void run(const Image &kernel, const Dispatch &dispatch);
    // A function that does the work of one thread.
    void runThreads(const Image &function, const Dispatch &dispatch, Size3 groupSize);

private:
    void startCore(const Image &image, const Dispatch &dispatch, uint32_t core);
    void call(const Image &image);

    Memory memory_;
    std::span<Descriptor> heap_ = memory_.array<Descriptor>(4096);
    std::span<std::byte> stack_ = memory_.guardedArray<std::byte>(1 << 20);
};

} // namespace accelerator
