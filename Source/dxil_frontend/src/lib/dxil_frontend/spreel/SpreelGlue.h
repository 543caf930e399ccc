// The small passes of which DXILSpreelLoweringPass is made.
#pragma once

#include <llvm/Pass.h>

namespace PlexJit {

// The passes over what the vectoriser gave back. An unsupported width clears the compile's own flag and
// `enableSpreel`.
llvm::ModulePass *createNoinlineMaskedIntrinsicsPass();
llvm::ModulePass *createSpreelInlineControlPass(llvm::Function *entry);
llvm::ModulePass *createSpreelAnalysisPass(llvm::Function *entry, bool *spreel);

} // namespace PlexJit
