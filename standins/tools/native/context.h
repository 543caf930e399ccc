// Keeps the errors that LLVM reports inside a tool from ending the host.
#pragma once

#include <stdexcept>
#include <string>

#include <llvm/IR/DiagnosticHandler.h>
#include <llvm/IR/DiagnosticInfo.h>
#include <llvm/IR/DiagnosticPrinter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/Support/raw_ostream.h>

namespace native {

// LLVM's context for one call of a tool. It keeps the first error, which LLVM would print before it ends the
// process.
class Context {
public:
    Context() { context_.setDiagnosticHandler(std::make_unique<Handler>(error_)); }

    operator llvm::LLVMContext &() { return context_; }
    // Throws std::runtime_error if LLVM has reported an error.
    void check() const {
        if (!error_.empty())
            throw std::runtime_error(error_);
    }

private:
    struct Handler : llvm::DiagnosticHandler {
        explicit Handler(std::string &error) : error(error) {}
        bool handleDiagnostics(const llvm::DiagnosticInfo &info) override {
            if (info.getSeverity() == llvm::DS_Error && error.empty()) {
                llvm::raw_string_ostream stream(error);
                llvm::DiagnosticPrinterRawOStream printer(stream);
                info.print(printer);
            }
            return true;
        }
        std::string &error;
    };

    std::string error_;
    llvm::LLVMContext context_;
};

} // namespace native
