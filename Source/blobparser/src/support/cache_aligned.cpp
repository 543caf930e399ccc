#include "support/cache_aligned.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>

namespace nn::memory {

// The block's own address lies in front of the memory that is handed out, so there has to be room for it.
static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= sizeof(void *));

void *cache_aligned_alloc(size_t alignment, size_t size) {
    alignment = std::max(alignment, cacheLine);
    if (size > std::numeric_limits<size_t>::max() - alignment - cacheLine)
        return nullptr;
    size = (size + cacheLine - 1) / cacheLine * cacheLine;
    auto *const block = static_cast<std::byte *>(::operator new(alignment + size, std::nothrow));
    if (!block)
        return nullptr;
    std::byte *const memory = block + alignment - reinterpret_cast<uintptr_t>(block) % alignment;
    std::memcpy(memory - sizeof(block), &block, sizeof(block));
    return memory;
}

void cache_aligned_free(void *memory) {
    if (!memory)
        return;
    std::byte *block;
    std::memcpy(&block, static_cast<std::byte *>(memory) - sizeof(block), sizeof(block));
    ::operator delete(block);
}

} // namespace nn::memory
