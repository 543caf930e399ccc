#include "zqvfcl/LlvmStage.h"

#include "dxil_frontend/passes/LoweringReport.h"

#include <exception>
#include <new>

#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/DebugInfo.h>
#include <llvm/IR/DiagnosticHandler.h>
#include <llvm/IR/DiagnosticInfo.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/ErrorHandling.h>
#include <llvm/Support/ManagedStatic.h>

namespace {

void throwFatalError(void *, const char *reason, bool) {
    throw LlvmError(llvm::StringRef(reason).rtrim().str());
}

void throwBadAlloc(void *, const char *, bool) {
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

// Reads what a lazy module still lacks.
//
// LLVM ends this with a check of every module that has debug information of its own version. It prints what
// it finds, and takes a broken module for a fatal error. So such a module is checked before, in silence. If
// anything is wrong, another version makes LLVM drop the debug information instead of checking it.
llvm::Error readFunctions(llvm::Module &module) {
    constexpr const char *versionFlag = "Debug Info Version";
    if (llvm::getDebugMetadataVersionFromModule(module) != llvm::DEBUG_METADATA_VERSION)
        return module.materializeAll();
    for (llvm::Function &function : module)
        if (llvm::Error error = function.materialize())
            return error;
    bool hasBrokenDebugInfo = false;
    if (!llvm::verifyModule(module, nullptr, &hasBrokenDebugInfo) && !hasBrokenDebugInfo)
        return module.materializeAll();
    llvm::Metadata *version = module.getModuleFlag(versionFlag);
    const auto setVersion = [&](llvm::Metadata *value) {
        module.setModuleFlag(llvm::Module::Warning, versionFlag, value);
    };
    setVersion(
        llvm::ConstantAsMetadata::get(llvm::ConstantInt::get(module.getContext(), llvm::APInt(32, 0))));
    llvm::Error error = module.materializeAll();
    setVersion(version);
    return error;
}

} // namespace

void InstallLlvmErrorHandlers() {
    llvm::errs(); // made here, it outlives ShutDownLlvm
    llvm::install_fatal_error_handler(throwFatalError);
    llvm::install_bad_alloc_error_handler(throwBadAlloc);
}

void ShutDownLlvm() {
    llvm::errs().clear_error(); // it would end the process for a text that it couldn't write
    llvm::remove_fatal_error_handler();
    llvm::remove_bad_alloc_error_handler();
    llvm::llvm_shutdown();
}

LlvmStage::LlvmStage()
    : contents_(std::make_unique<Contents>()), uncaughtAtStart_(std::uncaught_exceptions()),
      failuresAtStart_(LlvmFailures()) {
    contents_->context.setDiagnosticHandler(std::make_unique<ErrorNoter>(contents_->hasFailed));
}

LlvmStage::~LlvmStage() {
    if (std::uncaught_exceptions() > uncaughtAtStart_ || LlvmFailures() != failuresAtStart_)
        static_cast<void>(contents_.release());
}

bool LlvmStage::parse(llvm::StringRef bitcode, llvm::StringRef name) {
    llvm::Expected<std::unique_ptr<llvm::Module>> module =
        llvm::getLazyBitcodeModule(llvm::MemoryBufferRef(bitcode, name), contents_->context);
    if (!module) {
        llvm::consumeError(module.takeError());
        return false;
    }
    contents_->module = std::move(*module);
    if (llvm::Error error = readFunctions(*contents_->module)) {
        llvm::consumeError(std::move(error));
        return false;
    }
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
