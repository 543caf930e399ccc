// What every tool needs to return something: memory for it, and the mark of an export.
#pragma once

#include <list>
#include <mutex>
#include <string>

namespace native {

// What a tool has returned: it stays until the tool's release entry is called.
class Results {
public:
    const std::string &keep(std::string result) {
        std::lock_guard guard(lock_);
        return results_.emplace_back(std::move(result));
    }
    void release() {
        std::lock_guard guard(lock_);
        results_.clear();
    }

private:
    std::mutex lock_;
    std::list<std::string> results_;
};

} // namespace native

#define TOOL_EXPORT extern "C" __attribute__((visibility("default")))
