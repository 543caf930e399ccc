// In the shader's language an integer division by zero gives a number, and both sides of `c ? a : b`, `a &&
// b` and `a || b` are worked out, whatever the side that doesn't count may be. To LLVM the one is a trap, and
// the other can spoil or crash what it has no part in.
#pragma once

#include <llvm/IR/Function.h>
#include <llvm/IR/IRBuilder.h>

// Makes the function safe by LLVM's rules: every instruction has some result, and arrays are used inside
// their bounds. Comes before anything optimises.
void DefineResults(llvm::Function &function);

// A quotient or a remainder, as the instruction gives it. By zero all of its bits are set; the smallest
// number by -1 is itself, without a remainder.
llvm::Value *EmitDivision(llvm::IRBuilder<> &builder, llvm::Instruction::BinaryOps operation,
                          llvm::Value *dividend, llvm::Value *divisor);
