// The memory of the accelerator, with addresses of 32 bits.
#pragma once

#include "platform/memory.h"

#include <cstdint>
#include <span>

namespace accelerator {

// The cores' pointers have 32 bits.
using Address = uint32_t;

inline Address addressOf(const void *place) {
    return static_cast<Address>(reinterpret_cast<uintptr_t>(place));
}
template <typename T>
T *pointerTo(Address address) {
    return reinterpret_cast<T *>(static_cast<uintptr_t>(address));
}

// What the cores reach: code, data, buffers, stack. Nothing is given back before the end.
class Memory {
public:
    explicit Memory(size_t size = 256 << 20) : pages_(size), next_(pages_.data()) {}

    // Zeroed. Throws std::bad_alloc when the memory is full.
    std::byte *allocate(size_t size, size_t alignment = 64);
    // The byte behind the last one faults, and so does the page before the first one's.
    std::byte *allocateGuarded(size_t size);

    template <typename T>
    std::span<T> array(size_t count) {
        return {reinterpret_cast<T *>(allocate(count * sizeof(T))), count};
    }
    template <typename T>
    std::span<T> guardedArray(size_t count) {
        return {reinterpret_cast<T *>(allocateGuarded(count * sizeof(T))), count};
    }

private:
    platform::LowMemory pages_;
    std::byte *next_;
};

} // namespace accelerator
