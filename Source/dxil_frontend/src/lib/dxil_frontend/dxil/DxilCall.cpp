/*
 * Checks a DXIL call before it is lowered and hands out its operands, with messages that name the
 * operation, the operand and the types. CheckOperandCount compares the call with a table of
 * counts; after that the getters fetch by index without a bound check of their own, so an index
 * has to lie within the call's count. Misfits are thrown as LoweringErrors, except in NumberAt and
 * OperationOf, which have an answer for calls of any shape.
 */
#include "dxil_frontend/dxil/DxilCall.h"

#include "dxil_frontend/passes/LoweringReport.h"

#include <algorithm>

#include <llvm/Support/raw_ostream.h>

namespace {

struct OperandCount {
    DxilOpcode first, last;
    unsigned count; // the operation's number included
};

using enum DxilOpcode;
// Counts include operand 0: FMax has two arguments and so 3, Dot4 has two vectors of four and so
// 9.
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
static_assert(std::ranges::is_sorted(operandCounts, {}, &OperandCount::last),
              "rows that are out of order aren't found");

// Messages name the operation by its number, since a wrong number is the usual reason for wrong operands.
std::string operationName(const llvm::CallInst *call) {
    // The cast demands a constant operand 0, so a message can be made only for a call whose number
    // is known.
    return "operation " + std::to_string(llvm::cast<llvm::ConstantInt>(Operand(call, 0))->getZExtValue());
}

std::string operandName(const llvm::CallInst *call, unsigned index) {
    return "operand " + std::to_string(index) + " of " + operationName(call);
}

std::string typeName(const llvm::Type *type) {
    std::string name;
    llvm::raw_string_ostream stream(name);
    // The last argument leaves out the body of a named struct and keeps its name.
    type->print(stream, false, true);
    return stream.str();
}

[[noreturn]] void refuseType(const llvm::CallInst *call, unsigned index, const std::string &expected) {
    throw LoweringError(operandName(call, index) + " is " + typeName(Operand(call, index)->getType()) +
                        " instead of " + expected);
}

} // namespace

// A constant above 32 bits is capped, not cut: an i64 of 0x100000005 gives 0xFFFFFFFF and can't
// pass for 5.
uint32_t NumberAt(const llvm::CallInst *call, unsigned index) {
    const auto *constant =
        index < call->arg_size() ? llvm::dyn_cast<llvm::ConstantInt>(call->getArgOperand(index)) : nullptr;
    return static_cast<uint32_t>(constant ? constant->getLimitedValue(UINT32_MAX) : UINT32_MAX);
}

// Indirect calls have no callee and give nothing. A dx.op call without a constant number still
// gives an opcode, the one cast from 0xFFFFFFFF.
std::optional<DxilOpcode> OperationOf(const llvm::Instruction &instruction) {
    const auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction);
    const llvm::Function *callee = call ? call->getCalledFunction() : nullptr;
    return callee && callee->getName().startswith("dx.op") ? std::optional(OpcodeOf(call)) : std::nullopt;
}

void CheckOperandCount(const llvm::CallInst *call, DxilOpcode opcode) {
    // Finds the first row whose last isn't below the opcode. The rows leave gaps, hence the test
    // of first: an opcode between CBufferLoadLegacy and BufferLoad lands on BufferLoad's row, is
    // below its first and passes.
    const auto *found = std::ranges::lower_bound(operandCounts, opcode, {}, &OperandCount::last);
    if (found != std::end(operandCounts) && found->first <= opcode && found->count != call->arg_size())
        throw LoweringError(operationName(call) + " has " + std::to_string(call->arg_size()) +
                            " operands instead of " + std::to_string(found->count) + ", its number included");
}

llvm::Value *WordOperand(const llvm::CallInst *call, unsigned index) {
    llvm::Value *operand = Operand(call, index);
    if (!operand->getType()->isIntegerTy(32))
        refuseType(call, index, "i32");
    return operand;
}

const llvm::ConstantInt *ConstantOperand(const llvm::CallInst *call, unsigned index) {
    if (const auto *constant = llvm::dyn_cast<llvm::ConstantInt>(Operand(call, index)))
        return constant;
    throw LoweringError(operandName(call, index) + " isn't a constant");
}

// The bound is inclusive and the comparison unsigned, so an i32 of -1 counts as 0xFFFFFFFF.
uint32_t ConstantOperand(const llvm::CallInst *call, unsigned index, uint32_t largest) {
    const llvm::APInt &value = ConstantOperand(call, index)->getValue();
    if (value.ugt(largest))
        throw LoweringError(operandName(call, index) + " is above " + std::to_string(largest));
    return static_cast<uint32_t>(value.getZExtValue());
}

namespace {

// Compares with the first operand, not with the neighbour: for float, float, half starting at 1
// the message blames operand 3. A count of 1 compares nothing.
llvm::Type *checkSameType(const llvm::CallInst *call, unsigned first, unsigned count) {
    llvm::Type *type = Operand(call, first)->getType();
    for (unsigned i = first + 1; i < first + count; ++i)
        if (Operand(call, i)->getType() != type)
            refuseType(call, i, typeName(type));
    return type;
}

} // namespace

// Half, float and double all pass, vectors don't. A caller that needs one width has to check the
// returned type.
llvm::Type *CheckFloats(const llvm::CallInst *call, unsigned first, unsigned count) {
    if (!Operand(call, first)->getType()->isFloatingPointTy())
        refuseType(call, first, "a floating-point number");
    return checkSameType(call, first, count);
}

llvm::Type *CheckIntegers(const llvm::CallInst *call, unsigned first, unsigned count) {
    if (!Operand(call, first)->getType()->isIntegerTy())
        refuseType(call, first, "an integer");
    return checkSameType(call, first, count);
}

void ReplaceResult(llvm::CallInst *call, llvm::Value *value) {
    if (value->getType() != call->getType())
        throw LoweringError("the result of " + operationName(call) + " is " + typeName(call->getType()) +
                            " instead of " + typeName(value->getType()));
    call->replaceAllUsesWith(value);
}
