// The cost analysis: which values the barrier pass had better compute again than keep.
#pragma once

#include <cstdint>

#include <llvm/ADT/DenseMap.h>
#include <llvm/Pass.h>

namespace llvm {
class PassRegistry;
class Value;
} // namespace llvm

namespace PlexJit {

// What each instruction of a function would cost to compute again, from the tree of values that it is built
// from: every value in the tree counts -1, once. The barrier pass compares the costs, as unsigned numbers,
// with KNOB_MAX_SPILL_OPT_COST, so only a very large limit makes any value cheap.
struct Cost : llvm::FunctionPass {
    static char ID;
    Cost();
    void getAnalysisUsage(llvm::AnalysisUsage &usage) const override { usage.setPreservesCFG(); }
    bool runOnFunction(llvm::Function &function) override;
    int32_t ComputeCost(const llvm::Value *value) const;

    llvm::DenseMap<const llvm::Value *, int32_t> costs;
};

void initializeCostPass(llvm::PassRegistry &registry);

} // namespace PlexJit
