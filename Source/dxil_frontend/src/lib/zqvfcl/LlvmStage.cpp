#include "zqvfcl/LlvmStage.h"

#include "dxil_frontend/LoweringReport.h"

#include <exception>
#include <new>

#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/DiagnosticHandler.h>
#include <llvm/IR/DiagnosticInfo.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/ErrorHandling.h>
#include <llvm/Support/ManagedStatic.h>

namespace {

// Errors thrown through LLVM's frames on this thread, whoever caught them.
thread_local unsigned thrownThroughLlvm = 0;

void throwFatalError(void *, const char *reason, bool) {
    ++thrownThroughLlvm;
    throw LlvmError(llvm::StringRef(reason).rtrim().str());
}

void throwBadAlloc(void *, const char *, bool) {
    ++thrownThroughLlvm;
    throw std::bad_alloc();
}

struct ErrorNoter : llvm::DiagnosticHandler {
    explicit ErrorNoter(bool &hasFailed) : hasFailed(hasFailed) {}

    // True: LLVM neither prints it nor ends the process.
    bool handleDiagnostics(const llvm::DiagnosticInfo &info) override {
        if (info.getSeverity() == llvm::DS_Error)
            hasFailed = true;
        return true;
    }

    bool &hasFailed;
};

} // namespace

void InstallLlvmErrorHandlers() {
    llvm::install_fatal_error_handler(throwFatalError);
    llvm::install_bad_alloc_error_handler(throwBadAlloc);
}

void ShutDownLlvm() {
    llvm::remove_fatal_error_handler();
    llvm::remove_bad_alloc_error_handler();
    llvm::llvm_shutdown();
}

LlvmStage::LlvmStage()
    : contents_(std::make_unique<Contents>()), uncaughtAtStart_(std::uncaught_exceptions()),
      thrownAtStart_(thrownThroughLlvm) {
    contents_->context.setDiagnosticHandler(std::make_unique<ErrorNoter>(contents_->hasFailed));
}

LlvmStage::~LlvmStage() {
    if (std::uncaught_exceptions() > uncaughtAtStart_ || thrownThroughLlvm != thrownAtStart_)
        static_cast<void>(contents_.release());
}

bool LlvmStage::parse(llvm::StringRef bitcode, llvm::StringRef name) {
    llvm::Expected<std::unique_ptr<llvm::Module>> module =
        llvm::parseBitcodeFile(llvm::MemoryBufferRef(bitcode, name), contents_->context);
    if (!module) {
        llvm::consumeError(module.takeError());
        return false;
    }
    contents_->module = std::move(*module);
    return !hasFailed();
}

bool LlvmStage::verify() {
    return !llvm::verifyModule(module());
}

void LlvmStage::run(llvm::Pass *pass) {
    contents_->passes.add(pass);
    contents_->passes.run(module());
}

void LlvmStage::writeBitcode(llvm::SmallVectorImpl<char> &output) {
    llvm::raw_svector_ostream stream(output);
    llvm::WriteBitcodeToFile(module(), stream);
}
