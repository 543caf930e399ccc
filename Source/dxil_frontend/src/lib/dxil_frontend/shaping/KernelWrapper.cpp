// The frame around a kernel: BuilderWrapper keeps the builder with a list of passes (none of them asks for it
// yet), and KernelWrapper lets the kernel tell the loader that it is done, right before it returns.

#include "dxil_common/Payload.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

namespace llvm {

struct BuilderWrapper : ImmutablePass {
    static char ID;
    explicit BuilderWrapper(PlexJit::Builder *builder) : ImmutablePass(ID), builder(builder) {
        PlexJit::RegisterPass<BuilderWrapper>("builder-wrapper", "Builder Wrapper", true);
    }
    StringRef getPassName() const override { return "Builder Wrapper"; }

    PlexJit::Builder *builder;
};

char BuilderWrapper::ID = 0;

} // namespace llvm

namespace PlexJit {

namespace {

struct KernelWrapper : llvm::FunctionPass {
    static char ID;
    explicit KernelWrapper(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<KernelWrapper>("kernel-wrapper", "KernelWrapper");
    }

    bool runOnFunction(llvm::Function &function) override {
        llvm::GlobalVariable &payload = RequireGlobal(*function.getParent(), payloadName);
        llvm::BasicBlock *exit = RequireExitBlock(function, "kernel");
        llvm::IRBuilder<> &ir = *builder->irBuilder;
        ir.SetInsertPoint(exit->getTerminator());
        llvm::Value *flag = ir.CreateGEP(payload.getValueType(), &payload,
                                         builder->MakeIndexPair(0, completeField), "kernel_complete");
        ir.CreateStore(builder->ConstU32(1), flag);
        return true;
    }

    Builder *builder;
};

char KernelWrapper::ID = 0;

} // namespace

llvm::ImmutablePass *createBuilderWrapperPass(Builder *builder) {
    return new llvm::BuilderWrapper(builder);
}

llvm::FunctionPass *createKernelWrapperPass(Builder *builder) {
    return new KernelWrapper(builder);
}

} // namespace PlexJit
