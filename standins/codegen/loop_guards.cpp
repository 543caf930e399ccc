#include "standins/codegen/loop_guards.h"

#include <llvm/ADT/SmallPtrSet.h>
#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/ScalarEvolutionExpressions.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Transforms/Utils/LoopUtils.h>

#include <vector>

namespace codegen {

namespace {

// Whether the value counts in even steps only as long as a narrower number doesn't wrap, and LLVM's check for
// that is the wrong one.
bool isCheckedWrongly(llvm::Value *value, const llvm::Loop &loop, llvm::ScalarEvolution &evolution) {
    llvm::SmallPtrSet<const llvm::SCEVPredicate *, 4> assumptions;
    if (!evolution.isSCEVable(value->getType()) ||
        !evolution.convertSCEVToAddRecWithPredicates(evolution.getSCEV(value), &loop, assumptions))
        return false;
    return llvm::any_of(assumptions, [&](const llvm::SCEVPredicate *assumption) {
        const auto *wrap = llvm::dyn_cast<llvm::SCEVWrapPredicate>(assumption);
        if (!wrap || !(wrap->getFlags() & llvm::SCEVWrapPredicate::IncrementNUSW))
            return false;
        const auto *count = llvm::cast<llvm::SCEVAddRecExpr>(wrap->getExpr());
        const llvm::SCEV *step = count->getStepRecurrence(evolution);
        return count->getStart()->isZero() && !step->isOne() && evolution.isKnownPositive(step);
    });
}

bool guard(llvm::Loop &loop, llvm::ScalarEvolution &evolution) {
    llvm::BasicBlock *before = loop.getLoopPreheader(), *latch = loop.getLoopLatch();
    if (!before || !latch)
        return false;
    std::vector<std::pair<llvm::Use *, llvm::Instruction *>> found; // and where to freeze it
    for (llvm::PHINode &phi : loop.getHeader()->phis()) {
        llvm::Use &first = phi.getOperandUse(phi.getBasicBlockIndex(before));
        llvm::Use &next = phi.getOperandUse(phi.getBasicBlockIndex(latch));
        if (llvm::isa<llvm::SelectInst, llvm::PHINode>(next) &&
            !llvm::isGuaranteedNotToBeUndefOrPoison(first))
            found.emplace_back(&first, before->getTerminator());
        if (isCheckedWrongly(&phi, loop, evolution))
            found.emplace_back(&next, latch->getTerminator());
    }
    for (llvm::BasicBlock *block : loop.blocks())
        for (llvm::Instruction &instruction : *block)
            if (auto *address = llvm::dyn_cast<llvm::GetElementPtrInst>(&instruction))
                for (llvm::Use &index : address->indices())
                    if (isCheckedWrongly(index, loop, evolution))
                        found.emplace_back(&index, address);
    // Only now, since the analysis doesn't see the changes.
    for (const auto &[use, place] : found)
        use->set(new llvm::FreezeInst(*use, "", place));
    return !found.empty();
}

// Whether a copy has the same value. Floats may be rounded in another way.
bool isRepeatable(const llvm::Instruction &instruction) {
    return !llvm::isa<llvm::PHINode, llvm::AllocaInst, llvm::FreezeInst, llvm::FPMathOperator>(instruction) &&
           !instruction.mayReadOrWriteMemory();
}

// Makes copies for all other uses of the numbers that a block's addresses are computed from.
bool separateAddresses(llvm::BasicBlock &block) {
    llvm::SmallPtrSet<const llvm::Value *, 16> addresses;
    const auto isElsewhere = [&](const llvm::Use &use) {
        return !addresses.contains(use.getUser()) && llvm::getLoadStorePointerOperand(use.getUser()) != use;
    };
    bool changed = false;
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::reverse(block))) {
        if (const llvm::Value *address = llvm::getLoadStorePointerOperand(&instruction))
            addresses.insert(address);
        if (!addresses.contains(&instruction) || !isRepeatable(instruction))
            continue;
        if (llvm::any_of(instruction.uses(), isElsewhere)) {
            llvm::Instruction *copy = instruction.clone();
            copy->insertBefore(&instruction);
            instruction.replaceUsesWithIf(copy, isElsewhere);
            changed = true;
        }
        addresses.insert(instruction.value_op_begin(), instruction.value_op_end());
    }
    return changed;
}

// The vectoriser compares each access with each other one.
bool hasManyAccesses(const llvm::Loop &loop) {
    constexpr unsigned many = 250;
    unsigned accesses = 0;
    for (const llvm::BasicBlock *block : loop.blocks())
        accesses +=
            llvm::count_if(*block, [](const llvm::Instruction &one) { return one.mayReadOrWriteMemory(); });
    return accesses > many;
}

} // namespace

llvm::PreservedAnalyses LoopGuards::run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses) {
    auto &evolution = analyses.getResult<llvm::ScalarEvolutionAnalysis>(function);
    std::vector<llvm::Loop *> innermost;
    bool changed = false;
    for (llvm::Loop *loop : analyses.getResult<llvm::LoopAnalysis>(function).getLoopsInPreorder())
        if (!loop->isInnermost())
            continue;
        else if (hasManyAccesses(*loop))
            llvm::addStringMetadataToLoop(loop, "llvm.loop.vectorize.enable", 0);
        else
            innermost.push_back(loop);
    for (llvm::Loop *loop : innermost)
        changed |= guard(*loop, evolution);
    for (llvm::Loop *loop : innermost)
        for (llvm::BasicBlock *block : loop->blocks())
            changed |= separateAddresses(*block);
    if (!changed)
        return llvm::PreservedAnalyses::all();
    llvm::PreservedAnalyses preserved;
    preserved.preserveSet<llvm::CFGAnalyses>();
    return preserved;
}

} // namespace codegen
