/*
 * Gathers what a lowering run needs to know: the host processor, the requested instruction set,
 * and debug types for IR types. The processor data is read when a JitContext is built, through its
 * target member, and doesn't influence the chosen level. GetDebugType is the centre of the debug
 * part: it and its two helpers call each other for element, parameter and return types.
 */
#include "dxil_common/JitContext.h"

#include "platform/process.h"

#include <cstdlib>
#include <cstring>

#include <llvm/ADT/StringRef.h>
#include <llvm/BinaryFormat/Dwarf.h>
#include <llvm/IR/DIBuilder.h>

namespace PlexJit {

CpuFeatureInfo::CpuFeatureInfo() {
    const std::array<uint32_t, 4> identity = platform::processorLeaf(0);
    // Processor leaf 0 spreads the twelve letters of the vendor name over words 1, 3 and 2, in
    // that order.
    for (int word : {1, 3, 2})
        vendor.append(reinterpret_cast<const char *>(&identity[word]), 4);
    // Each of the three leaves gives 16 bytes of the name, 48 in all.
    for (uint32_t leaf = 0x80000002; leaf <= 0x80000004; ++leaf) {
        const std::array<uint32_t, 4> words = platform::processorLeaf(leaf);
        brand.append(reinterpret_cast<const char *>(words.data()), sizeof words);
    }
    // Cuts the zero padding off, so that the length is that of the visible text.
    brand.resize(std::strlen(brand.c_str()));
    standardFeatures = platform::processorLeaf(1);
    extendedFeatures = platform::processorLeaf(7);
}

// A request that isn't empty wins over the environment. The flags compare the whole lower-case
// name and don't include one another: "AVX512" sets avx512 but leaves avx and avx2 false. An
// unknown name leaves all three false and stays in isa.
JitTargetIsa::JitTargetIsa(std::string requestedIsa) : isa(std::move(requestedIsa)) {
    if (isa.empty())
        if (const char *chosen = std::getenv("VANDOR_KNOB_ARCH_STR"))
            isa = chosen;
    isa = llvm::StringRef(isa).lower();
    avx = isa == "avx";
    avx2 = isa == "avx2";
    avx512 = isa == "avx512";
}

JitContext::JitContext(llvm::Module *module, uint32_t simdWidth, std::string requestedIsa,
                       uint32_t pointerBytes)
    : context(module->getContext()), irBuilder(context), module(module), simdWidth(simdWidth),
      pointerBytes(pointerBytes), target(std::move(requestedIsa)) {}

// The recursion ends because a type can contain itself only through a structure, and structures
// give null. Metadata nodes are uniqued in the LLVM context, so asking twice for int yields the
// same node although each call has a DIBuilder of its own.
llvm::DIType *JitContext::GetDebugType(llvm::Type *type) {
    llvm::DIBuilder debug(*module);
    const auto floating = [&](const char *name, uint64_t bits) {
        return debug.createBasicType(name, bits, llvm::dwarf::DW_ATE_float);
    };
    const auto integer = [&](const char *name, uint64_t bits) {
        return debug.createBasicType(name, bits,
                                     bits == 1 ? llvm::dwarf::DW_ATE_unsigned : llvm::dwarf::DW_ATE_signed);
    };
    switch (type->getTypeID()) {
    case llvm::Type::HalfTyID:
        return floating("float16", 16);
    case llvm::Type::FloatTyID:
        return floating("float", 32);
    case llvm::Type::DoubleTyID:
        return floating("double", 64);
    case llvm::Type::VoidTyID:
        return debug.createUnspecifiedType("void");
    case llvm::Type::IntegerTyID:
        switch (type->getIntegerBitWidth()) {
        case 1:
            return integer("int1", 1);
        case 8:
            return integer("int8", 8);
        case 16:
            return integer("int16", 16);
        case 32:
            return integer("int", 32);
        case 64:
            return integer("int64", 64);
        case 128:
            return integer("int128", 128);
        default:
            return nullptr;
        }
    case llvm::Type::FunctionTyID:
        return GetDebugFunctionType(llvm::cast<llvm::FunctionType>(type));
    case llvm::Type::PointerTyID:
        // For a pointer to a structure the inner type is null, which debug info reads as a pointer
        // to void.
        return debug.createPointerType(GetDebugType(type->getPointerElementType()), 64, 64);
    case llvm::Type::ArrayTyID: {
        const llvm::DataLayout &layout = module->getDataLayout();
        // The range starts at 0 and holds a count, not a last index: [4 x float] gives 0 and 4.
        llvm::Metadata *range =
            debug.getOrCreateSubrange(0, static_cast<int64_t>(type->getArrayNumElements()));
        return debug.createArrayType(layout.getTypeAllocSizeInBits(type), layout.getABITypeAlignment(type),
                                     GetDebugType(type->getArrayElementType()),
                                     debug.getOrCreateArray(range));
    }
    case llvm::Type::FixedVectorTyID:
        return GetDebugVectorType(llvm::cast<llvm::FixedVectorType>(type));
    default:
        return nullptr;
    }
}

// The return type comes first and the parameters follow in order, so float (i32, half) gives
// float, int, float16. A parameter without a debug type keeps its place as null, so that later
// ones don't shift. Variable arguments aren't recorded.
llvm::DISubroutineType *JitContext::GetDebugFunctionType(llvm::FunctionType *type) {
    llvm::SmallVector<llvm::Metadata *, 8> types{GetDebugType(type->getReturnType())};
    for (llvm::Type *parameter : type->params())
        types.push_back(GetDebugType(parameter));
    llvm::DIBuilder debug(*module);
    return debug.createSubroutineType(debug.getOrCreateTypeArray(types));
}

llvm::DIType *JitContext::GetDebugVectorType(llvm::FixedVectorType *type) {
    llvm::DIBuilder debug(*module);
    const llvm::DataLayout &layout = module->getDataLayout();
    llvm::Metadata *range = debug.getOrCreateSubrange(0, type->getNumElements());
    // The size is the allocated one and includes padding: with 16-byte alignment <3 x float>
    // counts as 128 bits, not 96.
    return debug.createVectorType(layout.getTypeAllocSizeInBits(type), layout.getABITypeAlignment(type),
                                  GetDebugType(type->getElementType()), debug.getOrCreateArray(range));
}

} // namespace PlexJit
