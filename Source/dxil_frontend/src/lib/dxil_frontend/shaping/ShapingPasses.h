// The passes that turn a lowered thread function into a kernel, in the order in which ShapeKernel runs them.
// Each belongs to the pass manager it is added to; builder and functions have to outlive it. What a pass
// can't do right it throws as a std::runtime_error.
#pragma once

#include "dxil_common/Builder.h"

#include <llvm/Pass.h>

namespace PlexJit {

// On the module. One of the two barrier passes cuts the entry at its group barriers into continuation
// functions.
llvm::ModulePass *createStaticVariablesPass(llvm::Function *entry);
llvm::ModulePass *createUnexternGlobalsPass();
llvm::ModulePass *createBarriersPass(Builder *builder, llvm::Function *entry);
llvm::ModulePass *createSplitBarriersPass(Builder *builder, llvm::Function *entry);
llvm::ModulePass *createSizeWarpSpillBufferPass(Builder *builder);

// The shader model's kinds that the warp loops know.
inline constexpr uint32_t hullShader = 3;
inline constexpr uint32_t computeShader = 5;

// On the entry, or with barriers on every continuation.
llvm::ImmutablePass *createBuilderWrapperPass(Builder *builder);
llvm::FunctionPass *createSingleReturnPass(Builder *builder);
llvm::FunctionPass *createAlignToByteAccessPass(Builder *builder);
llvm::FunctionPass *createWarpsPass(Builder *builder, uint32_t shaderKind);
llvm::FunctionPass *createAllocaToGlobalContextPass(Builder *builder);
llvm::FunctionPass *createSpillBufferPass(Builder *builder);
llvm::FunctionPass *createHoistGroupIDPass(Builder *builder);
// keepsAccesses: loads and stores stay as they are; otherwise each gets the mask of the lanes that are active
// there.
llvm::FunctionPass *createWarpLoweringPass(Builder *builder, bool keepsAccesses);

// On the entry, once it is whole again.
llvm::FunctionPass *createGroupDispatcherLoopPass(Builder *builder);
llvm::FunctionPass *createHoistAllocasPass(Builder *builder);
llvm::FunctionPass *createKernelWrapperPass(Builder *builder);
llvm::FunctionPass *createHoistDescriptorsPass();

llvm::ModulePass *createDebugPass(JitContext *context);

} // namespace PlexJit
