// Holds a module while LLVM works on it, and keeps its errors from the host.
#pragma once

#include <memory>

#include <llvm/ADT/StringRef.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

// LLVM ends the process when it gives up. Once this was called, it throws a std::runtime_error instead.
void InstallLlvmErrorHandlers();
// Ends that, and releases what LLVM keeps for the whole process. Nobody may use LLVM afterwards.
void ShutDownLlvm();

// One module and what works on it. Everything LLVM reports as an error ends up here instead of ending the
// process.
//
// An error thrown through LLVM's frames skips their clean-up: values can still be linked to handles on the
// dead part of the stack, and destroying them would write there. After such an error the module is left alone
// for ever.
class LlvmStage {
public:
    LlvmStage();
    LlvmStage(const LlvmStage &) = delete;
    LlvmStage &operator=(const LlvmStage &) = delete;
    ~LlvmStage();

    // False when the bytes aren't bitcode. They are only read during the call. The name identifies the
    // module.
    bool parse(llvm::StringRef bitcode, llvm::StringRef name = "");
    llvm::Module &module() { return *contents_->module; }
    // Whether the module is sound.
    bool verify();
    // Takes the pass over, runs it, and keeps it to the end, so that it can be asked for its outcome. Once.
    void run(llvm::Pass *pass);
    void writeBitcode(llvm::SmallVectorImpl<char> &output);

    // Whether LLVM has reported an error on the way.
    bool hasFailed() const { return contents_->hasFailed; }

private:
    struct Contents {
        bool hasFailed = false;
        llvm::LLVMContext context;
        std::unique_ptr<llvm::Module> module;
        llvm::legacy::PassManager passes;
    };

    std::unique_ptr<Contents> contents_;
    const int uncaughtAtStart_;
    const unsigned failuresAtStart_;
};
