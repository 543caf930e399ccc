// Keeps reads whose values don't count inside their buffers and arrays.
#pragma once

#include <llvm/IR/Function.h>

void GuardConditionalReads(llvm::Function &function);
