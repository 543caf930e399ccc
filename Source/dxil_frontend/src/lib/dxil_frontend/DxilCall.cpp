/*
 * Reads the operands of a DXIL call for the code that lowers it, and puts the lowered value in the
 * call's place. The readers go through Operand, so a missing index is refused before a type or a
 * value is looked at, and what doesn't fit ends in a LoweringError.
 */
#include "dxil_frontend/DxilCall.h"

#include "dxil_frontend/LoweringReport.h"

llvm::Value *Operand(const llvm::CallInst *call, unsigned index) {
    if (index >= call->arg_size())
        throw LoweringError("operand " + std::to_string(index) + " is missing");
    return call->getArgOperand(index);
}

llvm::Value *WordOperand(const llvm::CallInst *call, unsigned index) {
    llvm::Value *operand = Operand(call, index);
    if (!operand->getType()->isIntegerTy(32))
        throw LoweringError("operands of a wrong type");
    return operand;
}

const llvm::ConstantInt *ConstantOperand(const llvm::CallInst *call, unsigned index) {
    if (const auto *constant = llvm::dyn_cast<llvm::ConstantInt>(Operand(call, index)))
        return constant;
    throw LoweringError("operand " + std::to_string(index) + " isn't a constant");
}

// The constant is compared before it is narrowed: with largest 3, an i64 of 0x100000001 is refused
// instead of being read as 1.
uint32_t ConstantOperand(const llvm::CallInst *call, unsigned index, uint32_t largest) {
    const llvm::APInt &value = ConstantOperand(call, index)->getValue();
    if (value.ugt(largest))
        throw LoweringError("operand " + std::to_string(index) + " is out of range");
    return static_cast<uint32_t>(value.getZExtValue());
}

namespace {

// The caller judges the kind of the first operand only. The others have to be of the identical
// type, which extends the verdict to them.
llvm::Type *checkTypes(const llvm::CallInst *call, unsigned first, unsigned count, bool isRightKind) {
    llvm::Type *type = Operand(call, first)->getType();
    for (unsigned i = first + 1; i < first + count; ++i)
        isRightKind = isRightKind && Operand(call, i)->getType() == type;
    if (!isRightKind)
        throw LoweringError("operands of a wrong type");
    return type;
}

} // namespace

llvm::Type *CheckFloats(const llvm::CallInst *call, unsigned first, unsigned count) {
    return checkTypes(call, first, count, Operand(call, first)->getType()->isFloatingPointTy());
}

llvm::Type *CheckIntegers(const llvm::CallInst *call, unsigned first, unsigned count) {
    return checkTypes(call, first, count, Operand(call, first)->getType()->isIntegerTy());
}

// LLVM wants both types equal here. The call itself stays in its block, without uses.
void ReplaceResult(llvm::CallInst *call, llvm::Value *value) {
    if (value->getType() != call->getType())
        throw LoweringError("the result has a wrong type");
    call->replaceAllUsesWith(value);
}
