#include "dxil_frontend/lowering/DefinedResults.h"

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/IndexRanges.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Transforms/Utils/PromoteMemToReg.h>

using llvm::Constant;
using llvm::Instruction;
using llvm::Value;

namespace {

void guardDivision(llvm::BinaryOperator &division) {
    llvm::IRBuilder<> builder(&division);
    division.replaceAllUsesWith(
        EmitDivision(builder, division.getOpcode(), division.getOperand(0), division.getOperand(1)));
    division.eraseFromParent();
}

// The amount counts modulo the width, which is a power of two.
void limitShift(llvm::BinaryOperator &shift) {
    const uint32_t width = shift.getType()->getScalarSizeInBits();
    if (llvm::isPowerOf2_32(width))
        shift.setOperand(1, llvm::IRBuilder<>(&shift).CreateAnd(shift.getOperand(1), width - 1));
}

void freezeResult(Instruction &instruction) {
    auto *frozen = new llvm::FreezeInst(&instruction);
    frozen->insertAfter(&instruction);
    instruction.replaceUsesWithIf(frozen, [=](const llvm::Use &use) { return use.getUser() != frozen; });
}

// An unoptimised shader has its variables in memory, where less is known of them. One that is made in a loop
// would take new stack in every round.
void promoteVariables(llvm::Function &function) {
    Instruction *const place = function.getEntryBlock().getTerminator();
    std::vector<llvm::AllocaInst *> variables;
    for (Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        auto *variable = llvm::dyn_cast<llvm::AllocaInst>(&instruction);
        if (!variable || !llvm::isa<Constant>(variable->getArraySize()))
            continue;
        if (variable->getParent() != place->getParent())
            variable->moveBefore(place);
        if (llvm::isAllocaPromotable(variable))
            variables.push_back(variable);
    }
    if (variables.empty())
        return;
    llvm::DominatorTree dominators(function);
    llvm::PromoteMemToReg(variables, dominators);
}

// A variable that has no value yet is 0. To LLVM it may be another number each time that it is read, even in
// a test and in the division that it guards.
void defineOperands(Instruction &instruction) {
    // To buffer operations it says that there is no such operand.
    const std::optional<DxilOpcode> operation = OperationOf(instruction);
    if (operation && !IsArithmetic(*operation))
        return;
    for (llvm::Use &operand : instruction.operands())
        if (llvm::isa<llvm::UndefValue>(operand))
            operand = Constant::getNullValue(operand->getType());
}

} // namespace

Value *EmitDivision(llvm::IRBuilder<> &builder, Instruction::BinaryOps operation, Value *dividend,
                    Value *divisor) {
    const bool isSigned = operation == Instruction::SDiv || operation == Instruction::SRem;
    llvm::Type *type = divisor->getType();
    Constant *allBits = Constant::getAllOnesValue(type);
    Value *isZero = builder.CreateIsNull(divisor);
    Value *isMinusOne = isSigned ? builder.CreateICmpEQ(divisor, allBits) : nullptr;
    Value *traps = isSigned ? builder.CreateOr(isZero, isMinusOne) : isZero;
    Value *result = builder.CreateBinOp(
        operation, dividend, builder.CreateSelect(traps, llvm::ConstantInt::get(type, 1), divisor));
    if (operation == Instruction::SDiv)
        result = builder.CreateSelect(isMinusOne, builder.CreateNeg(dividend), result);
    return builder.CreateSelect(isZero, allBits, result);
}

void DefineResults(llvm::Function &function) {
    promoteVariables(function);
    for (Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        defineOperands(instruction);
        switch (instruction.getOpcode()) {
        case Instruction::UDiv:
        case Instruction::SDiv:
        case Instruction::URem:
        case Instruction::SRem:
            guardDivision(llvm::cast<llvm::BinaryOperator>(instruction));
            break;
        case Instruction::Shl:
        case Instruction::LShr:
        case Instruction::AShr:
            limitShift(llvm::cast<llvm::BinaryOperator>(instruction));
            break;
        case Instruction::FPToUI: // of a number out of range
        case Instruction::FPToSI:
        case Instruction::Load: // of an element that isn't there, or was never written
            freezeResult(instruction);
            break;
        default:
            break;
        }
    }
    // Only now: of a division that isn't guarded LLVM believes that nobody divides by zero.
    LimitIndices(function);
}
