// Leaves loops over rows to the loop vectoriser.
#pragma once

#include <llvm/Analysis/LoopAnalysisManager.h>
#include <llvm/Transforms/Scalar/LoopPassManager.h>

namespace codegen {

// Stands in front of LLVM's complete unrolling. That is right for
//
//   for thread in 0 .. 63:
//     for k in 0 .. 15:
//       sum += numbers[thread + k]
//
// where the loop over threads is vectorised afterwards, and loads neighbours. It isn't for
//
//       sum += numbers[16 * thread + k]
//
// where the inner loop has the neighbours. That one stays a loop.
struct RowLoops : llvm::PassInfoMixin<RowLoops> {
    llvm::PreservedAnalyses run(llvm::Loop &loop, llvm::LoopAnalysisManager &,
                                llvm::LoopStandardAnalysisResults &analyses, llvm::LPMUpdater &);
};

} // namespace codegen
