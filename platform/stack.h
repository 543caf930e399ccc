// Room for deep recursion on a host's small threads.
#pragma once

#include <cstddef>
#include <functional>

namespace platform {

// Calls the function on this thread, but on a stack of its own. The system gives memory only to the part that
// is used. An exception that the function throws comes out here. Throws std::bad_alloc, without a call, if
// there is no room for the stack.
void callOnStack(size_t size, const std::function<void()> &function);

} // namespace platform
