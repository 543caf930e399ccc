// Lets every load and store assume no alignment at all.

#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/IR/InstIterator.h>

namespace PlexJit {

namespace {

// Lowers the alignment of loads and stores in place. A smaller alignment only promises less, so
// the program's meaning stays the same. Other instructions that touch memory, such as `atomicrmw`
// or `memcpy` calls, keep theirs.
struct AlignToByteAccessPass : llvm::FunctionPass {
    static char ID;
    AlignToByteAccessPass() : FunctionPass(ID) {
        RegisterPass<AlignToByteAccessPass>("AlignToByteAccessPass", "AlignToByteAccess");
    }

    bool runOnFunction(llvm::Function &function) override {
        bool changed = false;
        const auto align = [&](auto *access) {
            // Has to be read before the alignment is overwritten. A function whose accesses all
            // stand at 1 already is reported as unchanged.
            changed |= access->getAlign() != 1;
            access->setAlignment(llvm::Align(1));
        };
        for (llvm::Instruction &instruction : llvm::instructions(function))
            if (auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction))
                align(load);
            else if (auto *store = llvm::dyn_cast<llvm::StoreInst>(&instruction))
                align(store);
        return changed;
    }
};

char AlignToByteAccessPass::ID = 0;

} // namespace

llvm::FunctionPass *createAlignToByteAccessPass(Builder *) {
    return new AlignToByteAccessPass;
}

} // namespace PlexJit
