// Reads a buffer's descriptor once, in the kernel's first block, instead of in every thread:
//
//     pass_entry:                                        pass_entry:
//       br label %loop                                     %base = load i8*, i8** %descriptor
//     loop:                                         ->     br label %loop
//       br i1 %goesOn, label %work, label %next          loop:
//     work:                                                br i1 %goesOn, label %work, label %next
//       %base = load i8*, i8** %descriptor               work:
//
// Payload and descriptors can be read whether or not the shader gets there. What the pointers in descriptors
// lead to can't: a buffer that isn't used may be missing. Constants can, if a mask keeps the read inside.

#include "dxil_common/Dumps.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>

namespace PlexJit {

namespace {

struct HoistDescriptors : llvm::FunctionPass {
    static char ID;
    HoistDescriptors() : FunctionPass(ID) {
        RegisterPass<HoistDescriptors>("HoistDescriptors", "HoistDescriptors");
    }
    void getAnalysisUsage(llvm::AnalysisUsage &usage) const override { usage.setPreservesCFG(); }
    bool runOnFunction(llvm::Function &function) override;
};

char HoistDescriptors::ID = 0;

bool isMaskedRead(const llvm::Instruction &instruction) {
    const auto *call = llvm::dyn_cast<llvm::IntrinsicInst>(&instruction);
    return call && call->getIntrinsicID() == llvm::Intrinsic::masked_load;
}

bool isRead(const llvm::Instruction &instruction) {
    return llvm::isa<llvm::LoadInst>(instruction) || isMaskedRead(instruction);
}

// Moves the instruction and all that it is computed from, if that is nothing but payload and descriptors, or
// constants under a mask.
bool hoist(llvm::Instruction &instruction, llvm::BasicBlock &entry, bool isUnderMask = false) {
    if (instruction.getParent() == &entry)
        return true;
    if (isRead(instruction)) {
        if (!instruction.hasMetadata(llvm::LLVMContext::MD_invariant_load))
            return false;
        isUnderMask = isMaskedRead(instruction);
    } else if (llvm::isa<llvm::PHINode>(instruction) || !llvm::isSafeToSpeculativelyExecute(&instruction)) {
        return false;
    }
    // The shader may have computed another index, and tested it.
    const auto *element = llvm::dyn_cast<llvm::GetElementPtrInst>(&instruction);
    if (element && !element->hasAllConstantIndices())
        return false;
    for (llvm::Value *operand : instruction.operands()) {
        auto *before = llvm::dyn_cast<llvm::Instruction>(operand);
        const bool isBufferPointer =
            before && llvm::isa<llvm::LoadInst>(before) && before->getType()->isPointerTy();
        if (before && ((isBufferPointer && !isUnderMask) || !hoist(*before, entry, isUnderMask)))
            return false;
    }
    instruction.moveBefore(entry.getTerminator());
    return true;
}

bool HoistDescriptors::runOnFunction(llvm::Function &function) {
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function)))
        if (isRead(instruction))
            hoist(instruction, function.getEntryBlock());
    DumpFunctionIR(function, "hoistDescriptors");
    return true;
}

} // namespace

llvm::FunctionPass *createHoistDescriptorsPass() {
    return new HoistDescriptors;
}

} // namespace PlexJit
