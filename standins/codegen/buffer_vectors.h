// Chooses what becomes of the vectors that a shader loads and stores.
#pragma once

#include <llvm/IR/PassManager.h>

namespace codegen {

// LLVM's loop vectoriser refuses loops with loads and stores of vectors, so it gets them component by
// component. But where a thread does the same with all four floats of a vector, `o[i] = a[i] * 3`, they are
// quicker as they are.
struct BufferVectors : llvm::PassInfoMixin<BufferVectors> {
    BufferVectors();
    llvm::PreservedAnalyses run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses);
};

} // namespace codegen
