// Arithmetic, conversions and bit operations, by the number of their operands and results, and the dot
// products.

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/DefinedResults.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/passes/LoweringReport.h"

using llvm::Value;

namespace {

// Always a new value: in code that never runs, x can be the very call that this replaces.
Value *cast(IrBuilder &builder, llvm::Instruction::CastOps operation, Value *x, llvm::Type *type) {
    // CreateCast returns x itself when the types are equal, and castIsValid lets a bitcast to the
    // same type pass, so equality is refused separately.
    if (x->getType() == type || !llvm::CastInst::castIsValid(operation, x->getType(), type))
        throw LoweringError("operands of a wrong type");
    return builder.CreateCast(operation, x, type);
}

// The sum of the differences of four bytes; where the reference's byte is 0 it counts as none.
Value *emitMsad(IrBuilder &builder, Value *reference, Value *source, Value *sum) {
    llvm::Constant *zero = llvm::ConstantInt::get(reference->getType(), 0);
    // With reference 0x0305, source 0x0901 and sum 10, the low bytes 5 and 1 add 4, the next ones
    // 3 and 9 add 6, and the two zero bytes of the reference add nothing, which gives 20.
    for (uint32_t shift = 0; shift < 32; shift += 8) {
        Value *r = builder.CreateAnd(builder.CreateLShr(reference, shift), 255);
        Value *s = builder.CreateAnd(builder.CreateLShr(source, shift), 255);
        Value *above = builder.CreateSub(s, r);
        Value *below = builder.CreateSub(r, s);
        Value *difference = builder.CreateSelect(builder.CreateICmpUGE(r, s), below, above);
        sum = builder.CreateAdd(sum, builder.CreateSelect(builder.CreateICmpEQ(r, zero), zero, difference));
    }
    return sum;
}

// x is of the right kind; type is that of the result.
Value *emitUnary(IrBuilder &b, DxilOpcode opcode, Value *x, llvm::Type *type) {
    using enum DxilOpcode;
    switch (opcode) {
    case FAbs:
        return EmitFAbs(b, x);
    case Saturate:
        return EmitFSat(b, x);
    case IsNaN:
        return b.CreateFCmpUNO(x, x);
    case IsInf:
        // The absolute value lets one comparison find both infinities. The comparison is ordered,
        // so NaN gives false.
        return b.CreateFCmpOEQ(EmitFAbs(b, x), llvm::ConstantFP::getInfinity(x->getType()));
    case IsFinite:
        return EmitIsFinite(b, x);
    case IsNormal:
        return EmitIsNormal(b, x);
    case Cos:
        return EmitCos(b, x);
    case Sin:
        return EmitSin(b, x);
    case Tan: {
        // A statement of its own fixes that the cosine is emitted before the sine; C++ leaves the
        // order of arguments open.
        Value *cosine = EmitCos(b, x);
        return b.CreateFDiv(EmitSin(b, x), cosine);
    }
    case Acos:
        return EmitACos(b, x);
    case Asin:
        return EmitASin(b, x);
    case Atan:
        return EmitATan(b, x);
    case Hcos:
        return EmitCosh(b, x);
    case Hsin:
        return EmitSinh(b, x);
    case Htan:
        return EmitTanh(b, x);
    case Exp:
        return EmitFExp(b, x);
    case Frc:
        // Counts up from the floor, so -1.25 gives -1.25 - (-2) = 0.75.
        return b.CreateFSub(x, EmitFloor(b, x));
    case Log:
        return EmitFLog(b, x);
    case Sqrt:
        return EmitSqrt(b, x);
    case Rsqrt:
        return b.CreateFDiv(llvm::ConstantFP::get(x->getType(), 1.0), EmitSqrt(b, x));
    case Round_ne:
        return EmitRoundNE(b, x);
    case Round_ni:
        return EmitFloor(b, x);
    case Round_pi:
        return EmitCeil(b, x);
    case Round_z:
        return EmitRoundZ(b, x);
    case Bfrev:
        return EmitBfrev(b, x);
    // These count in the operand's type.
    case Countbits:
        return b.CreateZExtOrTrunc(EmitCountbits(b, x), type);
    case FirstbitLo: // shaders know by 0xFFFFFFFF, whatever the operand's width, that no bit is set
        // Tests x rather than the count, since sixteen set bits would be widened to 0x0000FFFF.
        return b.CreateSelect(b.CreateIsNull(x), llvm::ConstantInt::get(type, UINT32_MAX),
                              b.CreateZExtOrTrunc(EmitFirstbitLo(b, x), type));
    case FirstbitHi:
        return b.CreateZExtOrTrunc(EmitFirstbitHi(b, x), type);
    case FirstbitSHi:
        return b.CreateZExtOrTrunc(EmitFirstbitSHi(b, x), type);
    case LegacyF32ToF16: {
        // 1.0 becomes the half 0x3C00 and then, with the upper bits clear, the i32 0x00003C00.
        Value *half = cast(b, llvm::Instruction::FPTrunc, x, b.getHalfTy());
        return cast(b, llvm::Instruction::ZExt, b.CreateBitCast(half, b.getInt16Ty()), type);
    }
    case LegacyF16ToF32: {
        // Only the low 16 bits matter: 0xABCD3C00 gives 1.0.
        Value *half = cast(b, llvm::Instruction::Trunc, x, b.getInt16Ty());
        return cast(b, llvm::Instruction::FPExt, b.CreateBitCast(half, b.getHalfTy()), type);
    }
    case LegacyDoubleToFloat:
        return cast(b, llvm::Instruction::FPTrunc, x, type);
    case LegacyDoubleToSInt32:
        // For NaN or a number outside the integer's range LLVM's conversion gives poison. The
        // freeze turns that into some fixed value, the same for all uses, so it can't spread.
        return b.CreateFreeze(cast(b, llvm::Instruction::FPToSI, x, type));
    case LegacyDoubleToUInt32:
        return b.CreateFreeze(cast(b, llvm::Instruction::FPToUI, x, type));
    default: // the bitcasts
        // The validity test in cast, which wants equal sizes, is the only check that the operands
        // of bitcasts get.
        return cast(b, llvm::Instruction::BitCast, x, type);
    }
}

} // namespace

// Sorts by ranges of the enum, so each range has to stay contiguous: an opcode inserted between
// two ends would be emitted like its neighbours. The dot products lie outside these ranges and
// have methods of their own.
void DXILLoweringPass::EmitSimpleOp(llvm::CallInst *call, DxilOpcode opcode) {
    using enum DxilOpcode;
    const auto isFrom = [=](DxilOpcode first, DxilOpcode last) { return first <= opcode && opcode <= last; };
    if (isFrom(FAbs, FirstbitSHi) || isFrom(BitcastI16toF16, LegacyDoubleToUInt32))
        EmitUnaryOp(call, opcode);
    else if (isFrom(FMax, UMin))
        EmitBinaryOp(call, opcode);
    else if (isFrom(IMul, USubb))
        EmitBinaryTwoDst(call, opcode);
    else if (isFrom(Fmad, Bfi))
        EmitTenaryOp(call, opcode);
    else
        RejectOperation(call, "DXILLoweringPass::EmitSimpleOp", "opcode not implemented");
}

void DXILLoweringPass::EmitUnaryOp(llvm::CallInst *call, DxilOpcode opcode) {
    llvm::Type *type = call->getType();
    Value *x = Operand(call, 1);
    // The order of the enum decides: up to Round_z the operand is floating-point, from there to
    // FirstbitSHi an integer. The conversions and bitcasts after that are checked by cast.
    if (opcode <= DxilOpcode::Round_z)
        CheckFloats(call, 1, 1);
    else if (opcode <= DxilOpcode::FirstbitSHi) {
        CheckIntegers(call, 1, 1);
        // The counts are resized to this type, which works between integers only.
        if (!type->isIntegerTy())
            throw LoweringError("the result has a wrong type");
    }

    ReplaceResult(call, emitUnary(*builder, opcode, x, type));
}

void DXILLoweringPass::EmitBinaryOp(llvm::CallInst *call, DxilOpcode opcode) {
    using enum DxilOpcode;
    Value *a = Operand(call, 1), *b = Operand(call, 2);
    if (opcode <= FMin) {
        CheckFloats(call, 1, 2);
        return ReplaceResult(call, opcode == FMax ? EmitFMax(*builder, a, b) : EmitFMin(*builder, a, b));
    }
    CheckIntegers(call, 1, 2);
    const bool isSigned = opcode <= IMin;
    const bool isMaximum = opcode == IMax || opcode == UMax;
    // One comparison serves all four. For a = 0xFFFFFFFF and b = 1 the signed one is false, so
    // IMax takes b and IMin takes a; the unsigned one is true, so UMax takes a and UMin takes b.
    Value *isNotLess = isSigned ? builder->CreateICmpSGE(a, b) : builder->CreateICmpUGE(a, b);
    ReplaceResult(call, builder->CreateSelect(isNotLess, isMaximum ? a : b, isMaximum ? b : a));
}

void DXILLoweringPass::EmitBinaryTwoDst(llvm::CallInst *call, DxilOpcode opcode) {
    using enum DxilOpcode;
    Value *a = Operand(call, 1), *b = Operand(call, 2);
    llvm::Type *type = CheckIntegers(call, 1, 2);
    Value *first, *second;
    switch (opcode) {
    case IMul:
    case UMul: {
        const bool isSigned = opcode == IMul;
        llvm::Type *wide = builder->getInt64Ty(), *word = builder->getInt32Ty();
        if (type != word)
            throw LoweringError("operands of a wrong type");
        // In 64 bits the product is exact. IMul of -2 and 3 gives 0xFFFFFFFFFFFFFFFA, so high
        // 0xFFFFFFFF and low 0xFFFFFFFA; UMul of the same bits gives 0x2FFFFFFFA, so high 2 and
        // the same low word.
        Value *product = builder->CreateMul(builder->CreateIntCast(a, wide, isSigned),
                                            builder->CreateIntCast(b, wide, isSigned));
        first = builder->CreateTrunc(builder->CreateLShr(product, 32), word, isSigned ? "IMul_h" : "UMul_h");
        second = builder->CreateTrunc(product, word, isSigned ? "IMul_l" : "UMul_l");
        break;
    }
    case UDiv:
        first = EmitDivision(*builder, llvm::Instruction::UDiv, a, b);
        second = EmitDivision(*builder, llvm::Instruction::URem, a, b);
        break;
    case UAddc:
        first = builder->CreateAdd(a, b);
        // A sum that wrapped is below either addend: for i32, 0xFFFFFFFF + 2 is 1, and the carry
        // is set.
        second = builder->CreateICmpUGT(a, first);
        break;
    default: // USubb
        first = builder->CreateSub(a, b);
        // A difference that wrapped is above a: for i32, 1 - 2 is 0xFFFFFFFF, and the borrow is
        // set.
        second = builder->CreateICmpUGT(first, a);
    }
    auto *pair = llvm::dyn_cast<llvm::StructType>(call->getType());
    // The fields have to be exactly these: two words for the products, the operands' type and an
    // i1 for carry and borrow.
    if (!pair || pair->elements() != llvm::makeArrayRef({first->getType(), second->getType()}))
        throw LoweringError("the result has a wrong type");
    // Built on the call's own type, since LLVM keeps named structs with equal fields apart and
    // ReplaceResult would refuse another one.
    Value *half = builder->CreateInsertValue(llvm::UndefValue::get(pair), first, 0);
    ReplaceResult(call, builder->CreateInsertValue(half, second, 1));
}

void DXILLoweringPass::EmitTenaryOp(llvm::CallInst *call, DxilOpcode opcode) {
    using enum DxilOpcode;
    Value *a = Operand(call, 1), *b = Operand(call, 2), *c = Operand(call, 3);
    if (opcode <= Fma) {
        CheckFloats(call, 1, 3);
        return ReplaceResult(call, builder->CreateFAdd(builder->CreateFMul(a, b), c));
    }
    // Bfi has a fourth integer, which is read only at the end and has to be checked here with the
    // rest.
    CheckIntegers(call, 1, opcode == Bfi ? 4 : 3);
    switch (opcode) {
    case IMad:
    case UMad:
        // The low bits of a product and a sum don't depend on the sign, so both opcodes share
        // this.
        return ReplaceResult(call, builder->CreateAdd(builder->CreateMul(a, b), c));
    case Msad:
        return ReplaceResult(call, emitMsad(*builder, a, b, c));
    case Ibfe:
        return ReplaceResult(call, EmitIbfe(*builder, a, b, c));
    case Ubfe:
        return ReplaceResult(call, EmitUbfe(*builder, a, b, c));
    default: // Bfi
        return ReplaceResult(call, EmitBfi(*builder, a, b, c, Operand(call, 4)));
    }
}

// The first vector's components come before the second's: with three components, operand 1 is
// multiplied by 4, 2 by 5 and 3 by 6. There has to be at least one component, or there is no value
// to put in place.
void DXILLoweringPass::EmitDot(llvm::CallInst *call, uint32_t components) {
    CheckFloats(call, 1, 2 * components);
    llvm::Value *sum = nullptr;
    for (uint32_t i = 1; i <= components; ++i) {
        llvm::Value *product = builder->CreateFMul(Operand(call, i), Operand(call, components + i));
        // Starting with the first product instead of 0.0 keeps a sum of negative zeros negative.
        sum = sum ? builder->CreateFAdd(sum, product) : product;
    }
    ReplaceResult(call, sum);
}

void DXILLoweringPass::EmitDot2AddHalf(llvm::CallInst *call) {
    // Operand 1 is the accumulator, 2 and 3 are one vector, 4 and 5 the other.
    llvm::Type *pair = llvm::FixedVectorType::get(CheckFloats(call, 2, 4), 2);
    auto makePair = [&](unsigned first) {
        llvm::Value *lower = builder->CreateInsertElement(llvm::Constant::getNullValue(pair),
                                                          Operand(call, first), uint64_t(0));
        return builder->CreateInsertElement(lower, Operand(call, first + 1), 1);
    };
    llvm::Value *products = builder->CreateFMul(makePair(2), makePair(4));
    // The products are rounded to halves, but their sum may be larger than any half.
    llvm::Type *wide = llvm::FixedVectorType::get(CheckFloats(call, 1, 1), 2);
    // In 200 * 200 + 200 * 200 each product, 40000, fits a half, whose largest finite value is
    // 65504, but the sum of 80000 doesn't.
    products = builder->CreateFPCast(products, wide);
    llvm::Value *sum = builder->CreateFAdd(builder->CreateExtractElement(products, uint64_t(0)),
                                           builder->CreateExtractElement(products, 1));
    ReplaceResult(call, builder->CreateFAdd(sum, Operand(call, 1)));
}

void DXILLoweringPass::EmitDot4AddPacked(llvm::CallInst *call, bool isSigned) {
    if (!CheckIntegers(call, 1, 3)->isIntegerTy(32))
        throw LoweringError("operands of a wrong type");
    llvm::Type *bytes = llvm::FixedVectorType::get(builder->getInt8Ty(), 4);
    llvm::FunctionCallee product =
        module->getOrInsertFunction(isSigned ? "llvm.vexla.sau.dp4.v4i8.rr" : "llvm.vexla.sau.dp4m.v4i8.rr",
                                    llvm::FunctionType::get(builder->getInt32Ty(), {bytes, bytes}, false));
    llvm::Value *accumulator = Operand(call, 1), *a = Operand(call, 2), *b = Operand(call, 3);
    auto dot = [&](llvm::Value *first) {
        return builder->CreateCall(product,
                                   {builder->CreateBitCast(first, bytes), builder->CreateBitCast(b, bytes)});
    };
    if (isSigned)
        return ReplaceResult(call, builder->CreateAdd(dot(a), accumulator));
    // The core takes the first factor's bytes with a sign, so their top bits are multiplied apart.
    llvm::Value *top = dot(builder->CreateAnd(builder->CreateLShr(a, 7), 0x01010101));
    // Each byte of a is 128 times its top bit plus this rest, and both parts are non-negative as
    // signed bytes. 0x83 splits into 1 and 3; with 2 in b the dot products are 2 and 6, and 2 *
    // 128 + 6 = 262 = 131 * 2. The shift by 7 below is the factor 128.
    llvm::Value *rest = dot(builder->CreateAnd(a, 0x7F7F7F7F));
    ReplaceResult(call,
                  builder->CreateAdd(builder->CreateAdd(rest, accumulator), builder->CreateShl(top, 7)));
}
