// Keeps LLVM 14's loop vectoriser from changing what a loop computes, and from making it slow.
#pragma once

#include <llvm/IR/PassManager.h>

namespace codegen {

// Stands right before the vectoriser, needs loops in LLVM's simple form, and freezes what the vectoriser
// would misjudge:
//
//   found = phi [undef, before], [next, loop]    becomes    found = phi [freeze undef, before], [next, loop]
//   next = select k == wanted, value, found                 next = select k == wanted, value, found
//
// The vectoriser takes something for found if the result differs from the first value. An undefined one can
// differ from itself.
//
//   table[3 * k & 15]                            becomes    table[freeze(3 * k & 15)]
//
// The vectoriser reads as if the index never wrapped, and leaves loops with too many rounds for that as they
// are. But where the index starts at 0, it takes each step for 1. A variable that wraps, `j = (j & 255) + 3`,
// is misjudged alike.
//
//   i = first + k                                becomes    i = first + k, j = first + k
//   sum += i < count ? table[i] : 0                         sum += j < count ? table[i] : 0
//
// The vectoriser computes what an address is made of for each element by itself, wherever else it is used.
struct LoopGuards : llvm::PassInfoMixin<LoopGuards> {
    llvm::PreservedAnalyses run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses);
};

} // namespace codegen
