/*
 * Helpers for passes that put new control flow around a function: they find its return, move it to
 * another block, and turn a missing global, a missing return or an oversized frame into an
 * exception.
 */
#include "dxil_frontend/shaping/KernelFrame.h"

#include "dxil_frontend/shaping/Uniform.h"

#include <limits>
#include <stdexcept>

namespace PlexJit {

llvm::BasicBlock *RequireExitBlock(llvm::Function &function, const char *what) {
    // Searches from the back, so of several returning blocks the last in the function's layout is
    // taken. Blocks still without a terminator are passed over.
    for (llvm::BasicBlock &block : llvm::reverse(function))
        if (llvm::isa_and_nonnull<llvm::ReturnInst>(block.getTerminator()))
            return &block;
    throw std::runtime_error(std::string("the ") + what + " \"" + function.getName().str() +
                             "\" never returns");
}

// newExit must not have a terminator yet. Linking next to newExit is left to the caller.
void MoveReturn(Builder &builder, llvm::BasicBlock *exit, llvm::BasicBlock *next, llvm::BasicBlock *newExit,
                llvm::Value *value) {
    llvm::IRBuilder<> &ir = *builder.irBuilder;
    ir.SetInsertPoint(newExit);
    if (value)
        ir.CreateRet(value);
    else
        ir.CreateRetVoid();
    llvm::Instruction *oldReturn = exit->getTerminator();
    ir.SetInsertPoint(oldReturn);
    llvm::BranchInst *branch = ir.CreateBr(next);
    // The mark is read from the old return, which therefore has to live until here.
    if (IsUniform(oldReturn))
        MarkUniform(branch);
    oldReturn->eraseFromParent();
}

llvm::GlobalVariable &RequireGlobal(const llvm::Module &module, llvm::StringRef name) {
    if (llvm::GlobalVariable *global = module.getGlobalVariable(name))
        return *global;
    throw std::runtime_error("the module has no global \"" + name.str() + "\"");
}

uint32_t RequireAddressable(uint64_t size) {
    // 4294967295 still passes; one more would be cut to 0 by the cast.
    if (size > std::numeric_limits<uint32_t>::max())
        throw std::runtime_error("a thread group keeps more than 4 GB across its barriers");
    return static_cast<uint32_t>(size);
}

} // namespace PlexJit
