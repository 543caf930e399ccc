#include "platform/memory.h"

#include <new>
#include <sys/mman.h>
#include <system_error>
#include <unistd.h>

namespace platform {

LowMemory::LowMemory(size_t size) : size_(size) {
    void *pages = mmap(nullptr, size, PROT_READ | PROT_WRITE | PROT_EXEC,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_32BIT, -1, 0);
    if (pages == MAP_FAILED)
        throw std::bad_alloc();
    data_ = static_cast<std::byte *>(pages);
}

LowMemory::~LowMemory() {
    munmap(data_, size_);
}

void LowMemory::forbid(std::byte *page, size_t size) {
    if (mprotect(page, size, PROT_NONE) != 0)
        throw std::system_error(errno, std::generic_category(), "pages can't be protected");
}

size_t pageSize() {
    return static_cast<size_t>(sysconf(_SC_PAGESIZE));
}

} // namespace platform
