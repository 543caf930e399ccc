/*
 * Builds a type's name by recursion: a letter for the kind, a number where there is one, then the
 * names of the types inside. A pointer in address space 0 to four floats gives p0v4f32. Equal
 * types get equal names, so the result can tell apart functions made for different types.
 */
#include "dxil_common/TypeNames.h"

#include <llvm/IR/DerivedTypes.h>

namespace PlexJit {

std::string MangleTypeName(llvm::Type *type) {
    if (!type)
        return "";
    switch (type->getTypeID()) {
    case llvm::Type::PointerTyID:
        return "p" + std::to_string(type->getPointerAddressSpace()) +
               MangleTypeName(type->getPointerElementType());
    case llvm::Type::ArrayTyID:
        return "a" + std::to_string(type->getArrayNumElements()) +
               MangleTypeName(type->getArrayElementType());
    case llvm::Type::StructTyID: {
        auto *structure = llvm::cast<llvm::StructType>(type);
        // A named structure is represented by its name alone. This also ends the recursion for a
        // structure that holds a pointer to itself, which only a named one can.
        if (!structure->isLiteral())
            return structure->getName().str();
        // The literal structure {i32, float} becomes s2i32f32.
        std::string name = "s" + std::to_string(structure->getNumElements());
        for (llvm::Type *element : structure->elements())
            name += MangleTypeName(element);
        return name;
    }
    case llvm::Type::FunctionTyID: {
        auto *function = llvm::cast<llvm::FunctionType>(type);
        // The closing f marks where the parameters end: i32 (float) becomes f_i32f32f, and with
        // variable arguments f_i32f32varargf.
        std::string name = "f_" + MangleTypeName(function->getReturnType());
        for (llvm::Type *parameter : function->params())
            name += MangleTypeName(parameter);
        return name + (function->isVarArg() ? "varargf" : "f");
    }
    case llvm::Type::FixedVectorTyID: {
        auto *vector = llvm::cast<llvm::FixedVectorType>(type);
        return "v" + std::to_string(vector->getNumElements()) + MangleTypeName(vector->getElementType());
    }
    case llvm::Type::ScalableVectorTyID:
        return "v1" + MangleTypeName(llvm::cast<llvm::VectorType>(type)->getElementType());
    case llvm::Type::HalfTyID:
        return "f16";
    case llvm::Type::FloatTyID:
        return "f32";
    case llvm::Type::DoubleTyID:
        return "f64";
    case llvm::Type::X86_FP80TyID:
        return "f80";
    case llvm::Type::FP128TyID:
        return "f128";
    case llvm::Type::PPC_FP128TyID:
        return "ppcf128";
    case llvm::Type::VoidTyID:
        return "isVoid";
    case llvm::Type::MetadataTyID:
        return "Metadata";
    case llvm::Type::X86_MMXTyID:
        return "x86mmx";
    case llvm::Type::IntegerTyID:
        return "i" + std::to_string(type->getIntegerBitWidth());
    default: // no value of another type is ever spilled
        return "";
    }
}

} // namespace PlexJit
