#include "shape.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/KernelShaping.h"

#include <llvm/IR/LegacyPassManager.h>
#include <llvm/Transforms/InstCombine/InstCombine.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/AlwaysInliner.h>
#include <llvm/Transforms/Scalar.h>
#include <llvm/Transforms/Utils/SimplifyCFGOptions.h>

using namespace PlexJit;

namespace {

llvm::FunctionPass *simplifyControlFlow() {
    return llvm::createCFGSimplificationPass(llvm::SimplifyCFGOptions().hoistCommonInsts(true));
}

void shapeThreadFunction(Builder &builder, llvm::Function &function) {
    llvm::legacy::FunctionPassManager passes(function.getParent());
    passes.add(createBuilderWrapperPass(&builder));
    passes.add(llvm::createSROAPass());
    passes.add(llvm::createAggressiveDCEPass());
    passes.add(createSingleReturnPass(&builder));
    passes.add(createWarpsPass(&builder, 5));
    passes.add(createAllocaToGlobalContextPass(&builder));
    passes.add(createSpillBufferPass(&builder));
    passes.add(llvm::createInstructionCombiningPass());
    passes.add(llvm::createIndVarSimplifyPass());
    passes.add(simplifyControlFlow());
    passes.add(createHoistGroupIDPass(&builder));
    passes.add(createWarpLoweringPass(&builder, true));
    passes.doInitialization();
    passes.run(function);
    passes.doFinalization();
}

void inlineContinuations(llvm::Module &module, const llvm::Function &entry) {
    for (llvm::Function &function : module)
        if (IsContinuation(function, entry)) {
            function.addFnAttr(llvm::Attribute::AlwaysInline);
            function.setLinkage(llvm::GlobalValue::InternalLinkage);
        }
    llvm::legacy::PassManager passes;
    passes.add(llvm::createAlwaysInlinerLegacyPass());
    passes.add(llvm::createInstructionCombiningPass());
    passes.add(llvm::createEarlyCSEPass());
    passes.add(simplifyControlFlow());
    passes.add(llvm::createGlobalDCEPass());
    passes.run(module);
}

} // namespace

void shapeKernel(llvm::Module &module) {
    llvm::Function &entry = *module.getFunction("main");
    JitContext context(&module, 1, "", 4);
    BuilderOrva builder(&context);

    llvm::legacy::PassManager barriers;
    barriers.add(createUnexternGlobalsPass());
    barriers.add(llvm::createSROAPass());
    if (compilerOptions.useSplitBarriers) {
        barriers.add(createSplitBarriersPass(&builder, &entry));
        barriers.add(createSizeWarpSpillBufferPass(&builder));
    } else {
        barriers.add(createBarriersPass(&builder, &entry));
    }
    barriers.run(module);

    const bool hasBarriers = GetNamedMetadataInt(module, moduleNumber::hasBarriers);
    for (llvm::Function &function : module)
        if (hasBarriers ? IsContinuation(function, entry) : &function == &entry)
            shapeThreadFunction(builder, function);
    for (llvm::GlobalVariable &global : module.globals())
        if (global.getAddressSpace() == 3)
            global.setLinkage(llvm::GlobalValue::InternalLinkage);
    inlineContinuations(module, entry);

    llvm::legacy::FunctionPassManager frame(&module);
    frame.add(createGroupDispatcherLoopPass(&builder));
    if (!hasBarriers)
        frame.add(createHoistAllocasPass(&builder));
    frame.add(createKernelWrapperPass(&builder));
    frame.doInitialization();
    frame.run(entry);
    frame.doFinalization();
}

std::string loweredPreamble(uint32_t x, uint32_t y, uint32_t z) {
    std::string text = R"(
target datalayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64"
%Payload = type <{ i32, [3 x i32], i64, <{ [0 x i32] }>, [3 x i32], i32, [64 x i8] }>
@__PAYLOAD_DATA = externally_initialized global %Payload zeroinitializer, section ".payload.data", align 4
declare void @meta.dx.op.barrier(i32, i8*) convergent noduplicate
declare i32 @dx.op.threadIdInGroup.i32(i32, i32) readnone nounwind
)";
    const uint32_t size[] = {x, y, z};
    for (int dimension = 0; dimension < 3; ++dimension)
        text += "@ThreadGroupSize_" + std::string(1, "XYZ"[dimension]) + " = constant i32 " +
                std::to_string(size[dimension]) + "\n";
    return text;
}
