// Reads a buffer's descriptor once, in the kernel's first block, instead of in every thread:
//
//     pass_entry:                                        pass_entry:
//       br label %loop                                     %base = load i8*, i8** %descriptor,
//       !invariant.load
//     loop:                                         ->     br label %loop
//       br i1 %goesOn, label %work, label %next          loop:
//     work:                                                br i1 %goesOn, label %work, label %next
//       %base = load i8*, i8** %descriptor, !invariant.load
//
// Payload and descriptors can be read whether or not the shader gets there. What the pointers in descriptors
// lead to can't: a buffer that isn't used may be missing.

#include "dxil_common/Dumps.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/IR/InstIterator.h>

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

bool isBufferPointer(const llvm::Value *value) {
    return llvm::isa<llvm::LoadInst>(value) && value->getType()->isPointerTy();
}

// Moves the instruction and all that it is computed from, if that is nothing but payload and descriptors.
bool hoist(llvm::Instruction &instruction, llvm::BasicBlock &entry) {
    if (instruction.getParent() == &entry)
        return true;
    const bool isMovable = llvm::isa<llvm::LoadInst>(instruction)
                               ? instruction.hasMetadata(llvm::LLVMContext::MD_invariant_load)
                               : llvm::isa<llvm::CastInst, llvm::GetElementPtrInst>(instruction) ||
                                     instruction.isShift() ||
                                     instruction.getOpcode() == llvm::Instruction::Add ||
                                     instruction.getOpcode() == llvm::Instruction::Mul;
    if (!isMovable)
        return false;
    // The shader may have computed another index, and tested it.
    const auto *element = llvm::dyn_cast<llvm::GetElementPtrInst>(&instruction);
    if (element && !element->hasAllConstantIndices())
        return false;
    for (llvm::Value *operand : instruction.operands())
        if (auto *before = llvm::dyn_cast<llvm::Instruction>(operand);
            before && (isBufferPointer(before) || !hoist(*before, entry)))
            return false;
    instruction.moveBefore(entry.getTerminator());
    return true;
}

bool HoistDescriptors::runOnFunction(llvm::Function &function) {
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function)))
        if (llvm::isa<llvm::LoadInst>(instruction))
            hoist(instruction, function.getEntryBlock());
    DumpFunctionIR(function, "hoistDescriptors");
    return true;
}

} // namespace

llvm::FunctionPass *createHoistDescriptorsPass() {
    return new HoistDescriptors;
}

} // namespace PlexJit
