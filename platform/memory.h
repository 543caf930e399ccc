#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

// Copies memory of this process that may not exist: false if it can't be read.
bool readMemory(uint64_t address, void *target, size_t size);

} // namespace platform
