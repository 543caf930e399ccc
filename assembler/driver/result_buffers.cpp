/*
 * Keeps the results of all threads in one list under a mutex; since list nodes don't move, a
 * pointer handed out holds until the list is cleared.
 */
#include "assembler/driver/result_buffers.h"

#include <list>
#include <mutex>

namespace {

std::mutex mutex;
std::list<std::string> buffers;

} // namespace

const char *storeResultBuffer(std::string bytes) {
    // Allocated before the lock is taken; the splice only relinks the node.
    std::list<std::string> added;
    const std::string &stored = added.emplace_back(std::move(bytes));
    const std::lock_guard lock(mutex);
    buffers.splice(buffers.end(), added);
    return stored.empty() ? nullptr : stored.data();
}

void clearResultBuffers() {
    // Declared before the lock, so the strings are freed after it is released.
    std::list<std::string> released;
    const std::lock_guard lock(mutex);
    released.swap(buffers);
}
