// Keeps accesses to arrays and tables inside. The shader's language leaves the value open that lies outside,
// but both sides of `i < 16 ? table[i] : 0` are worked out.
#pragma once

#include <llvm/IR/Function.h>

// Where a variable index may be too large, as far as loops, conditions and the threads' places in their group
// tell, the last element is taken.
void LimitIndices(llvm::Function &function);
