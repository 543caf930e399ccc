// Memory that new and malloc have no words for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

namespace platform {

// Zeroed pages below 2 GiB, where a 32-bit pointer reaches them. They can be read, written and run.
class LowMemory {
public:
    // Throws std::bad_alloc if there is no room.
    explicit LowMemory(size_t size);
    // Exactly there, which has to be the start of a page. Throws std::bad_alloc if anything is there already.
    LowMemory(uint32_t address, size_t size);
    LowMemory(const LowMemory &) = delete;
    LowMemory &operator=(const LowMemory &) = delete;
    ~LowMemory();

    std::byte *data() const { return data_; }
    size_t size() const { return size_; }
    // From now on every access to these whole pages faults.
    void forbid(std::byte *page, size_t size);

private:
    std::byte *data_;
    size_t size_;
};

size_t pageSize();

// Memory for much data, as it comes from the system. From the size of a large page up it lies on such pages,
// where there are any: the first access to each page takes time.
inline constexpr size_t largePage = 2 << 20;
struct FreeBuffer {
    void operator()(char *buffer) const { std::free(buffer); }
};
using Buffer = std::unique_ptr<char[], FreeBuffer>;
Buffer allocateBuffer(size_t size);

// Copies memory of this process that may not exist: false if it can't be read.
bool readMemory(uint64_t address, void *target, size_t size);

} // namespace platform
