#include "standins/codegen/extremes.h"

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Transforms/Utils/LoopUtils.h>
#include <llvm/Transforms/Vectorize/LoopVectorize.h>

namespace codegen {

namespace {

void setOnlyNumbers(llvm::Instruction &operation, bool value) {
    operation.setHasNoNaNs(value);
    operation.setHasNoSignedZeros(value);
}

// The loop's own ones.
bool markExtremes(llvm::Loop &loop) {
    bool found = false;
    for (llvm::PHINode &phi : loop.getHeader()->phis()) {
        auto *next =
            loop.getLoopLatch()
                ? llvm::dyn_cast<llvm::IntrinsicInst>(phi.getIncomingValueForBlock(loop.getLoopLatch()))
                : nullptr;
        if (!next || !llvm::is_contained(next->args(), &phi) ||
            (next->getIntrinsicID() != llvm::Intrinsic::maxnum &&
             next->getIntrinsicID() != llvm::Intrinsic::minnum) ||
            next->hasNoNaNs())
            continue;
        setOnlyNumbers(*next, true);
        found = true;
    }
    return found;
}

} // namespace

llvm::PreservedAnalyses Extremes::run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses) {
    bool found = false;
    for (llvm::Loop *loop : analyses.getResult<llvm::LoopAnalysis>(function).getLoopsInPreorder())
        if (loop->isInnermost() && markExtremes(*loop)) {
            llvm::addStringMetadataToLoop(loop, "llvm.loop.interleave.count", 1);
            found = true;
        }
    if (!found)
        return llvm::PreservedAnalyses::all();
    llvm::PreservedAnalyses preserved = llvm::LoopVectorizePass().run(function, analyses);
    for (llvm::Instruction &instruction : llvm::instructions(function))
        if (auto *operation = llvm::dyn_cast<llvm::IntrinsicInst>(&instruction))
            switch (operation->getIntrinsicID()) {
            case llvm::Intrinsic::maxnum:
            case llvm::Intrinsic::minnum:
            case llvm::Intrinsic::vector_reduce_fmax:
            case llvm::Intrinsic::vector_reduce_fmin:
                setOnlyNumbers(*operation, false);
                break;
            default:
                break;
            }
    return preserved;
}

} // namespace codegen
