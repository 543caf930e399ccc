#include "dxil_frontend/dxil/DxilCall.h"

#include "dxil_frontend/passes/LoweringReport.h"

#include <algorithm>

namespace {

struct OperandCount {
    DxilOpcode first, last;
    unsigned count; // the operation's number included
};

using enum DxilOpcode;
constexpr OperandCount operandCounts[] = {
    {TempRegLoad, TempRegLoad, 2},
    {TempRegStore, TempRegStore, 3},
    {MinPrecXRegLoad, MinPrecXRegLoad, 4},
    {MinPrecXRegStore, MinPrecXRegStore, 5},
    {FAbs, FirstbitSHi, 2},
    {FMax, USubb, 3},
    {Fmad, Ubfe, 4},
    {Bfi, Bfi, 5},
    {Dot2, Dot2, 5},
    {Dot3, Dot3, 7},
    {Dot4, Dot4, 9},
    {CreateHandle, CreateHandle, 5},
    {CBufferLoad, CBufferLoad, 4},
    {CBufferLoadLegacy, CBufferLoadLegacy, 3},
    {BufferLoad, BufferLoad, 4},
    {BufferStore, BufferStore, 9},
    {BufferUpdateCounter, BufferUpdateCounter, 3},
    {GetDimensions, GetDimensions, 3},
    {AtomicBinOp, AtomicBinOp, 7},
    {Barrier, Barrier, 2},
    {ThreadId, ThreadIdInGroup, 2},
    {FlattenedThreadIdInGroup, FlattenedThreadIdInGroup, 1},
    {BitcastI16toF16, LegacyDoubleToUInt32, 2},
    {RawBufferLoad, RawBufferLoad, 6},
    {RawBufferStore, RawBufferStore, 10},
    {Dot2AddHalf, Dot2AddHalf, 6},
    {Dot4AddI8Packed, Dot4AddU8Packed, 4},
};

} // namespace

uint32_t NumberAt(const llvm::CallInst *call, unsigned index) {
    const auto *constant =
        index < call->arg_size() ? llvm::dyn_cast<llvm::ConstantInt>(call->getArgOperand(index)) : nullptr;
    return static_cast<uint32_t>(constant ? constant->getLimitedValue(UINT32_MAX) : UINT32_MAX);
}

void CheckOperandCount(const llvm::CallInst *call, DxilOpcode opcode) {
    const auto *found = std::ranges::lower_bound(operandCounts, opcode, {}, &OperandCount::last);
    if (found != std::end(operandCounts) && found->first <= opcode && found->count != call->arg_size())
        throw LoweringError(std::to_string(call->arg_size()) + " operands instead of " +
                            std::to_string(found->count));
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

uint32_t ConstantOperand(const llvm::CallInst *call, unsigned index, uint32_t largest) {
    const llvm::APInt &value = ConstantOperand(call, index)->getValue();
    if (value.ugt(largest))
        throw LoweringError("operand " + std::to_string(index) + " is out of range");
    return static_cast<uint32_t>(value.getZExtValue());
}

namespace {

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

void ReplaceResult(llvm::CallInst *call, llvm::Value *value) {
    if (value->getType() != call->getType())
        throw LoweringError("the result has a wrong type");
    call->replaceAllUsesWith(value);
}
