/*
 * Puts each added pass into LLVM's own manager and, while dumping is on, a printer pass right
 * behind it that writes the IR into a string held by a `Dump`. The strings become files when
 * `dumps_` is destroyed, which comes before the base class deletes its passes. Both constructors
 * hand the library information straight to the base class, ahead of all other passes.
 */
#include "dxil_frontend/passes/OrvaPassManager.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/DumpDirectories.h"
#include "dxil_common/Dumps.h"

#include <fstream>

#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/Function.h>

// Members are initialised in the order of their declaration, so `text_` exists before `stream_` is
// bound to it.
Dump::Dump(std::string path) : path_(std::move(path)), stream_(text_) {}

Dump::~Dump() {
    stream_.flush();
    std::ofstream(path_, std::ios::binary) << text_;
}

PassDumps::PassDumps(std::string subject, uint64_t dumpNumber)
    : subject_(std::move(subject)), dumpNumber_(dumpNumber) {}

llvm::Pass *PassDumps::printerFor(llvm::Pass *pass) {
    if (!PlexJit::compilerOptions.shaderDumpEnable || pass->getAsImmutablePass())
        return nullptr;
    // Passes without a printer take no number. The third dump of compile 7 of a module starts with
    // "_Module_2_7_".
    const std::string name = "_" + subject_ + "_" + std::to_string(dumps_.size()) + "_" +
                             std::to_string(dumpNumber_) + "_" + pass->getPassName().str() + ".ll";
    // The printer keeps a reference to the stream, so each `Dump` lives on the heap, where it
    // stays put when the vector grows.
    dumps_.push_back(std::make_unique<Dump>((GetProcessDumpDir(true) / name).string()));
    return pass->createPrinterPass(dumps_.back()->stream(), "");
}

namespace {

// The manager may delete the pass it is given, if it holds that analysis already.
template <typename Manager>
void addWithDump(Manager &manager, PassDumps &dumps, llvm::Pass *pass) {
    llvm::Pass *printer = dumps.printerFor(pass);
    // The qualified name bypasses the virtual call, which would come back to our own `add` and
    // recurse without end.
    manager.Manager::add(pass);
    if (printer)
        manager.Manager::add(printer);
}

// A shader may call its own functions, variables and entry like those of the C library. LLVM would take them
// for these.
llvm::Pass *noLibraryFunctions() {
    llvm::TargetLibraryInfoImpl none;
    none.disableAllFunctions();
    return new llvm::TargetLibraryInfoWrapperPass(none);
}

} // namespace

OrvaFunctionPassManager::OrvaFunctionPassManager(uint64_t dumpNumber, llvm::Function &function)
    : FunctionPassManager(function.getParent()),
      dumps_(PlexJit::SafeFileName(function.getName()), dumpNumber) {
    llvm::legacy::FunctionPassManager::add(noLibraryFunctions());
}

void OrvaFunctionPassManager::add(llvm::Pass *pass) {
    addWithDump<llvm::legacy::FunctionPassManager>(*this, dumps_, pass);
}

OrvaModulePassManager::OrvaModulePassManager(uint64_t dumpNumber) : dumps_("Module", dumpNumber) {
    llvm::legacy::PassManager::add(noLibraryFunctions());
}

void OrvaModulePassManager::add(llvm::Pass *pass) {
    addWithDump<llvm::legacy::PassManager>(*this, dumps_, pass);
}
