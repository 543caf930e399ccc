// The order of the shaping passes.

#include "dxil_frontend/shaping/KernelPipeline.h"

#include "dxil_common/Builder.h"
#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Dumps.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/LoweringReport.h"
#include "dxil_frontend/passes/OrvaPassManager.h"
#include "dxil_frontend/passes/OrvaTTIImpl.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/ADT/StringExtras.h>
#include <llvm/Transforms/InstCombine/InstCombine.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/AlwaysInliner.h>
#include <llvm/Transforms/Scalar.h>

namespace PlexJit {

namespace {

// Runs the shaping passes over a module, each step relying on what the earlier ones left behind.
// The entry is cut at its barriers first, then the warp passes run on whichever functions do the
// threads' work, the entry itself or its continuations. Only after that are the continuations
// inlined, if the options ask for it, and the entry gets its loop over the groups. The module's
// metadata tells the later steps whether there was a cut, and one builder, made in ShapeKernel, is
// handed to the passes that add code.
constexpr uint32_t sharedMemory = 3; // the address space of what a thread group shares

// A legacy function pass manager doesn't call the passes' doInitialization and doFinalization from
// run, as a module pass manager does, so they are called here.
void run(OrvaFunctionPassManager &passes, llvm::Function &function) {
    passes.doInitialization();
    passes.run(function);
    passes.doFinalization();
}

// Drops everything but letters and digits: "a.b_1" becomes "ab1".
std::string SanitizeGlobalName(llvm::StringRef name) {
    std::string kept;
    llvm::copy_if(name, std::back_inserter(kept), llvm::isAlnum);
    return kept;
}

void nameSharedGlobals(llvm::Module &module) {
    for (llvm::GlobalVariable &global : module.globals())
        if (global.getAddressSpace() == sharedMemory) {
            // Two names can become equal this way, as "a.b" and "ab" do. setName then adds a
            // suffix to the later one, so the globals stay apart.
            global.setName(SanitizeGlobalName(global.getName()));
            global.setLinkage(llvm::GlobalValue::InternalLinkage);
        }
}

void inlineContinuations(llvm::Module &module, const llvm::Function &entry, uint64_t dumpNumber) {
    for (llvm::Function &function : module)
        if (IsContinuation(function, entry)) {
            // Both changes are needed: the attribute makes the inliner take a function of any
            // size, and internal linkage lets the function itself be removed once no call is left.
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
        for (llvm::StringRef prefix : {"dx.op", marker::barrier})
            if (function.isDeclaration() && !function.use_empty() && function.getName().startswith(prefix))
                throw LoweringError("\"" + function.getName().str() +
                                    "\" is used outside the shader's entry function");
}

void splitAtBarriers(Builder &builder, llvm::Function &entry, uint64_t dumpNumber) {
    llvm::Module &module = *entry.getParent();
    // This has to come before the cut. The pass replaces the variables in the entry only and
    // throws if another function still uses one, as the continuations would.
    OrvaModulePassManager staticsPasses(dumpNumber);
    staticsPasses.add(createStaticVariablesPass(&entry));
    staticsPasses.run(module);

    OrvaModulePassManager passes(dumpNumber);
    passes.add(createUnexternGlobalsPass());
    // Turns locals into plain values where it can, before the barrier pass looks for what is live
    // across a barrier.
    passes.add(llvm::createSROAPass());
    if (compilerOptions.useSplitBarriers) {
        passes.add(createSplitBarriersPass(&builder, &entry));
        // Adds up the spill markers that the pass before it wrote, so it can't go first.
        passes.add(createSizeWarpSpillBufferPass(&builder));
    } else {
        passes.add(createBarriersPass(&builder, &entry));
    }
    passes.run(module);
}

void AddThreadFunctionPasses(llvm::legacy::FunctionPassManager &passes, Builder *builder) {
    passes.add(createBuilderWrapperPass(builder));
    passes.add(llvm::createTargetTransformInfoWrapperPass(createOrvaTargetAnalysis()));
    passes.add(llvm::createSROAPass());
    passes.add(llvm::createAggressiveDCEPass());
    // The warp loops are built around a single return, so this has to run before the warps pass.
    passes.add(createSingleReturnPass(builder));
    if (compilerOptions.alignToByte && compilerOptions.compileX86)
        passes.add(createAlignToByteAccessPass(builder));
    passes.add(createWarpsPass(builder, computeShader));
    passes.add(createAllocaToGlobalContextPass(builder));
    passes.add(createSpillBufferPass(builder));
    passes.add(llvm::createInstructionCombiningPass());
    passes.add(llvm::createIndVarSimplifyPass());
    passes.add(createSimplificationPass());
    passes.add(createHoistGroupIDPass(builder));
    passes.add(createWarpLoweringPass(builder, true));
}

// The entry does a thread's work itself, or the continuations do that it was cut into.
void shapeThreadFunctions(Builder &builder, llvm::Function &entry, uint64_t dumpNumber) {
    llvm::Module &module = *entry.getParent();
    // The barrier pass wrote this number, so splitAtBarriers has to have run.
    const bool hasBarriers = GetNamedMetadataInt(module, moduleNumber::hasBarriers) != 0;
    for (llvm::Function &function : module) {
        // With barriers the entry is only the state machine that chooses among the continuations,
        // so it is passed over. Other functions that the shader calls are passed over in both
        // cases.
        if (hasBarriers ? !IsContinuation(function, entry) : &function != &entry)
            continue;
        OrvaFunctionPassManager passes(dumpNumber, function);
        AddThreadFunctionPasses(passes, &builder);
        run(passes, function);
        if (hasBarriers)
            DumpFunctionIR(function, "packetize.optimized");
    }
}

void finishGlobals(llvm::Module &module) {
    nameSharedGlobals(module);
    for (const char *name : groupSizeNames)
        if (llvm::GlobalVariable *size = module.getGlobalVariable(name); size && size->use_empty())
            size->eraseFromParent();
}

// The entry is whole again. With barriers its own locals are in the warps' contexts by now; those of
// functions inlined into it are still here.
void frameKernel(Builder &builder, llvm::Function &entry, uint64_t dumpNumber) {
    OrvaFunctionPassManager passes(dumpNumber, entry);
    if (!compilerOptions.disableDispatchLoop)
        passes.add(createGroupDispatcherLoopPass(&builder));
    if (!compilerOptions.disableHoistAllocas)
        passes.add(createHoistAllocasPass(&builder));
    // This has to follow the loop over the groups. It sets the flag right before the return, and
    // ahead of the loop pass that place would be inside the loop, so the kernel would report that
    // it is done after its first group.
    passes.add(createKernelWrapperPass(&builder));
    passes.add(createHoistDescriptorsPass());
    run(passes, entry);
}

} // namespace

void ShapeKernel(llvm::Function &entry, bool spreel, uint64_t dumpNumber) {
    llvm::Module &module = *entry.getParent();
    JitContext context(&module, 1, compilerOptions.compileX86 ? "avx2" : "", 4);
    context.spreel = spreel;
    // The passes keep plain pointers to the builder and its context. Both live until the end of
    // this function, longer than the pass managers, which are local to each step.
    BuilderOrva builder(&context);

    splitAtBarriers(builder, entry, dumpNumber);
    shapeThreadFunctions(builder, entry, dumpNumber);
    finishGlobals(module);
    // Without this the entry goes on calling the continuations. It has to come before frameKernel,
    // whose passes then also see the locals that inlining brings in.
    if (compilerOptions.inlineContFns)
        inlineContinuations(module, entry, dumpNumber);
    frameKernel(builder, entry, dumpNumber);
    // Checked last, when every pass that could replace such a call has run.
    requireNothingLeft(module);

    if (compilerOptions.addDebugInfo) {
        OrvaModulePassManager passes(dumpNumber);
        passes.add(createDebugPass(&context));
        passes.run(module);
    }
}

} // namespace PlexJit
