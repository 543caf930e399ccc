// Leaves a function one return, which the loops of the later passes are built around:
//
//     a: ret i32 1                  a: br label %single_return
//     b: ret i32 2         ->       b: br label %single_return
//                                   single_return: %returns_phi = phi i32 [1, %a], [2, %b]
//                                                  ret i32 %returns_phi
//
// What all returns carried as "is_uniform" the new ones carry too.

#include "dxil_common/Dumps.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/shaping/Uniform.h"

namespace PlexJit {

namespace {

struct SingleReturn : llvm::FunctionPass {
    static char ID;
    explicit SingleReturn(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<SingleReturn>("SingleReturn", "SingleReturn");
    }
    bool runOnFunction(llvm::Function &function) override;

    Builder *builder;
};

char SingleReturn::ID = 0;

bool SingleReturn::runOnFunction(llvm::Function &function) {
    std::vector<llvm::ReturnInst *> returns;
    for (llvm::BasicBlock &block : function)
        if (auto *ret = llvm::dyn_cast_or_null<llvm::ReturnInst>(block.getTerminator()))
            returns.push_back(ret);
    if (returns.size() == 1)
        return false;

    llvm::IRBuilder<> &ir = *builder->irBuilder;
    auto *last = llvm::BasicBlock::Create(function.getContext(), "single_return", &function);
    llvm::PHINode *phi = nullptr;
    bool uniform = false;
    if (!function.getReturnType()->isVoidTy()) {
        ir.SetInsertPoint(last);
        phi = ir.CreatePHI(function.getReturnType(), returns.size(), "returns_phi");
        uniform = llvm::all_of(returns, IsUniform);
    }
    for (llvm::ReturnInst *ret : returns) {
        if (phi)
            phi->addIncoming(ret->getReturnValue(), ret->getParent());
        ir.SetInsertPoint(ret);
        llvm::BranchInst *branch = ir.CreateBr(last);
        ret->eraseFromParent();
        if (uniform)
            MarkUniform(branch);
    }
    ir.SetInsertPoint(last);
    llvm::ReturnInst *ret = phi ? ir.CreateRet(phi) : ir.CreateRetVoid();
    if (uniform) {
        MarkUniform(phi);
        MarkUniform(ret);
    }
    DumpFunctionIR(function, "single_return");
    return true;
}

} // namespace

llvm::FunctionPass *createSingleReturnPass(Builder *builder) {
    return new SingleReturn(builder);
}

} // namespace PlexJit
