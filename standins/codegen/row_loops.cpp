#include "standins/codegen/row_loops.h"

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/ScalarEvolutionExpressions.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Transforms/Utils/LoopUtils.h>

namespace codegen {

namespace {

constexpr unsigned fewestRounds = 16; // that the vectoriser cares for

// From one of the loop's rounds to the next. Null if that varies.
const llvm::SCEV *stepOf(const llvm::SCEV *address, const llvm::Loop &loop,
                         llvm::ScalarEvolution &evolution) {
    if (evolution.isLoopInvariant(address, &loop))
        return evolution.getZero(evolution.getEffectiveSCEVType(address->getType()));
    const auto *count = llvm::dyn_cast<llvm::SCEVAddRecExpr>(address);
    return count && count->getLoop() == &loop ? count->getStepRecurrence(evolution) : nullptr;
}

bool readsRows(const llvm::Loop &loop, llvm::ScalarEvolution &evolution) {
    bool found = false;
    for (const llvm::BasicBlock *block : loop.blocks())
        for (const llvm::Instruction &instruction : *block) {
            if (!instruction.mayReadOrWriteMemory())
                continue;
            const auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction);
            if (!load)
                return false;
            const llvm::SCEV *address =
                evolution.getSCEV(const_cast<llvm::Value *>(load->getPointerOperand()));
            const llvm::SCEV *step = stepOf(address, loop, evolution);
            const llvm::SCEV *size =
                evolution.getSizeOfExpr(evolution.getEffectiveSCEVType(address->getType()), load->getType());
            if (!step || (!step->isZero() && step != size))
                return false;
            const auto *count = llvm::dyn_cast<llvm::SCEVAddRecExpr>(address);
            found |= count && stepOf(count->getStart(), *loop.getParentLoop(), evolution) != size;
        }
    return found;
}

} // namespace

llvm::PreservedAnalyses RowLoops::run(llvm::Loop &loop, llvm::LoopAnalysisManager &,
                                      llvm::LoopStandardAnalysisResults &analyses, llvm::LPMUpdater &) {
    if (loop.isInnermost() && loop.getParentLoop() &&
        analyses.SE.getSmallConstantTripCount(&loop) >= fewestRounds && readsRows(loop, analyses.SE))
        llvm::addStringMetadataToLoop(&loop, "llvm.loop.unroll.disable", 1);
    return llvm::PreservedAnalyses::all();
}

} // namespace codegen
