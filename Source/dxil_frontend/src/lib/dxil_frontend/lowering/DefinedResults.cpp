#include "dxil_frontend/lowering/DefinedResults.h"

#include "dxil_frontend/lowering/ConditionalReads.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/KnownBits.h>

using llvm::Constant;
using llvm::Instruction;
using llvm::Value;

namespace {

bool isNeverZero(Value *value, const Instruction *place, const llvm::DataLayout &layout) {
    Constant *zero = Constant::getNullValue(value->getType());
    return llvm::isKnownNonZero(value, layout) ||
           llvm::isImpliedByDomCondition(llvm::CmpInst::ICMP_NE, value, zero, place, layout)
               .getValueOr(false);
}

bool isNeverMinusOne(Value *value, const llvm::DataLayout &layout) {
    return !llvm::computeKnownBits(value, layout).Zero.isZero();
}

void guardDivision(llvm::BinaryOperator &division) {
    llvm::IRBuilder<> builder(&division);
    division.replaceAllUsesWith(
        EmitDivision(builder, division.getOpcode(), division.getOperand(0), division.getOperand(1)));
    division.eraseFromParent();
}

// The amount counts modulo the width, which is a power of two.
void limitShift(llvm::BinaryOperator &shift, const llvm::DataLayout &layout) {
    const uint32_t width = shift.getType()->getScalarSizeInBits();
    Value *amount = shift.getOperand(1);
    if (llvm::isPowerOf2_32(width) && llvm::computeKnownBits(amount, layout).getMaxValue().uge(width))
        shift.setOperand(1, llvm::IRBuilder<>(&shift).CreateAnd(amount, width - 1));
}

void freezeResult(Instruction &instruction) {
    auto *frozen = new llvm::FreezeInst(&instruction);
    frozen->insertAfter(&instruction);
    instruction.replaceUsesWithIf(frozen, [=](const llvm::Use &use) { return use.getUser() != frozen; });
}

// A variable that has no value yet is 0. To LLVM it may be another number each time that it is read, even in
// a test and in the division that it guards.
void defineOperands(Instruction &instruction) {
    if (llvm::isa<llvm::CallBase, llvm::InsertValueInst>(instruction))
        return; // in these it says that there is no such operand
    for (llvm::Use &operand : instruction.operands())
        if (llvm::isa<llvm::UndefValue>(operand))
            operand = Constant::getNullValue(operand->getType());
}

} // namespace

Value *EmitDivision(llvm::IRBuilder<> &builder, Instruction::BinaryOps operation, Value *dividend,
                    Value *divisor) {
    const llvm::DataLayout &layout = builder.GetInsertBlock()->getModule()->getDataLayout();
    const bool isSigned = operation == Instruction::SDiv || operation == Instruction::SRem;
    if (isNeverZero(divisor, &*builder.GetInsertPoint(), layout) &&
        (!isSigned || isNeverMinusOne(divisor, layout)))
        return builder.CreateBinOp(operation, dividend, divisor);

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
    const llvm::DataLayout &layout = function.getParent()->getDataLayout();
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
            limitShift(llvm::cast<llvm::BinaryOperator>(instruction), layout);
            break;
        case Instruction::FPToUI:
        case Instruction::FPToSI:
            freezeResult(instruction);
            break;
        case Instruction::Alloca:
            if (llvm::Type *type = llvm::cast<llvm::AllocaInst>(instruction).getAllocatedType();
                type->isSingleValueType())
                (new llvm::StoreInst(Constant::getNullValue(type), &instruction, instruction.getNextNode()));
            break;
        case Instruction::Load:
            if (HasVariableIndex(instruction.getOperand(0)))
                freezeResult(instruction);
            break;
        default:
            break;
        }
    }
}
