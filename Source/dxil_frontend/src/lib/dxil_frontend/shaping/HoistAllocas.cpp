// Moves fixed-size locals out of the kernel's loops, to the end of its first block: an alloca in a loop would
// take new stack in every round.

#include "dxil_common/Dumps.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>

namespace PlexJit {

namespace {

struct HoistAllocas : llvm::FunctionPass {
    static char ID;
    explicit HoistAllocas(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<HoistAllocas>("HoistAllocas", "HoistAllocas");
    }
    void getAnalysisUsage(llvm::AnalysisUsage &usage) const override { usage.setPreservesCFG(); }
    bool runOnFunction(llvm::Function &function) override;
    void hoist(llvm::AllocaInst *alloca, llvm::Instruction *place);

    Builder *builder;
};

char HoistAllocas::ID = 0;

bool HoistAllocas::runOnFunction(llvm::Function &function) {
    const llvm::DominatorTree dominators(function);
    const llvm::LoopInfo loops(dominators);
    // The entry block has no predecessors, so it lies in no loop and its end dominates every other
    // reachable block. Inserting before the terminator also keeps the hoisted locals in the order
    // in which they are met.
    llvm::Instruction *place = function.getEntryBlock().getTerminator();
    // hoist erases the instruction at hand, so the range must have moved on before.
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        auto *alloca = llvm::dyn_cast<llvm::AllocaInst>(&instruction);
        // A size that isn't constant may be computed inside the loop, where it isn't available yet
        // in the first block.
        if (alloca && llvm::isa<llvm::ConstantInt>(alloca->getArraySize()) &&
            !Builder::IsTempAlloca(alloca) && loops.getLoopFor(alloca->getParent()))
            hoist(alloca, place);
    }
    DumpFunctionIR(function, "hoist");
    return true;
}

// All rounds share the one new slot, so a round that reads before it writes finds what the last
// round left.
void HoistAllocas::hoist(llvm::AllocaInst *alloca, llvm::Instruction *place) {
    builder->irBuilder->SetInsertPoint(place);
    llvm::AllocaInst *hoisted =
        builder->irBuilder->CreateAlloca(alloca->getAllocatedType(), alloca->getArraySize());
    const llvm::DataLayout &layout = alloca->getModule()->getDataLayout();
    // Never lowers an alignment: where the type prefers 16, an alloca aligned to 4 gets 16 and one
    // aligned to 64 keeps 64.
    hoisted->setAlignment(std::max(alloca->getAlign(), layout.getPrefTypeAlign(alloca->getAllocatedType())));
    // Must come before the erasing, as an instruction that still has uses can't be deleted.
    alloca->replaceAllUsesWith(hoisted);
    alloca->eraseFromParent();
}

} // namespace

llvm::FunctionPass *createHoistAllocasPass(Builder *builder) {
    return new HoistAllocas(builder);
}

} // namespace PlexJit
