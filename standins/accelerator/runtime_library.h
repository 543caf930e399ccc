// What the C library is to a kernel that was never linked.
#pragma once

#include <string_view>

namespace accelerator {

// The function that compiled kernels call by that name, for 32-bit pointers; null if there is none.
void *findRuntimeFunction(std::string_view name);

} // namespace accelerator
