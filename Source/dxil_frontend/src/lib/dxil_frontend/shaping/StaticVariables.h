// Finds a shader's static variables, for the pass that gives them to the threads and for the vectoriser's.
#pragma once

#include <vector>

#include <llvm/IR/GlobalVariable.h>
#include <llvm/IR/Module.h>

namespace PlexJit {

// The globals that each thread changes for itself: HLSL's `static` variables, as far as anything writes to
// them.
std::vector<llvm::GlobalVariable *> FindStaticVariables(llvm::Module &module);

} // namespace PlexJit
