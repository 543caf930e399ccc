#include "platform/memory.h"

#include <sys/uio.h>
#include <unistd.h>

namespace platform {

bool readMemory(uint64_t address, void *target, size_t size) {
    const iovec local{target, size};
    const iovec remote{reinterpret_cast<void *>(address), size};
    return process_vm_readv(getpid(), &local, 1, &remote, 1, 0) == static_cast<ssize_t>(size);
}

} // namespace platform
