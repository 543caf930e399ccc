// Keeps reads of buffers whose values don't count inside their buffers.
#pragma once

#include <llvm/IR/Function.h>

void GuardConditionalReads(llvm::Function &function);
