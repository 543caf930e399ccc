/*
 * Clears the function-wide promises first, then those of each instruction, changing no operands
 * and no order.
 */
#include "dxil_frontend/lowering/FastMath.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Operator.h>

void RestrictFastMath(llvm::Function &function) {
    function.removeFnAttr("no-infs-fp-math");
    function.removeFnAttr("no-nans-fp-math");
    for (llvm::Instruction &instruction : llvm::instructions(function)) {
        // Drops nsw, nuw and exact, and inbounds of address computations.
        instruction.dropPoisonGeneratingFlags();
        if (instruction.isBinaryOp() && instruction.getType()->isDoubleTy())
            instruction.copyFastMathFlags(llvm::FastMathFlags());
    }
}
