// Vectorises loops that look for the smallest or the largest number.
#pragma once

#include <llvm/IR/PassManager.h>

namespace codegen {

//     most = max(most, numbers[k])
//
// A shader's max and min leave out what isn't a number, and so do LLVM's. But its loop vectoriser takes them
// only where there is none. In the code that it makes they still leave it out, as long as one vector is
// enough, so they are marked for it alone.
struct Extremes : llvm::PassInfoMixin<Extremes> {
    llvm::PreservedAnalyses run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses);
};

} // namespace codegen
