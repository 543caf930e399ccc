/*
 * Rewrites extractions of integers that aren't whole bytes wide into a shift and a mask on a
 * larger word of the same vector. UndoSmallElements first collects the extractions of a function,
 * then undo handles them one by one, with viewAs supplying the vector in its new type. An
 * extraction that doesn't fit the pattern is left alone.
 */
#include "dxil_common/SmallElements.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/ValueHandle.h>
#include <llvm/Transforms/Utils/Local.h>

namespace PlexJit {

namespace {

// The same bytes in another type. Null for a vector that is no view of something else: comparisons, for
// instance, give elements of one bit that are right as they are.
llvm::Value *viewAs(llvm::Type *type, llvm::Value *vector) {
    // The new cast stands where the old one does, so it comes before each use of the old.
    if (auto *cast = llvm::dyn_cast<llvm::BitCastInst>(vector))
        return llvm::IRBuilder<>(cast).CreateBitCast(cast->getOperand(0), type);
    auto *load = llvm::dyn_cast<llvm::LoadInst>(vector);
    // Volatile and atomic loads are left out, because this adds a second load of the same memory.
    if (!load || !load->isSimple())
        return nullptr;
    llvm::IRBuilder<> builder(load);
    llvm::Value *address =
        builder.CreateBitCast(load->getPointerOperand(), type->getPointerTo(load->getPointerAddressSpace()));
    // Placed directly before the old load, so it reads the same contents. It keeps the old
    // alignment, since the address promises no more than that, whatever the new type would prefer.
    llvm::LoadInst *whole = builder.CreateAlignedLoad(type, address, load->getAlign());
    whole->copyMetadata(*load);
    return whole;
}

void undo(llvm::ExtractElementInst &element) {
    const auto *type = llvm::dyn_cast<llvm::FixedVectorType>(element.getVectorOperandType());
    const auto *index = llvm::dyn_cast<llvm::ConstantInt>(element.getIndexOperand());
    if (!type || !index || !type->getElementType()->isIntegerTy() || type->getScalarSizeInBits() % 8 == 0)
        return;
    const unsigned width = type->getScalarSizeInBits(), size = width * type->getNumElements();
    // Words of 32 bits if they divide the vector evenly and no element straddles two of them;
    // otherwise the whole vector is one word. A <64 x i2> becomes <4 x i32>, a <8 x i1> one i8.
    const unsigned wordWidth = size % 32 == 0 && 32 % width == 0 ? 32 : size;
    llvm::IRBuilder<> builder(&element);
    llvm::Value *vector = element.getVectorOperand();
    llvm::Value *words =
        viewAs(llvm::FixedVectorType::get(builder.getIntNTy(wordWidth), size / wordWidth), vector);
    if (!words)
        return;
    // Element 17 of a <64 x i2> starts at bit 34: word 1, shifted right by 2.
    const uint64_t bit = index->getZExtValue() * width;
    llvm::Value *bits =
        builder.CreateLShr(builder.CreateExtractElement(words, bit / wordWidth), bit % wordWidth);
    // A mask rather than a narrow value, from which the next pass would make small elements once more.
    for (llvm::User *user : llvm::make_early_inc_range(element.users()))
        if (auto *wide = llvm::dyn_cast<llvm::ZExtInst>(user)) {
            builder.SetInsertPoint(wide);
            llvm::Value *value = builder.CreateZExtOrTrunc(bits, wide->getType());
            wide->replaceAllUsesWith(builder.CreateAnd(
                value, llvm::APInt::getLowBitsSet(value->getType()->getIntegerBitWidth(), width)));
            wide->eraseFromParent();
        }
    // Users other than zero extensions still need the narrow type.
    if (!element.use_empty()) {
        builder.SetInsertPoint(&element);
        element.replaceAllUsesWith(builder.CreateTrunc(bits, element.getType()));
    }
    // Also removes the old cast or load once its last extraction is gone.
    llvm::RecursivelyDeleteTriviallyDeadInstructions(&element);
}

} // namespace

void UndoSmallElements(llvm::Module &module) {
    for (llvm::Function &function : module) {
        // Collected beforehand because undo adds and erases instructions. A handle turns null if
        // its instruction is deleted along with an earlier one.
        std::vector<llvm::WeakTrackingVH> elements;
        for (llvm::Instruction &instruction : llvm::instructions(function))
            if (llvm::isa<llvm::ExtractElementInst>(instruction))
                elements.emplace_back(&instruction);
        for (llvm::Value *element : elements)
            if (element)
                undo(*llvm::cast<llvm::ExtractElementInst>(element));
    }
}

} // namespace PlexJit
