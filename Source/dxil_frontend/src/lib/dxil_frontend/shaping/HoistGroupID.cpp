// Reads the thread group's identifier before a loop instead of in every round. The lowering marks its loads
// with "HoistMe"; each goes to the end of the predecessor that dominates its block.

#include "dxil_common/Dumps.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/IR/CFG.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>

namespace PlexJit {

namespace {

struct HoistGroupID : llvm::FunctionPass {
    static char ID;
    explicit HoistGroupID(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<HoistGroupID>("HoistGroupID", "HoistGroupID");
    }
    void getAnalysisUsage(llvm::AnalysisUsage &usage) const override { usage.setPreservesCFG(); }
    bool runOnFunction(llvm::Function &function) override;

    Builder *builder;
};

char HoistGroupID::ID = 0;

bool HoistGroupID::runOnFunction(llvm::Function &function) {
    const llvm::DominatorTree dominators(function);
    const llvm::LoopInfo loops(dominators);
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction);
        if (!load || !load->getMetadata(hoistMe) || !loops.getLoopFor(load->getParent()))
            continue;
        llvm::BasicBlock *target = nullptr;
        for (llvm::BasicBlock *predecessor : llvm::predecessors(load->getParent()))
            if (dominators.properlyDominates(predecessor, load->getParent()))
                target = predecessor;
        // Where two paths merge there is none, and the address may be computed only in this block.
        auto *address = llvm::dyn_cast<llvm::Instruction>(load->getPointerOperand());
        if (!target || (address && !dominators.dominates(address, target->getTerminator())))
            continue;
        load->setMetadata(hoistMe, nullptr);
        builder->irBuilder->SetInsertPoint(target->getTerminator());
        load->replaceAllUsesWith(builder->Load(load->getPointerOperand()));
    }
    DumpFunctionIR(function, "hoistGID");
    return true;
}

} // namespace

llvm::FunctionPass *createHoistGroupIDPass(Builder *builder) {
    return new HoistGroupID(builder);
}

} // namespace PlexJit
