// Keeps reads whose values don't count inside their buffers and arrays.
#pragma once

#include <llvm/IR/Function.h>

void GuardConditionalReads(llvm::Function &function);

// Whether the pointer leads to an element of an array that may be any, even one outside.
bool HasVariableIndex(const llvm::Value *pointer);
