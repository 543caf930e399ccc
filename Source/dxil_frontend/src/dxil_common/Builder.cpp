/*
 * Wraps LLVM's IRBuilder: it caches the types that generated code uses and gives short forms for
 * addresses, loads, gathers, calls and constants. Instructions go in at the insert point of the
 * context's own irBuilder, so whoever moves that point moves it for this class too. Element and
 * function types are mostly read from the pointers themselves, which therefore have to be typed,
 * not opaque. Most overloads only reshape their arguments and pass them to the one that emits.
 */
#include "dxil_common/Builder.h"

#include "dxil_common/Markers.h"

#include <llvm/IR/Constants.h>
#include <llvm/IR/DerivedTypes.h>
#include <llvm/Support/MathExtras.h>

namespace PlexJit {

// The vector types are built once, from the width that the context has now; a later change of that
// width doesn't reach them.
Builder::Builder(JitContext *context)
    : context(context), irBuilder(&context->irBuilder), simdWidth(context->simdWidth),
      pointerSize(context->pointerBytes) {
    typeVoid = irBuilder->getVoidTy();
    typeI1 = irBuilder->getInt1Ty();
    typeI8 = irBuilder->getInt8Ty();
    typeI16 = irBuilder->getInt16Ty();
    typeI32 = irBuilder->getInt32Ty();
    typeI64 = irBuilder->getInt64Ty();
    typePtrSizedInt = pointerSize == 4 ? typeI32 : typeI64;
    typeHalf = irBuilder->getHalfTy();
    typeFloat = irBuilder->getFloatTy();
    typeFloatPointer = typeFloat->getPointerTo();
    typeDouble = irBuilder->getDoubleTy();
    typeI8Pointer = typeI8->getPointerTo();
    typeI16Pointer = typeI16->getPointerTo();
    typeI32Pointer = typeI32->getPointerTo();
    typeDouble4 = llvm::FixedVectorType::get(typeDouble, 4);

    const auto lanes = [](llvm::Type *type, uint32_t width) {
        return llvm::FixedVectorType::get(type, width);
    };
    typeSimdHalf = lanes(typeHalf, simdWidth);
    typeSimdFloat = lanes(typeFloat, simdWidth);
    typeSimdI1 = lanes(typeI1, simdWidth);
    typeSimdI16 = lanes(typeI16, simdWidth);
    typeSimdI32 = lanes(typeI32, simdWidth);
    typeSimdI64 = lanes(typeI64, simdWidth);
    typeSimdPtrSizedInt = lanes(typePtrSizedInt, simdWidth);
    // Arrays of whole vectors, not vectors of arrays: with a width of 8, typeSimdFloat4 is four
    // vectors of 8 floats each.
    typeSimdFloat4 = llvm::ArrayType::get(typeSimdFloat, 4);
    typeSimdFloat5 = llvm::ArrayType::get(typeSimdFloat, 5);
    typeSimdI32x4 = llvm::ArrayType::get(typeSimdI32, 4);

    typeSimd16Half = lanes(typeHalf, simd16Width);
    typeSimd16Float = lanes(typeFloat, simd16Width);
    typeSimd16I1 = lanes(typeI1, simd16Width);
    typeSimd16I16 = lanes(typeI16, simd16Width);
    typeSimd16I32 = lanes(typeI32, simd16Width);
    typeSimd16I64 = lanes(typeI64, simd16Width);
    typeSimd16PtrSizedInt = lanes(typePtrSizedInt, simd16Width);
    typeSimd16Float4 = llvm::ArrayType::get(typeSimd16Float, 4);
    typeSimd16Float5 = llvm::ArrayType::get(typeSimd16Float, 5);

    typeSimd32I8 = lanes(typeI8, 32);
}

llvm::Value *Builder::ElementAddress(llvm::Value *address, llvm::Value *index) {
    return ElementAddress(address->getType()->getPointerElementType(), address, index);
}

// The first index steps over whole pointees and the later ones go inside: on a pointer to a
// struct, {0, 2} is the address of its third field. LLVM wants struct indexes as 32-bit constants,
// which ConstU32 provides.
llvm::Value *Builder::ElementAddress(llvm::Value *address, std::initializer_list<uint32_t> indexes) {
    std::vector<llvm::Value *> values;
    for (uint32_t index : indexes)
        values.push_back(ConstU32(index));
    return ElementAddress(address, values);
}

llvm::Value *Builder::ElementAddress(llvm::Value *address, const std::vector<llvm::Value *> &indexes) {
    return irBuilder->CreateGEP(address->getType()->getPointerElementType(), address, indexes);
}

llvm::Value *Builder::ElementAddress(llvm::Type *elementType, llvm::Value *address, llvm::Value *index,
                                     const llvm::Twine &name) {
    return irBuilder->CreateGEP(elementType, address, index, name);
}

llvm::LoadInst *Builder::Load(llvm::Value *base, std::initializer_list<uint32_t> offsets,
                              const llvm::Twine &name) {
    return Load(ElementAddress(base, offsets), name);
}

llvm::LoadInst *Builder::Load(llvm::Value *address, bool isVolatile, const llvm::Twine &name) {
    return irBuilder->CreateLoad(address->getType()->getPointerElementType(), address, isVolatile, name);
}

llvm::LoadInst *Builder::Load(llvm::Type *type, llvm::Value *address, const llvm::Twine &name) {
    return irBuilder->CreateLoad(type, address, name);
}

// Passing false picks the overload with isVolatile, which emits the load.
llvm::LoadInst *Builder::Load(llvm::Value *address, const llvm::Twine &name) {
    return Load(address, false, name);
}

// Needed for string literals: without this overload they would turn into a bool before a Twine,
// and the name would become isVolatile.
llvm::LoadInst *Builder::Load(llvm::Value *address, const char *name) {
    return Load(address, llvm::Twine(name));
}

llvm::CallInst *Builder::MaskedLoad(llvm::Value *address, uint32_t alignment, llvm::Value *mask,
                                    llvm::Value *passThrough, const llvm::Twine &name) {
    // llvm::Align takes powers of two only, so the alignment is rounded down to one: 12 becomes 8,
    // and 0 becomes 1 through the added low bit. Lanes that the mask turns off take their value
    // from passThrough.
    return irBuilder->CreateMaskedLoad(address->getType()->getPointerElementType(), address,
                                       llvm::Align(1ull << llvm::Log2_32(alignment | 1)), mask, passThrough,
                                       name);
}

llvm::CallInst *Builder::GatherFloat(llvm::Value *source, llvm::Value *base, llvm::Value *indexes,
                                     llvm::Value *mask, uint8_t scale) {
    return Gather(marker::gatherFloat, source, base, indexes, mask, scale);
}

llvm::CallInst *Builder::GatherDword(llvm::Value *source, llvm::Value *base, llvm::Value *indexes,
                                     llvm::Value *mask, uint8_t scale) {
    return Gather(marker::gatherDword, source, base, indexes, mask, scale);
}

// Emits a call to a function that is only declared here, under the marker's name, with a signature
// made from the arguments. If the module already has that name with another signature, LLVM
// returns it cast to this one, so the type that CallFunction reads from the pointer still fits the
// arguments.
llvm::CallInst *Builder::Gather(const char *marker, llvm::Value *source, llvm::Value *base,
                                llvm::Value *indexes, llvm::Value *mask, uint8_t scale) {
    llvm::Type *parameters[] = {source->getType(), base->getType(), indexes->getType(), mask->getType(),
                                typeI8};
    auto *type = llvm::FunctionType::get(source->getType(), parameters, false);
    llvm::Value *callee = context->module->getOrInsertFunction(marker, type).getCallee();
    return CallFunction(callee, {source, base, indexes, mask, ConstU8(scale)});
}

llvm::CallInst *Builder::CallFunction(llvm::Value *callee, llvm::ArrayRef<llvm::Value *> arguments,
                                      const llvm::Twine &name) {
    auto *type = llvm::cast<llvm::FunctionType>(callee->getType()->getPointerElementType());
    return irBuilder->CreateCall(type, callee, arguments, name);
}

llvm::CallInst *Builder::CallFunction(llvm::Value *callee, std::initializer_list<llvm::Value *> arguments,
                                      const llvm::Twine &name) {
    return CallFunction(callee, llvm::ArrayRef<llvm::Value *>(arguments), name);
}

// The braces matter: they select the initializer_list overload, while a bare argument would make
// this method call itself.
llvm::CallInst *Builder::CallFunction(llvm::Value *callee, llvm::Value *argument) {
    return CallFunction(callee, {argument});
}

llvm::CallInst *Builder::CallFunction(llvm::Value *callee, llvm::Value *first, llvm::Value *second) {
    return CallFunction(callee, {first, second});
}

llvm::CallInst *Builder::CallFunction(llvm::Value *callee, llvm::Value *first, llvm::Value *second,
                                      llvm::Value *third) {
    return CallFunction(callee, {first, second, third});
}

// LLVM integers carry no sign, so -1 and 0xFFFFFFFF are the same constant.
llvm::ConstantInt *Builder::ConstI32(int32_t value) {
    return ConstU32(static_cast<uint32_t>(value));
}

llvm::ConstantInt *Builder::ConstU32(uint32_t value) {
    return irBuilder->getInt32(value);
}

llvm::ConstantInt *Builder::ConstU8(uint8_t value) {
    return irBuilder->getInt8(value);
}

std::vector<llvm::Value *> Builder::MakeIndexPair(uint32_t first, uint32_t second) {
    return {ConstU32(first), ConstU32(second)};
}

// Takes the low 32 bits whatever the constant's width: a 64-bit 0x100000005 gives 5. Narrower
// values are not sign-extended, so an 8-bit -1 gives 255.
uint32_t Builder::GetConstantU32(const llvm::ConstantInt *constant) {
    return static_cast<uint32_t>(constant->getValue().getRawData()[0]);
}

// The presence of the metadata is what counts; its content isn't read.
bool Builder::IsTempAlloca(const llvm::AllocaInst *alloca) {
    return alloca->getMetadata("is_temp_alloca");
}

// In DXIL, group and device memory barriers share this function and differ in an operand, so a
// match doesn't tell which kind it is.
bool BuilderOrva::IsBarrierCall(const llvm::Instruction *instruction) const {
    return IsCallOf(instruction, "dx.op.barrier");
}

} // namespace PlexJit
