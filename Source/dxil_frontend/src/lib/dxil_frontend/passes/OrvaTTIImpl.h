// The cost model of the cores, and the simplification that rests on it.
#pragma once

#include <llvm/Analysis/TargetTransformInfo.h>

namespace llvm {
class Pass;
}

// What LLVM's passes ask about the cores' costs, in every function: LLVM's own answers for an unknown target,
// save that entry-mask markers aren't to be hoisted out of the arms of a branch.
llvm::TargetIRAnalysis createOrvaTargetAnalysis();

// LLVM's simplification of control flow, which by itself would hoist nothing out of the arms of a branch.
llvm::Pass *createSimplificationPass();
