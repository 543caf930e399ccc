/*
 * Gives each instruction of a function a negative number whose size follows the tree of operands
 * behind it. One walk over the function stores the results, and a later computation that meets a
 * stored value adds its number instead of going down again.
 */
#include "dxil_frontend/shaping/Cost.h"

#include "dxil_frontend/passes/PassRegistration.h"

#include <llvm/ADT/SmallPtrSet.h>
#include <llvm/IR/InstIterator.h>

namespace PlexJit {

char Cost::ID = 0;

Cost::Cost() : FunctionPass(ID) {
    initializeCostPass(*llvm::PassRegistry::getPassRegistry());
}

void initializeCostPass(llvm::PassRegistry &) {
    RegisterPass<Cost>("Cost", "Cost");
}

bool Cost::runOnFunction(llvm::Function &function) {
    for (const llvm::Instruction &instruction : llvm::instructions(function))
        costs[&instruction] = ComputeCost(&instruction);
    return false;
}

// Depth first, operands in their order: a value met again counts nothing, so the order decides which stored
// costs are used.
int32_t Cost::ComputeCost(const llvm::Value *value) const {
    llvm::SmallPtrSet<const llvm::Value *, 16> visited;
    llvm::SmallVector<const llvm::Value *, 16> pending{value};
    uint32_t sum = 0;
    while (!pending.empty()) {
        const llvm::Value *next = pending.pop_back_val();
        if (!visited.insert(next).second)
            continue;
        if (const auto known = costs.find(next); known != costs.end()) {
            sum += static_cast<uint32_t>(known->second);
            continue;
        }
        // Wraps below zero, which unsigned numbers may: an add of two arguments ends as -3, and
        // its product with itself as -1 - 3 = -4.
        --sum;
        if (const auto *instruction = llvm::dyn_cast<llvm::Instruction>(next))
            for (const llvm::Use &operand : llvm::reverse(instruction->operands()))
                pending.push_back(operand);
    }
    return static_cast<int32_t>(sum);
}

} // namespace PlexJit
