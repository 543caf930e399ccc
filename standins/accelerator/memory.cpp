/*
 * Hands out one block of pages from front to back by moving a single pointer, and puts forbidden
 * pages around the guarded pieces.
 */
#include "standins/accelerator/memory.h"

#include <new>

namespace accelerator {

std::byte *Memory::allocate(size_t size, size_t alignment) {
    size_t used = static_cast<size_t>(next_ - pages_.data());
    // Rounds up: 100 bytes used and an alignment of 64 give 128.
    size_t start = (used + alignment - 1) / alignment * alignment;
    // Subtracting instead of adding keeps a huge size from wrapping around.
    if (start > pages_.size() || size > pages_.size() - start)
        throw std::bad_alloc();
    next_ = pages_.data() + start + size;
    return pages_.data() + start;
}

std::byte *Memory::allocateGuarded(size_t size) {
    const size_t page = platform::pageSize();
    const size_t room = (size + page - 1) / page * page;
    std::byte *start = allocate(page + room + page, page);
    pages_.forbid(start, page);
    pages_.forbid(start + page + room, page);
    // The piece ends right at the rear guard, so 100 bytes start 3996 bytes into a page of 4096.
    return start + page + room - size;
}

} // namespace accelerator
