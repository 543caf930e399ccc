// Checks a loop's accesses once, in front of it.
#pragma once

#include <llvm/IR/PassManager.h>

namespace codegen {

// A shader tests each access against its buffer's size:
//
//   for k in 0 .. 63:                                if start + 63 < size:
//     if start + k < size:                             for k in 0 .. 63:
//       sum += numbers[start + k]          ->            sum += numbers[start + k]
//                                                    else:
//                                                      the loop as it was
//
// Branches that are expected to go one way count as such tests. If their values have bounds that are known in
// front of the loop, the loop gets a copy without them. LLVM optimises that one much better.
struct CheckedLoops : llvm::PassInfoMixin<CheckedLoops> {
    llvm::PreservedAnalyses run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses);
};

} // namespace codegen
