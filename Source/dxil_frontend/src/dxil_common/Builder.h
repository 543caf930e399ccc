// The builder that the kernel-shaping passes emit through.
#pragma once

#include "dxil_common/JitContext.h"

#include <initializer_list>
#include <vector>

#include <llvm/IR/Instructions.h>

namespace PlexJit {

// Writes at the insertion point of the context's IR builder, which each pass sets before it emits. The passes
// never own it. It offers more than today's passes use.
class Builder {
public:
    explicit Builder(JitContext *context);
    virtual ~Builder() = default;

    virtual llvm::Value *ElementAddress(llvm::Value *address, llvm::Value *index);
    virtual llvm::Value *ElementAddress(llvm::Value *address, std::initializer_list<uint32_t> indexes);
    virtual llvm::Value *ElementAddress(llvm::Value *address, const std::vector<llvm::Value *> &indexes);
    virtual llvm::Value *ElementAddress(llvm::Type *elementType, llvm::Value *address, llvm::Value *index,
                                        const llvm::Twine &name = "");

    virtual llvm::LoadInst *Load(llvm::Value *base, std::initializer_list<uint32_t> offsets,
                                 const llvm::Twine &name = "");
    virtual llvm::LoadInst *Load(llvm::Value *address, bool isVolatile, const llvm::Twine &name = "");
    virtual llvm::LoadInst *Load(llvm::Type *type, llvm::Value *address, const llvm::Twine &name = "");
    virtual llvm::LoadInst *Load(llvm::Value *address, const llvm::Twine &name = "");
    virtual llvm::LoadInst *Load(llvm::Value *address, const char *name);
    // An alignment that isn't a power of two is rounded down to one. Without passThrough masked lanes are
    // undefined.
    virtual llvm::CallInst *MaskedLoad(llvm::Value *address, uint32_t alignment, llvm::Value *mask,
                                       llvm::Value *passThrough = nullptr, const llvm::Twine &name = "");

    virtual llvm::CallInst *GatherFloat(llvm::Value *source, llvm::Value *base, llvm::Value *indexes,
                                        llvm::Value *mask, uint8_t scale);
    virtual llvm::CallInst *GatherDword(llvm::Value *source, llvm::Value *base, llvm::Value *indexes,
                                        llvm::Value *mask, uint8_t scale);

    // The callee is a function or a pointer to one.
    llvm::CallInst *CallFunction(llvm::Value *callee, llvm::ArrayRef<llvm::Value *> arguments,
                                 const llvm::Twine &name);
    llvm::CallInst *CallFunction(llvm::Value *callee, std::initializer_list<llvm::Value *> arguments,
                                 const llvm::Twine &name = "");
    llvm::CallInst *CallFunction(llvm::Value *callee, llvm::Value *argument);
    llvm::CallInst *CallFunction(llvm::Value *callee, llvm::Value *first, llvm::Value *second);
    llvm::CallInst *CallFunction(llvm::Value *callee, llvm::Value *first, llvm::Value *second,
                                 llvm::Value *third);

    llvm::ConstantInt *ConstI32(int32_t value);
    llvm::ConstantInt *ConstU32(uint32_t value);
    llvm::ConstantInt *ConstU8(uint8_t value);
    std::vector<llvm::Value *> MakeIndexPair(uint32_t first, uint32_t second);

    // The low 32 bits, whatever the constant's width.
    static uint32_t GetConstantU32(const llvm::ConstantInt *constant);
    static bool IsTempAlloca(const llvm::AllocaInst *alloca);

    JitContext *context;
    llvm::IRBuilder<> *irBuilder;
    uint32_t simdWidth;
    uint32_t simd16Width = 16;
    uint32_t pointerSize;

    llvm::Type *typeVoid;
    llvm::IntegerType *typeI1;
    llvm::IntegerType *typeI8;
    llvm::IntegerType *typeI16;
    llvm::IntegerType *typeI32;
    llvm::IntegerType *typeI64;
    llvm::IntegerType *typePtrSizedInt;
    llvm::Type *typeHalf;
    llvm::Type *typeFloat;
    llvm::PointerType *typeFloatPointer;
    llvm::Type *typeDouble;
    llvm::PointerType *typeI8Pointer;
    llvm::PointerType *typeI16Pointer;
    llvm::PointerType *typeI32Pointer;
    llvm::Type *typeDouble4;

    // One value for each lane of a thread; then for each of 16.
    llvm::Type *typeSimdHalf;
    llvm::Type *typeSimdFloat;
    llvm::Type *typeSimdI1;
    llvm::Type *typeSimdI16;
    llvm::Type *typeSimdI32;
    llvm::Type *typeSimdI64;
    llvm::Type *typeSimdPtrSizedInt;
    llvm::Type *typeSimdFloat4;
    llvm::Type *typeSimdFloat5;
    llvm::Type *typeSimdI32x4;

    llvm::Type *typeSimd16Half;
    llvm::Type *typeSimd16Float;
    llvm::Type *typeSimd16I1;
    llvm::Type *typeSimd16I16;
    llvm::Type *typeSimd16I32;
    llvm::Type *typeSimd16I64;
    llvm::Type *typeSimd16PtrSizedInt;
    llvm::Type *typeSimd16Float4;
    llvm::Type *typeSimd16Float5;

    llvm::Type *typeSimd32I8;

private:
    llvm::CallInst *Gather(const char *marker, llvm::Value *source, llvm::Value *base, llvm::Value *indexes,
                           llvm::Value *mask, uint8_t scale);
};

// The builder of the VEXLA kernels: it also knows the shader's barriers.
class BuilderOrva : public Builder {
public:
    using Builder::Builder;

    virtual bool IsBarrierCall(const llvm::Instruction *instruction) const;
};

} // namespace PlexJit
