// Sets LLVM up for as long as a tool is loaded.
#pragma once

#include <stdexcept>

#include <llvm/Support/ErrorHandling.h>
#include <llvm/Support/ManagedStatic.h>

namespace native {

// A tool's own copy of LLVM, from loading the tool to unloading it: its fatal errors fail the call and not
// the host.
struct LlvmLife {
    LlvmLife() {
        llvm::install_fatal_error_handler(
            [](void *, const char *reason, bool) { throw std::runtime_error(reason); });
    }
    ~LlvmLife() { llvm::llvm_shutdown(); }
};

} // namespace native
