// A call of a DXIL operation. Operand 0 is its number, the rest are its arguments. Whatever isn't as the
// operation wants it is a LoweringError.
#pragma once

#include "dxil_frontend/dxil/DxilOpcode.h"

#include <optional>

#include <llvm/IR/Constants.h>
#include <llvm/IR/Instructions.h>

// A constant operand of a call that may not have it. What isn't there or isn't constant has all bits set.
uint32_t NumberAt(const llvm::CallInst *call, unsigned index);

inline DxilOpcode OpcodeOf(const llvm::CallInst *call) {
    return static_cast<DxilOpcode>(NumberAt(call, 0));
}

// The operation that the instruction is a call of, if it is one.
std::optional<DxilOpcode> OperationOf(const llvm::Instruction &instruction);

// Whether the operation's result depends on nothing but its operands.
constexpr bool IsArithmetic(DxilOpcode opcode) {
    using enum DxilOpcode;
    return (FAbs <= opcode && opcode <= Dot4) ||
           (BitcastI16toF16 <= opcode && opcode <= LegacyDoubleToUInt32) ||
           (Dot2AddHalf <= opcode && opcode <= Dot4AddU8Packed);
}

// Comes first: the functions below and their callers rely on it. Operations that aren't lowered pass.
void CheckOperandCount(const llvm::CallInst *call, DxilOpcode opcode);

inline llvm::Value *Operand(const llvm::CallInst *call, unsigned index) {
    return call->getArgOperand(index);
}
// A place or an index: an i32.
llvm::Value *WordOperand(const llvm::CallInst *call, unsigned index);
// One that has to be known when the shader is compiled.
const llvm::ConstantInt *ConstantOperand(const llvm::CallInst *call, unsigned index);
uint32_t ConstantOperand(const llvm::CallInst *call, unsigned index, uint32_t largest);

// These operands have to be of one type, which is the result.
llvm::Type *CheckFloats(const llvm::CallInst *call, unsigned first, unsigned count);
llvm::Type *CheckIntegers(const llvm::CallInst *call, unsigned first, unsigned count);

// Puts the value in the place of the call's result.
void ReplaceResult(llvm::CallInst *call, llvm::Value *value);
