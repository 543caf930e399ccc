// Memory in whole cache lines, for the large objects that every build reads.
#pragma once

#include <cstddef>
#include <new>

namespace nn::memory {

constexpr size_t cacheLine = 64;

// At a multiple of `alignment`, a power of two, and of a cache line. Returns null if there's no memory.
void *cache_aligned_alloc(size_t alignment, size_t size);
void cache_aligned_free(void *memory);

// For containers.
template <typename T>
struct cache_aligned_allocator {
    using value_type = T;

    cache_aligned_allocator() = default;
    template <typename Other>
    cache_aligned_allocator(const cache_aligned_allocator<Other> &) {}

    T *allocate(size_t count) {
        // No container asks for more than its greatest size, so the product fits.
        if (void *memory = cache_aligned_alloc(alignof(T), count * sizeof(T)))
            return static_cast<T *>(memory);
        throw std::bad_alloc();
    }
    void deallocate(T *memory, size_t) { cache_aligned_free(memory); }
    bool operator==(const cache_aligned_allocator &) const { return true; }
};

namespace helper {

// Gives a class such memory for its objects.
struct base {
    static void *operator new(size_t size) {
        if (void *memory = cache_aligned_alloc(cacheLine, size))
            return memory;
        throw std::bad_alloc();
    }
    static void operator delete(void *memory) { cache_aligned_free(memory); }
};

} // namespace helper
} // namespace nn::memory
