/*
 * Answers LLVM's cost questions from a struct built on LLVM's default implementation, with one
 * answer replaced, and creates the control flow simplification that asks for it.
 */
#include "dxil_frontend/passes/OrvaTTIImpl.h"

#include "dxil_common/Markers.h"

#include <llvm/Analysis/TargetTransformInfoImpl.h>
#include <llvm/IR/Module.h>
#include <llvm/Transforms/Scalar.h>
#include <llvm/Transforms/Utils/SimplifyCFGOptions.h>

namespace {

struct OrvaTTIImpl : llvm::TargetTransformInfoImplCRTPBase<OrvaTTIImpl> {
    explicit OrvaTTIImpl(const llvm::DataLayout &layout) : TargetTransformInfoImplCRTPBase(layout) {}

    bool isProfitableToHoist(llvm::Instruction *instruction) const {
        // The method isn't virtual: `TargetTransformInfo` wraps the concrete struct and calls it
        // by its type, so the signature has to match the base's.
        return !PlexJit::IsCallOf(instruction, PlexJit::marker::entryMask);
    }
};

} // namespace

llvm::TargetIRAnalysis createOrvaTargetAnalysis() {
    return llvm::TargetIRAnalysis([](const llvm::Function &function) {
        return llvm::TargetTransformInfo(OrvaTTIImpl(function.getParent()->getDataLayout()));
    });
}

llvm::Pass *createSimplificationPass() {
    return llvm::createCFGSimplificationPass(llvm::SimplifyCFGOptions().hoistCommonInsts(true));
}
