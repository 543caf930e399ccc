// The passes behind the lowering, in their order: they make a kernel of the function that does one thread's
// work.

#include "dxil_common/Builder.h"
#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Dumps.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/passes/LoweringReport.h"
#include "dxil_frontend/passes/OrvaPassManager.h"
#include "dxil_frontend/passes/OrvaTTIImpl.h"
#include "dxil_frontend/shaping/KernelShaping.h"

#include <llvm/ADT/StringExtras.h>
#include <llvm/Transforms/InstCombine/InstCombine.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/AlwaysInliner.h>
#include <llvm/Transforms/Scalar.h>
#include <llvm/Transforms/Utils.h>
#include <llvm/Transforms/Utils/UnifyFunctionExitNodes.h>

using PlexJit::compilerOptions;

namespace {

constexpr uint32_t computeShader = 5;
constexpr uint32_t sharedMemory = 3; // the address space of what a thread group shares

void run(OrvaFunctionPassManager &passes, llvm::Function &function) {
    passes.doInitialization();
    passes.run(function);
    passes.doFinalization();
}

std::string SanitizeGlobalName(llvm::StringRef name) {
    std::string kept;
    llvm::copy_if(name, std::back_inserter(kept), llvm::isAlnum);
    return kept;
}

void nameSharedGlobals(llvm::Module &module) {
    for (llvm::GlobalVariable &global : module.globals())
        if (global.getAddressSpace() == sharedMemory) {
            global.setName(SanitizeGlobalName(global.getName()));
            global.setLinkage(llvm::GlobalValue::InternalLinkage);
        }
}

void inlineContinuations(llvm::Module &module, const llvm::Function &entry, uint64_t dumpNumber) {
    for (llvm::Function &function : module)
        if (PlexJit::IsContinuation(function, entry)) {
            function.addFnAttr(llvm::Attribute::AlwaysInline);
            function.setLinkage(llvm::GlobalValue::InternalLinkage);
        }
    OrvaModulePassManager passes(dumpNumber);
    passes.add(llvm::createAlwaysInlinerLegacyPass(true));
    passes.add(llvm::createInstructionCombiningPass());
    passes.add(llvm::createEarlyCSEPass(false));
    passes.add(createSimplificationPass());
    passes.add(llvm::createGlobalDCEPass());
    passes.run(module);
}

// Barriers and thread identifiers are the entry's: nothing replaces them in the functions that it calls.
void requireNothingLeft(const llvm::Module &module) {
    for (const llvm::Function &function : module)
        for (llvm::StringRef prefix : {"dx.op", PlexJit::marker::barrier})
            if (function.isDeclaration() && !function.use_empty() && function.getName().startswith(prefix))
                throw LoweringError("\"" + function.getName().str() +
                                    "\" is used outside the shader's entry function");
}

} // namespace

void DXILLoweringPass::SimplifyControlFlow(llvm::Module &program) {
    for (llvm::Function &function : program)
        function.removeFnAttr(llvm::Attribute::OptimizeNone);
    OrvaModulePassManager passes(*dumpNumber);
    passes.add(createSimplificationPass());
    passes.add(llvm::createLowerSwitchPass());
    passes.add(llvm::createUnifyFunctionExitNodesPass());
    passes.add(llvm::createBreakCriticalEdgesPass());
    passes.add(llvm::createLoopSimplifyPass());
    passes.run(program);
}

void DXILLoweringPass::ShapeKernel(llvm::Module &program) {
    llvm::Function *entry = EntryPoint.front().function;
    PlexJit::JitContext context(&program, 1, compilerOptions.compileX86 ? "avx2" : "", 4);
    context.spreel = spreel;
    PlexJit::BuilderOrva kernelBuilder(&context);

    SplitAtBarriers(program, entry, &kernelBuilder);
    const bool hasBarriers = PlexJit::GetNamedMetadataInt(program, PlexJit::moduleNumber::hasBarriers) != 0;
    ShapeThreadFunctions(program, entry, &kernelBuilder, hasBarriers);

    nameSharedGlobals(program);
    for (const char *name : PlexJit::groupSizeNames)
        if (llvm::GlobalVariable *size = program.getGlobalVariable(name); size && size->use_empty())
            size->eraseFromParent();
    if (compilerOptions.inlineContFns)
        inlineContinuations(program, *entry, *dumpNumber);

    OrvaFunctionPassManager kernelPasses(*dumpNumber, *entry);
    if (!compilerOptions.disableDispatchLoop)
        kernelPasses.add(PlexJit::createGroupDispatcherLoopPass(&kernelBuilder));
    // With barriers the entry's own locals are in the warps' contexts. Those of functions inlined into it are
    // still here.
    if (!compilerOptions.disableHoistAllocas)
        kernelPasses.add(PlexJit::createHoistAllocasPass(&kernelBuilder));
    kernelPasses.add(PlexJit::createKernelWrapperPass(&kernelBuilder));
    run(kernelPasses, *entry);
    requireNothingLeft(program);

    if (compilerOptions.addDebugInfo) {
        OrvaModulePassManager debugPasses(*dumpNumber);
        debugPasses.add(PlexJit::createDebugPass(&context));
        debugPasses.run(program);
    }
}

void DXILLoweringPass::SplitAtBarriers(llvm::Module &program, llvm::Function *entry,
                                       PlexJit::Builder *kernelBuilder) {
    OrvaModulePassManager staticsPasses(*dumpNumber);
    staticsPasses.add(PlexJit::createStaticVariablesPass(entry));
    staticsPasses.run(program);

    OrvaModulePassManager passes(*dumpNumber);
    passes.add(PlexJit::createUnexternGlobalsPass());
    passes.add(llvm::createSROAPass());
    if (compilerOptions.useSplitBarriers) {
        passes.add(PlexJit::createSplitBarriersPass(kernelBuilder, entry));
        passes.add(PlexJit::createSizeWarpSpillBufferPass(kernelBuilder));
    } else {
        passes.add(PlexJit::createBarriersPass(kernelBuilder, entry));
    }
    passes.run(program);
}

// The entry does a thread's work itself, or the continuations do that it was cut into.
void DXILLoweringPass::ShapeThreadFunctions(llvm::Module &program, llvm::Function *entry,
                                            PlexJit::Builder *kernelBuilder, bool hasBarriers) {
    for (llvm::Function &function : program) {
        if (hasBarriers ? !PlexJit::IsContinuation(function, *entry) : &function != entry)
            continue;
        OrvaFunctionPassManager passes(*dumpNumber, function);
        AddThreadFunctionPasses(passes, kernelBuilder);
        run(passes, function);
        if (hasBarriers)
            PlexJit::DumpFunctionIR(function, "packetize.optimized");
    }
}

void DXILLoweringPass::AddThreadFunctionPasses(llvm::legacy::FunctionPassManager &passes,
                                               PlexJit::Builder *kernelBuilder) {
    passes.add(PlexJit::createBuilderWrapperPass(kernelBuilder));
    passes.add(llvm::createTargetTransformInfoWrapperPass(createOrvaTargetAnalysis()));
    passes.add(llvm::createSROAPass());
    passes.add(llvm::createAggressiveDCEPass());
    passes.add(PlexJit::createSingleReturnPass(kernelBuilder));
    if (compilerOptions.alignToByte && compilerOptions.compileX86)
        passes.add(PlexJit::createAlignToByteAccessPass(kernelBuilder));
    passes.add(PlexJit::createWarpsPass(kernelBuilder, computeShader));
    passes.add(PlexJit::createAllocaToGlobalContextPass(kernelBuilder));
    passes.add(PlexJit::createSpillBufferPass(kernelBuilder));
    passes.add(llvm::createInstructionCombiningPass());
    passes.add(llvm::createIndVarSimplifyPass());
    passes.add(createSimplificationPass());
    passes.add(PlexJit::createHoistGroupIDPass(kernelBuilder));
    passes.add(PlexJit::createWarpLoweringPass(kernelBuilder, true));
}
