// Takes back what the function's instructions promise too freely. The shaders' compilers mark nearly all of
// them `fast`, although shaders mask with infinities and test for NaN, and signed sums as never too large,
// although integers wrap. Doubles aren't rearranged either.
#pragma once

#include <llvm/IR/Function.h>

void RestrictFastMath(llvm::Function &function);
