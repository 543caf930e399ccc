// Makes the pass known to LLVM, once in a process. The registry keeps no record of its own for the pass to be
// made from: a pass of ours needs its builder, so only a factory can make one.
#pragma once

#include <llvm/PassInfo.h>
#include <llvm/PassRegistry.h>

namespace PlexJit {

template <typename Pass>
void RegisterPass(const char *argument, const char *name, bool isAnalysis = false) {
    static const bool registered = [=] {
        llvm::PassRegistry::getPassRegistry()->registerPass(
            *new llvm::PassInfo(name, argument, &Pass::ID, nullptr, false, isAnalysis), true);
        return true;
    }();
    static_cast<void>(registered);
}

} // namespace PlexJit
