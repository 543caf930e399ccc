// Keeps LLVM 14's loop vectoriser from changing what a loop computes.
#pragma once

#include <llvm/IR/PassManager.h>

namespace codegen {

// Comes right before the vectoriser and holds, by `freeze`, what that misjudges:
//
//   found = phi [undef, before], [next, loop]        found = phi [freeze(undef), before], [next, loop]
//   next = select(k == wanted, value, found)         (the same)
//
// Something counts as found if the result differs from the first value. An undefined one can differ from
// itself.
//
//   table[3 * k & 15]                                table[freeze(3 * k & 15)]
//
// A loop that is short enough for an index not to wrap reads the table as if it didn't. But where an index
// starts at 0, the check of the loop's length takes every step for 1. So these read element by element.
struct LoopGuards : llvm::PassInfoMixin<LoopGuards> {
    llvm::PreservedAnalyses run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses);
};

} // namespace codegen
