/*
 * Decides for a whole function whether its vectors stay or are split into components. Where it
 * both loads and stores four-component vectors, LLVM's SLP vectoriser first tries to join the
 * arithmetic between them. If scalar float arithmetic remains, or the function has no such loads
 * and stores, the scalariser splits everything.
 */
#include "standins/codegen/buffer_vectors.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Operator.h>
#include <llvm/Support/CommandLine.h>
#include <llvm/Transforms/Scalar/Scalarizer.h>
#include <llvm/Transforms/Vectorize/SLPVectorizer.h>

namespace codegen {

namespace {

// Floats from a buffer of plain bytes are words at first.
bool loadsFourWords(const llvm::Instruction &instruction) {
    const auto *type = llvm::dyn_cast<llvm::FixedVectorType>(instruction.getType());
    return llvm::isa<llvm::LoadInst>(instruction) && type && type->getNumElements() == 4 &&
           type->getScalarSizeInBits() == 32;
}

// A store has no result, so the type of the stored value counts.
bool storesFourFloats(const llvm::Instruction &instruction) {
    const auto *store = llvm::dyn_cast<llvm::StoreInst>(&instruction);
    const auto *type =
        store ? llvm::dyn_cast<llvm::FixedVectorType>(store->getValueOperand()->getType()) : nullptr;
    return type && type->getNumElements() == 4 && type->getElementType()->isFloatTy();
}

// LLVM counts float phis among the operators too, but they compute nothing.
bool computesOneFloat(const llvm::Instruction &instruction) {
    return instruction.getType()->isFloatTy() && llvm::isa<llvm::FPMathOperator>(instruction) &&
           !llvm::isa<llvm::PHINode>(instruction);
}

} // namespace

BufferVectors::BufferVectors() {
    // The scalariser leaves loads and stores whole by default. The option holds for the whole
    // process.
    static_cast<llvm::cl::opt<bool> *>(llvm::cl::getRegisteredOptions()["scalarize-load-store"])
        ->setValue(true);
}

llvm::PreservedAnalyses BufferVectors::run(llvm::Function &function,
                                           llvm::FunctionAnalysisManager &analyses) {
    if (llvm::any_of(llvm::instructions(function), loadsFourWords) &&
        llvm::any_of(llvm::instructions(function), storesFourFloats)) {
        // The scalariser may ask for analyses again, so those that this step made stale are
        // dropped first.
        analyses.invalidate(function, llvm::SLPVectorizerPass().run(function, analyses));
        // In `o[i] = a[i] * 3` the four products become one and no scalar one is left, so the
        // vectors stay.
        if (llvm::none_of(llvm::instructions(function), computesOneFloat))
            return llvm::PreservedAnalyses::none();
    }
    return llvm::ScalarizerPass().run(function, analyses);
}

} // namespace codegen
