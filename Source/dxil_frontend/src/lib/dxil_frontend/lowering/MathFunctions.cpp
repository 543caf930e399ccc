/*
 * Emits the shader's math at the builder's insert point and returns the resulting value. Where
 * LLVM has an intrinsic, that is used; the inverse and hyperbolic functions are put together from
 * polynomials, exponentials and each other, and bit fields from shifts and masks. Edge cases are
 * settled by selects instead of branches, so no blocks are added, but both alternatives are
 * computed and the one that isn't taken may be NaN or poison. Nothing is kept from one call to the
 * next.
 */
#include "dxil_frontend/lowering/MathFunctions.h"

#include "dxil_frontend/dxil/DxilOpcode.h"

#include <llvm/IR/Module.h>

using llvm::ConstantFP;
using llvm::ConstantInt;
using llvm::Value;
using llvm::Intrinsic::ID;

namespace {

Value *unary(IrBuilder &builder, ID id, Value *x, const char *name = "") {
    return builder.CreateUnaryIntrinsic(id, x, nullptr, name);
}

// a * b + c, rounded once at the end.
Value *fma(IrBuilder &builder, Value *a, Value *b, Value *c) {
    return builder.CreateIntrinsic(llvm::Intrinsic::fma, {a->getType()}, {a, b, c});
}

Value *countZeros(IrBuilder &builder, ID id, Value *x) {
    // The `false` defines the count for 0: it is the width of the type, 32 for an i32, instead of
    // poison.
    return builder.CreateBinaryIntrinsic(id, x, builder.getFalse());
}

Value *infinity(llvm::Type *type) {
    return ConstantFP::getInfinity(type);
}

} // namespace

Value *EmitFAbs(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::fabs, x, "FAbs");
}
Value *EmitCeil(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::ceil, x, "Ceil");
}
Value *EmitFloor(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::floor, x, "Floor");
}
// Ties go to the even neighbour in LLVM's default rounding mode: 2.5 becomes 2 and 3.5 becomes 4.
Value *EmitRoundNE(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::nearbyint, x, "RoundNE");
}
Value *EmitRoundZ(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::trunc, x, "RoundZ");
}
Value *EmitCos(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::cos, x, "Cos");
}
Value *EmitSin(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::sin, x, "Sin");
}
Value *EmitSqrt(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::sqrt, x, "Sqrt");
}
// To base 2, not e: 3 gives 8. halfOfExponentials scales its argument for this reason.
Value *EmitFExp(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::exp2, x, "FExp");
}
Value *EmitFLog(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::log2, x, "FLog");
}
// If one operand is NaN the result is the other one, which EmitFSat relies on and EmitATan has to
// make up for.
Value *EmitFMax(IrBuilder &builder, Value *a, Value *b) {
    return builder.CreateBinaryIntrinsic(llvm::Intrinsic::maxnum, a, b, nullptr, "FMax");
}
Value *EmitFMin(IrBuilder &builder, Value *a, Value *b) {
    return builder.CreateBinaryIntrinsic(llvm::Intrinsic::minnum, a, b, nullptr, "FMin");
}

// The constants come first, so that a NaN ends as 0.
Value *EmitFSat(IrBuilder &builder, Value *x) {
    Value *positive = EmitFMax(builder, ConstantFP::get(x->getType(), 0.0), x);
    Value *result = EmitFMin(builder, ConstantFP::get(x->getType(), 1.0), positive);
    result->setName("FSat");
    return result;
}

Value *EmitIsFinite(IrBuilder &builder, Value *x) {
    // The ordered comparison is false for NaN, and the absolute value lets one test cover both
    // infinities.
    return builder.CreateFCmpOLT(EmitFAbs(builder, x), infinity(x->getType()), "IsFinite");
}

Value *EmitIsNormal(IrBuilder &builder, Value *x) {
    llvm::Type *type = x->getType();
    Value *smallest =
        ConstantFP::get(type, llvm::APFloat::getSmallestNormalized(type->getScalarType()->getFltSemantics()));
    // Zero and denormals pass this test, and fail the next one for being below the smallest normal
    // number.
    Value *finite = EmitIsFinite(builder, x);
    Value *largeEnough = builder.CreateFCmpOGE(EmitFAbs(builder, x), smallest);
    return builder.CreateAnd(finite, largeEnough, "IsNormal");
}

// Approximates acos(|x|) by sqrt(1 - |x|) times a cubic polynomial in |x|, worked out from the
// highest coefficient down. Beyond 1 the root is of a negative number, so the result is NaN.
Value *EmitACos(IrBuilder &builder, Value *x) {
    auto constant = [&](double value) { return ConstantFP::get(x->getType(), value); };
    Value *a = EmitFAbs(builder, x);
    Value *p = constant(-0.0187293f);
    for (float next : {0.0742610f, -0.2121144f, 1.570729f})
        p = builder.CreateFAdd(builder.CreateFMul(a, p), constant(next));
    Value *w = builder.CreateFMul(EmitSqrt(builder, builder.CreateFSub(constant(1.0), a)), p);
    // Mirrored for a negative x: pi - w.
    Value *mirrored = builder.CreateFAdd(builder.CreateFMul(w, constant(-2.0)), constant(3.141593f));
    // The select holds pi - 2w, and adding w below makes it pi - w. For x = -0.5, w is about
    // 1.04715, the select gives 1.04729 and the sum is 2.09444.
    Value *isNegative = builder.CreateFCmpOLT(x, constant(0.0));
    return builder.CreateFAdd(builder.CreateSelect(isNegative, mirrored, constant(0.0)), w, "ACos");
}

// Takes its accuracy, and the NaN for |x| above 1, from EmitACos.
Value *EmitASin(IrBuilder &builder, Value *x) {
    return builder.CreateFSub(ConstantFP::get(x->getType(), 1.570796f), EmitACos(builder, x), "ASin");
}

Value *EmitATan(IrBuilder &builder, Value *x) {
    llvm::Type *type = x->getType();
    auto constant = [&](double value) { return ConstantFP::get(type, value); };
    Value *one = constant(1.0);
    // Brings the argument into 0 to 1: t is |x| up to 1 and 1/|x| above, so 0.5 and 2 both give
    // 0.5. An infinity gives 0, and ends as pi/2.
    Value *largest = EmitFMax(builder, EmitFAbs(builder, x), one);
    Value *smallest = EmitFMin(builder, EmitFAbs(builder, x), one);
    Value *t = builder.CreateFMul(builder.CreateFDiv(one, largest), smallest);
    Value *u = builder.CreateFMul(t, t);
    Value *p = constant(0.020835);
    for (double next : {-0.085133, 0.180141, -0.330299, 0.999866})
        p = fma(builder, u, p, constant(next));

    // Above 1 the polynomial was taken of 1/x, and the result is pi/2 less it.
    Value *r = builder.CreateFMul(p, t);
    // With r = atan(t) this is pi/2 - 2r, and adding r once more leaves pi/2 - r. For x = 2, r is
    // about 0.46365, the complement 0.64349 and v 1.10714.
    Value *complement = fma(builder, r, constant(-2.0), constant(1.570796));
    Value *isLarge = builder.CreateFCmpOLT(one, EmitFAbs(builder, x));
    llvm::Type *bits = builder.getIntNTy(type->getPrimitiveSizeInBits());
    // The mask keeps all bits of the complement or none. None is +0.0, so up to 1 the sum is just
    // t * p.
    Value *mask = builder.CreateSelect(isLarge, llvm::Constant::getAllOnesValue(bits),
                                       llvm::Constant::getNullValue(bits));
    Value *correction =
        builder.CreateBitCast(builder.CreateAnd(mask, builder.CreateBitCast(complement, bits)), type);
    Value *v = fma(builder, t, p, correction);

    // The limit doesn't change the sign, and k < -k holds just for negative numbers.
    Value *k = EmitFMin(builder, x, one);
    Value *isNegative = builder.CreateFCmpOLT(k, builder.CreateFNeg(k));
    Value *withSign = builder.CreateSelect(isNegative, builder.CreateFNeg(v), v);
    // The minimum and maximum above drop a NaN and go on with 1, which would end as 0.78541. This
    // puts the NaN back.
    return builder.CreateSelect(builder.CreateFCmpUNO(x, x), ConstantFP::getNaN(type), withSign, "ATan");
}

namespace {

// Half the sum of e^x and sign * e^-x.
Value *halfOfExponentials(IrBuilder &builder, Value *x, bool isSum, const char *name) {
    const double log2OfE = 1.4426950408889634;
    // e^x is 2^(x * log2(e)). For x = 1 the two powers are about 2.71828 and 0.36788, so the sum
    // gives 1.54308 and the difference 1.17520.
    Value *y = builder.CreateFMul(x, ConstantFP::get(x->getType(), log2OfE));
    Value *growing = EmitFExp(builder, y);
    Value *falling = EmitFExp(builder, builder.CreateFNeg(y));
    if (!isSum)
        falling = builder.CreateFNeg(falling);
    return builder.CreateFMul(builder.CreateFAdd(falling, growing), ConstantFP::get(x->getType(), 0.5), name);
}

} // namespace

Value *EmitCosh(IrBuilder &builder, Value *x) {
    return halfOfExponentials(builder, x, true, "Cosh");
}
Value *EmitSinh(IrBuilder &builder, Value *x) {
    return halfOfExponentials(builder, x, false, "Sinh");
}

Value *EmitTanh(IrBuilder &builder, Value *x) {
    llvm::Type *type = x->getType();
    Value *cosh = EmitCosh(builder, x);
    Value *quotient = builder.CreateFDiv(EmitSinh(builder, x), cosh);
    // Once the exponentials overflow, the quotient is no number.
    Value *isNegative = builder.CreateFCmpOLT(x, ConstantFP::get(type, 0.0));
    // In single precision x = 100 asks for 2^144, which is infinite, and infinity by infinity is
    // NaN. A NaN in x fails the test for infinity and comes through in the quotient.
    Value *limit = builder.CreateSelect(isNegative, ConstantFP::get(type, -1.0), ConstantFP::get(type, 1.0));
    return builder.CreateSelect(builder.CreateFCmpOEQ(cosh, infinity(type)), limit, quotient, "Tanh");
}

Value *EmitBfrev(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::bitreverse, x);
}
Value *EmitCountbits(IrBuilder &builder, Value *x) {
    return unary(builder, llvm::Intrinsic::ctpop, x);
}
// Counts from the top bit down: an i32 of 1 gives 31.
Value *EmitFirstbitHi(IrBuilder &builder, Value *x) {
    return countZeros(builder, llvm::Intrinsic::ctlz, x);
}
Value *EmitFirstbitLo(IrBuilder &builder, Value *x) {
    return countZeros(builder, llvm::Intrinsic::cttz, x);
}

Value *EmitFirstbitSHi(IrBuilder &builder, Value *x) {
    // For a negative number the first 0 bit is sought, which inverting turns into a 1: -8 becomes
    // 7 and gives 29, -1 becomes 0 and gives 32.
    Value *isPositive = builder.CreateICmpSGE(x, ConstantInt::get(x->getType(), 0));
    return countZeros(builder, llvm::Intrinsic::ctlz,
                      builder.CreateSelect(isPositive, x, builder.CreateNot(x)));
}

// Here a shift by the width of the type or more is undefined, but then its result isn't selected.

Value *EmitIbfe(IrBuilder &builder, Value *width, Value *offset, Value *value) {
    llvm::Type *type = value->getType();
    Value *bits = ConstantInt::get(type, type->getIntegerBitWidth());
    offset = builder.CreateAnd(offset, type->getIntegerBitWidth() - 1);
    Value *above = builder.CreateSub(bits, offset);
    // Moves the field to the top, then down again with copies of its sign. Width 8 and offset 4 of
    // 0xF80 shift left by 20 to 0xF8000000, then right by 24 to -8.
    Value *inside = builder.CreateAShr(builder.CreateShl(value, builder.CreateSub(above, width)),
                                       builder.CreateSub(bits, width));
    // For a field that reaches the top bit or beyond: offset 28 and width 8 leave just the upper 4
    // bits.
    Value *tail = builder.CreateAShr(value, offset);
    Value *field = builder.CreateSelect(builder.CreateICmpULT(width, above), inside, tail);
    return builder.CreateSelect(builder.CreateIsNull(width), ConstantInt::get(type, 0), field);
}

Value *EmitUbfe(IrBuilder &builder, Value *width, Value *offset, Value *value) {
    llvm::Type *type = value->getType();
    Value *bits = ConstantInt::get(type, type->getIntegerBitWidth());
    // For an i32 just the low 5 bits count: 36 is taken as 4, and 32 as 0, for which the last
    // select gives 0.
    width = builder.CreateAnd(width, type->getIntegerBitWidth() - 1);
    offset = builder.CreateAnd(offset, type->getIntegerBitWidth() - 1);
    Value *above = builder.CreateSub(bits, offset);
    // As in EmitIbfe, but zeros come in from above: the same field of 0xF80 gives 248.
    Value *inside = builder.CreateLShr(builder.CreateShl(value, builder.CreateSub(above, width)),
                                       builder.CreateSub(bits, width));
    Value *tail = builder.CreateLShr(value, offset);
    Value *field = builder.CreateSelect(builder.CreateICmpULT(width, above), inside, tail);
    return builder.CreateSelect(builder.CreateIsNull(width), ConstantInt::get(type, 0), field, "Ubfe");
}

Value *EmitBfi(IrBuilder &builder, Value *width, Value *offset, Value *value, Value *base) {
    llvm::Type *type = value->getType();
    Value *one = ConstantInt::get(type, 1);
    // Both amounts stay below the width of the type, so none of the shifts is poison.
    width = builder.CreateAnd(width, type->getIntegerBitWidth() - 1);
    offset = builder.CreateAnd(offset, type->getIntegerBitWidth() - 1);
    // Width 8 and offset 4 give the mask 0xFF0. With the value 0xAB and a base of all ones the
    // result is 0xFFFFFABF. A width of 0 gives an empty mask, and the base comes back unchanged.
    Value *mask = builder.CreateShl(builder.CreateSub(builder.CreateShl(one, width), one), offset);
    Value *inserted = builder.CreateAnd(builder.CreateShl(value, offset), mask);
    return builder.CreateOr(inserted, builder.CreateAnd(base, builder.CreateNot(mask)), "Bfi");
}

Value *EmitThreadIdInGroup(IrBuilder &builder, uint32_t component) {
    llvm::Type *i32 = builder.getInt32Ty();
    // Reuses the module's declaration or adds it. The module is found through the insert block, so
    // the builder has to stand in a function of one.
    llvm::FunctionCallee operation = builder.GetInsertBlock()->getModule()->getOrInsertFunction(
        "dx.op.threadIdInGroup.i32", llvm::FunctionType::get(i32, {i32, i32}, false));
    // The opcode comes first and the component second, which is where IndexRanges reads it.
    return builder.CreateCall(
        operation,
        {builder.getInt32(static_cast<uint32_t>(DxilOpcode::ThreadIdInGroup)), builder.getInt32(component)});
}
