#include "dxil_frontend/lowering/FastMath.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Operator.h>

void RestrictFastMath(llvm::Function &function) {
    function.removeFnAttr("no-infs-fp-math");
    function.removeFnAttr("no-nans-fp-math");
    for (llvm::Instruction &instruction : llvm::instructions(function)) {
        if (!llvm::isa<llvm::FPMathOperator>(instruction))
            continue;
        instruction.setHasNoInfs(false);
        instruction.setHasNoNaNs(false);
        if (instruction.isBinaryOp() && instruction.getType()->isDoubleTy())
            instruction.copyFastMathFlags(llvm::FastMathFlags());
    }
}
