// What the passes over one module share.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include <llvm/IR/DebugInfoMetadata.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

namespace PlexJit {

// What the host processor says of itself.
struct CpuFeatureInfo {
    CpuFeatureInfo();

    std::string vendor;
    std::string brand;
    std::array<uint32_t, 4> standardFeatures;
    std::array<uint32_t, 4> extendedFeatures;
};

// The host and the instruction-set level that the code is asked to be for. An empty request leaves the choice
// to the environment variable VANDOR_KNOB_ARCH_STR. Kernels for the VEXLA cores don't depend on any of it.
struct JitTargetIsa {
    explicit JitTargetIsa(std::string requestedIsa);

    CpuFeatureInfo host;
    bool avx = false;
    bool avx2 = false;
    bool avx512 = false;
    std::string isa;
};

// What one lowering run over one module shares. It outlives every builder made on it.
struct JitContext {
    JitContext(llvm::Module *module, uint32_t simdWidth, std::string requestedIsa, uint32_t pointerBytes);

    // Debug types of IR types; null where there is none, as for structures and odd integer widths.
    llvm::DIType *GetDebugType(llvm::Type *type);
    llvm::DISubroutineType *GetDebugFunctionType(llvm::FunctionType *type);
    llvm::DIType *GetDebugVectorType(llvm::FixedVectorType *type);

    llvm::LLVMContext &context;
    llvm::IRBuilder<> irBuilder;
    llvm::Module *module;
    uint32_t simdWidth;    // lanes of a value of one thread
    uint32_t pointerBytes; // of the target
    JitTargetIsa target;
    // Whether this compile vectorises: its own copy of `CompilerOptions::enableSpreel`.
    bool spreel = true;
};

} // namespace PlexJit
