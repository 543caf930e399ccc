// How a compile fails: what is thrown and reported, and where it is caught.
#pragma once

#include <source_location>
#include <stdexcept>
#include <string>

#include <llvm/ADT/STLExtras.h>
#include <llvm/IR/Module.h>

// A shader that can't be compiled, and why. Nothing that was made of it is of use.
struct LoweringError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// LLVM gave up in the middle of its work. It cleans nothing up: values can still be linked to handles on the
// dead part of the stack, so what it worked on can't even be destroyed.
struct LlvmError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Reports a broken condition, or an unsupported case when there is no condition, and goes on: only for what
// leaves the code right.
void ReportLowering(const char *function, llvm::StringRef condition, llvm::StringRef note,
                    std::source_location place = std::source_location::current());

// Reports it and fails the compile.
[[noreturn]] void FailLowering(const char *function, llvm::StringRef condition, llvm::StringRef note,
                               std::source_location place = std::source_location::current());

// Does a module pass's work and keeps what it throws as the reason of the failure, since LLVM's pass managers
// let no exception through. After a failure the module holds no code, unless LLVM itself failed.
void RunGuarded(llvm::Module &module, std::string &failure, llvm::function_ref<void()> work);

// How often LLVM itself has failed there, on this thread. What it worked on then is beyond use.
unsigned LlvmFailures();
