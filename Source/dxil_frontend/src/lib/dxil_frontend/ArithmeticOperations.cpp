// Arithmetic, conversions and bit operations, by the number of their operands and results.

#include "dxil_frontend/DxilCall.h"
#include "dxil_frontend/DXILLoweringPass.h"
#include "dxil_frontend/LoweringReport.h"

using llvm::Value;

namespace {

// Always a new value: in code that never runs, x can be the very call that this replaces.
Value *cast(IrBuilder &builder, llvm::Instruction::CastOps operation, Value *x, llvm::Type *type) {
    // LLVM accepts a bitcast to the same type, but CreateCast would then hand back x itself, hence
    // the separate test. castIsValid turns down the rest, such as a truncation to a wider type.
    if (x->getType() == type || !llvm::CastInst::castIsValid(operation, x->getType(), type))
        throw LoweringError("operands of a wrong type");
    return builder.CreateCast(operation, x, type);
}

// The sum of the differences of four bytes; where the reference's byte is 0 it counts as none.
Value *emitMsad(IrBuilder &builder, Value *reference, Value *source, Value *sum) {
    llvm::Constant *zero = llvm::ConstantInt::get(reference->getType(), 0);
    // Goes through the bytes from the lowest up. Reference 0x00000510 and source 0x07000208 add 8
    // and 3; the two upper bytes add nothing, as the reference is 0 there.
    for (uint32_t shift = 0; shift < 32; shift += 8) {
        Value *r = builder.CreateAnd(builder.CreateLShr(reference, shift), 255);
        Value *s = builder.CreateAnd(builder.CreateLShr(source, shift), 255);
        Value *above = builder.CreateSub(s, r);
        Value *below = builder.CreateSub(r, s);
        // Both differences are computed and the one that didn't wrap is chosen, which gives the
        // absolute value without signed arithmetic.
        Value *difference = builder.CreateSelect(builder.CreateICmpUGE(r, s), below, above);
        sum = builder.CreateAdd(sum, builder.CreateSelect(builder.CreateICmpEQ(r, zero), zero, difference));
    }
    return sum;
}

} // namespace

// Sorts operations by the shape of their operands. The methods below rely on these ranges: their
// default branches take whatever number remains.
void DXILLoweringPass::EmitSimpleOp(llvm::CallInst *call, uint32_t opcode) {
    if ((opcode >= 6 && opcode <= 34) || (opcode >= 124 && opcode <= 134))
        EmitUnaryOp(call, opcode);
    else if (opcode >= 35 && opcode <= 40)
        EmitBinaryOp(call, opcode);
    else if (opcode >= 41 && opcode <= 45)
        EmitBinaryTwoDst(call, opcode);
    else if (opcode >= 46 && opcode <= 53)
        EmitTenaryOp(call, opcode);
    else
        RejectOperation(call, "DXILLoweringPass::EmitSimpleOp", "opcode not implemented");
}

// Operand 0 of the call is the opcode, so x is operand 1. The conversions from 124 on aren't
// checked up front; cast checks each of their steps instead.
void DXILLoweringPass::EmitUnaryOp(llvm::CallInst *call, uint32_t opcode) {
    IrBuilder &b = *builder;
    llvm::Type *type = call->getType();
    Value *x = Operand(call, 1);
    if (opcode <= 29)
        CheckFloats(call, 1, 1);
    else if (opcode <= 34) {
        CheckIntegers(call, 1, 1);
        // The bit counts are resized to the type of the result, which works only between integers.
        if (!type->isIntegerTy())
            throw LoweringError("the result has a wrong type");
    }

    auto emit = [&]() -> Value * {
        switch (opcode) {
        case 6: // FAbs
            return EmitFAbs(b, x);
        case 7: // Saturate
            return EmitFSat(b, x);
        case 8: // IsNaN
            // An unordered comparison of a value with itself is true only for NaN.
            return b.CreateFCmpUNO(x, x);
        case 9: // IsInf
            // Without the sign, one comparison covers both infinities; being ordered, it is false
            // for NaN.
            return b.CreateFCmpOEQ(EmitFAbs(b, x), llvm::ConstantFP::getInfinity(x->getType()));
        case 10:
            return EmitIsFinite(b, x);
        case 11:
            return EmitIsNormal(b, x);
        case 12:
            return EmitCos(b, x);
        case 13:
            return EmitSin(b, x);
        case 14: { // Tan
            // A statement of its own fixes the order of the emitted code, since C++ doesn't say
            // which argument of a call is evaluated first.
            Value *cosine = EmitCos(b, x);
            return b.CreateFDiv(EmitSin(b, x), cosine);
        }
        case 15:
            return EmitACos(b, x);
        case 16:
            return EmitASin(b, x);
        case 17:
            return EmitATan(b, x);
        case 18:
            return EmitCosh(b, x);
        case 19:
            return EmitSinh(b, x);
        case 20:
            return EmitTanh(b, x);
        case 21:
            return EmitFExp(b, x);
        case 22: // Frc
            // Rounding down rather than towards zero keeps the fraction of a negative number
            // positive: -1.25 gives -1.25 - (-2) = 0.75.
            return b.CreateFSub(x, EmitFloor(b, x));
        case 23:
            return EmitFLog(b, x);
        case 24:
            return EmitSqrt(b, x);
        case 25: // Rsqrt
            return b.CreateFDiv(llvm::ConstantFP::get(x->getType(), 1.0), EmitSqrt(b, x));
        case 26:
            return EmitRoundNE(b, x);
        case 27: // Round_ni
            return EmitFloor(b, x);
        case 28: // Round_pi
            return EmitCeil(b, x);
        case 29:
            return EmitRoundZ(b, x);
        case 30:
            return EmitBfrev(b, x);
        // These count in the operand's type.
        case 31:
            return b.CreateZExtOrTrunc(EmitCountbits(b, x), type);
        case 32:
            return b.CreateZExtOrTrunc(EmitFirstbitLo(b, x), type);
        case 33:
            return b.CreateZExtOrTrunc(EmitFirstbitHi(b, x), type);
        case 34:
            return b.CreateZExtOrTrunc(EmitFirstbitSHi(b, x), type);
        case 130: { // LegacyF32ToF16
            // The half's bits end up in the low 16 bits of the result with zeros above: 1.0 gives
            // 0x3C00.
            Value *half = cast(b, llvm::Instruction::FPTrunc, x, b.getHalfTy());
            return cast(b, llvm::Instruction::ZExt, b.CreateBitCast(half, b.getInt16Ty()), type);
        }
        case 131: { // LegacyF16ToF32
            // Only the low 16 bits count; what the operand holds above them is dropped.
            Value *half = cast(b, llvm::Instruction::Trunc, x, b.getInt16Ty());
            return cast(b, llvm::Instruction::FPExt, b.CreateBitCast(half, b.getHalfTy()), type);
        }
        case 132: // LegacyDoubleToFloat
            return cast(b, llvm::Instruction::FPTrunc, x, type);
        case 133: // LegacyDoubleToSInt32
            return cast(b, llvm::Instruction::FPToSI, x, type);
        case 134: // LegacyDoubleToUInt32
            return cast(b, llvm::Instruction::FPToUI, x, type);
        default: // the bitcasts, 124 to 129
            return cast(b, llvm::Instruction::BitCast, x, type);
        }
    };
    ReplaceResult(call, emit());
}

void DXILLoweringPass::EmitBinaryOp(llvm::CallInst *call, uint32_t opcode) {
    Value *a = Operand(call, 1), *b = Operand(call, 2);
    if (opcode <= 36) {
        CheckFloats(call, 1, 2);
        return ReplaceResult(call, opcode == 35 ? EmitFMax(*builder, a, b) : EmitFMin(*builder, a, b));
    }
    CheckIntegers(call, 1, 2);
    const bool isSigned = opcode <= 38;
    const bool isMaximum = opcode == 37 || opcode == 39;
    // One comparison serves all four operations; only its signedness and the order of the choices
    // differ. For a = -1 and b = 3 the signed minimum (38) picks a, while the unsigned one (40)
    // sees a as 0xFFFFFFFF and picks b.
    Value *isNotLess = isSigned ? builder->CreateICmpSGE(a, b) : builder->CreateICmpUGE(a, b);
    ReplaceResult(call, builder->CreateSelect(isNotLess, isMaximum ? a : b, isMaximum ? b : a));
}

// Computes two results and packs them into the structure that the call returns, in the order
// first, second.
void DXILLoweringPass::EmitBinaryTwoDst(llvm::CallInst *call, uint32_t opcode) {
    Value *a = Operand(call, 1), *b = Operand(call, 2);
    llvm::Type *type = CheckIntegers(call, 1, 2);
    Value *first, *second;
    switch (opcode) {
    case 41:   // IMul
    case 42: { // UMul
        const bool isSigned = opcode == 41;
        llvm::Type *wide = builder->getInt64Ty(), *word = builder->getInt32Ty();
        if (type != word)
            throw LoweringError("operands of a wrong type");
        // In 64 bits the product of two 32-bit numbers can't overflow. Signed, -2 * 3 gives
        // 0xFFFFFFFF as the high and 0xFFFFFFFA as the low half. A logical shift will do even
        // then, because the truncation drops the bits in which an arithmetic one would differ.
        Value *product = builder->CreateMul(builder->CreateIntCast(a, wide, isSigned),
                                            builder->CreateIntCast(b, wide, isSigned));
        first = builder->CreateTrunc(builder->CreateLShr(product, 32), word, isSigned ? "IMul_h" : "UMul_h");
        second = builder->CreateTrunc(product, word, isSigned ? "IMul_l" : "UMul_l");
        break;
    }
    case 43: // UDiv
        first = builder->CreateUDiv(a, b);
        second = builder->CreateURem(a, b);
        break;
    case 44: // UAddc
        first = builder->CreateAdd(a, b);
        // The sum wrapped exactly if it is less than an operand: in 32 bits 0xFFFFFFFF + 2 gives
        // 1, so there is a carry.
        second = builder->CreateICmpUGT(a, first);
        break;
    default: // USubb
        first = builder->CreateSub(a, b);
        // The difference wrapped exactly if it is greater than a: 1 - 2 gives 0xFFFFFFFF, so there
        // is a borrow.
        second = builder->CreateICmpUGT(first, a);
    }
    auto *pair = llvm::dyn_cast<llvm::StructType>(call->getType());
    // The fields must match exactly, two integers of the operands' type for 41 to 43, an integer
    // and an i1 for 44 and 45; inserting a value of another type would make invalid IR.
    if (!pair || pair->elements() != llvm::makeArrayRef({first->getType(), second->getType()}))
        throw LoweringError("the result has a wrong type");
    // Both fields are filled, so nothing of the undefined start value remains.
    Value *half = builder->CreateInsertValue(llvm::UndefValue::get(pair), first, 0);
    ReplaceResult(call, builder->CreateInsertValue(half, second, 1));
}

void DXILLoweringPass::EmitTenaryOp(llvm::CallInst *call, uint32_t opcode) {
    Value *a = Operand(call, 1), *b = Operand(call, 2), *c = Operand(call, 3);
    if (opcode <= 47) { // Fmad, Fma
        CheckFloats(call, 1, 3);
        return ReplaceResult(call, builder->CreateFAdd(builder->CreateFMul(a, b), c));
    }
    // Only Bfi (53) has a fourth operand, which is therefore not fetched at the top with the
    // others.
    CheckIntegers(call, 1, opcode == 53 ? 4 : 3);
    switch (opcode) {
    case 48: // IMad
    case 49: // UMad
        // The low bits of a product and a sum are the same for signed and unsigned numbers, so
        // both share one form.
        return ReplaceResult(call, builder->CreateAdd(builder->CreateMul(a, b), c));
    case 50:
        return ReplaceResult(call, emitMsad(*builder, a, b, c));
    case 51:
        return ReplaceResult(call, EmitIbfe(*builder, a, b, c));
    case 52:
        return ReplaceResult(call, EmitUbfe(*builder, a, b, c));
    default:
        return ReplaceResult(call, EmitBfi(*builder, a, b, c, Operand(call, 4)));
    }
}
