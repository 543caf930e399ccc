/*
 * Gets memory from the system for needs that differ in place, size and access. LowMemory maps its
 * pages when it is made and unmaps them when it goes, including those that forbid() has closed.
 * allocateBuffer() hands its memory to a Buffer, which frees it, and readMemory() tries addresses
 * that may not be mapped.
 */
#include "platform/memory.h"

#include <cerrno>
#include <new>
#include <sys/mman.h>
#include <sys/uio.h>
#include <system_error>
#include <unistd.h>

namespace platform {

namespace {

std::byte *mapPages(void *address, size_t size, int where) {
    void *pages = mmap(address, size, PROT_READ | PROT_WRITE | PROT_EXEC,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | where, -1, 0);
    if (pages == MAP_FAILED)
        throw std::bad_alloc();
    return static_cast<std::byte *>(pages);
}

} // namespace

LowMemory::LowMemory(size_t size) : data_(mapPages(nullptr, size, MAP_32BIT)), size_(size) {}

// MAP_FIXED_NOREPLACE fails where something is mapped already, while MAP_FIXED would silently
// replace it.
LowMemory::LowMemory(uint32_t address, size_t size)
    : data_(mapPages(reinterpret_cast<void *>(uintptr_t{address}), size, MAP_FIXED_NOREPLACE)), size_(size) {}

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

Buffer allocateBuffer(size_t size) {
    if (size < largePage) {
        Buffer buffer(static_cast<char *>(std::malloc(size)));
        if (!buffer)
            throw std::bad_alloc();
        return buffer;
    }
    // aligned_alloc wants a multiple of the alignment: 3 MiB become 4.
    const size_t rounded = (size + largePage - 1) / largePage * largePage;
    Buffer buffer(static_cast<char *>(std::aligned_alloc(largePage, rounded)));
    if (!buffer)
        throw std::bad_alloc();
    madvise(buffer.get(), rounded, MADV_HUGEPAGE); // a wish: without it the pages are small
    return buffer;
}

// The kernel does the copying, so a bad address gives an error or a short count instead of a
// signal.
bool readMemory(uint64_t address, void *target, size_t size) {
    const iovec local{target, size};
    const iovec remote{reinterpret_cast<void *>(address), size};
    return process_vm_readv(getpid(), &local, 1, &remote, 1, 0) == static_cast<ssize_t>(size);
}

} // namespace platform
