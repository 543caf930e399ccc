// An integer division by zero is a number in the shader's language, and so is whatever else is computed
// beside the part of `c ? a : b`, `a && b` or `a || b` that counts. To LLVM the one is a trap, and the other
// may spoil what it has no part in.
#pragma once

#include <llvm/IR/Function.h>
#include <llvm/IR/IRBuilder.h>

// Gives each instruction of the function that may have no result some number. Comes before anything
// optimises.
void DefineResults(llvm::Function &function);

// A quotient or a remainder, as the instruction gives it. By zero all of its bits are set; the smallest
// number by -1 is itself, without a remainder.
llvm::Value *EmitDivision(llvm::IRBuilder<> &builder, llvm::Instruction::BinaryOps operation,
                          llvm::Value *dividend, llvm::Value *divisor);
