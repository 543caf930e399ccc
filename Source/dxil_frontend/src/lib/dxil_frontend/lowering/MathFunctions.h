// Math and bit operations of shaders, each built at the builder's insertion point. They give the value to
// use. None of them has fast-math flags.
#pragma once

#include <llvm/IR/IRBuilder.h>

using IrBuilder = llvm::IRBuilder<>;

llvm::Value *EmitFAbs(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitCeil(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitFloor(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitRoundNE(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitRoundZ(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitCos(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitSin(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitSqrt(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitFExp(IrBuilder &builder, llvm::Value *x); // base 2
llvm::Value *EmitFLog(IrBuilder &builder, llvm::Value *x); // base 2
llvm::Value *EmitFMax(IrBuilder &builder, llvm::Value *a, llvm::Value *b);
llvm::Value *EmitFMin(IrBuilder &builder, llvm::Value *a, llvm::Value *b);
llvm::Value *EmitFSat(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitIsFinite(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitIsNormal(IrBuilder &builder, llvm::Value *x);

// Polynomials, good to about four digits.
llvm::Value *EmitACos(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitASin(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitATan(IrBuilder &builder, llvm::Value *x);

llvm::Value *EmitCosh(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitSinh(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitTanh(IrBuilder &builder, llvm::Value *x);

llvm::Value *EmitBfrev(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitCountbits(IrBuilder &builder, llvm::Value *x);
// Zeros above, or below, the first set bit; the number of bits when none is set.
llvm::Value *EmitFirstbitHi(IrBuilder &builder, llvm::Value *x);
llvm::Value *EmitFirstbitLo(IrBuilder &builder, llvm::Value *x);
// Copies of the sign above the first bit that differs from it.
llvm::Value *EmitFirstbitSHi(IrBuilder &builder, llvm::Value *x);

// Bit fields. Where a field would end past the highest bit it ends there.
llvm::Value *EmitIbfe(IrBuilder &builder, llvm::Value *width, llvm::Value *offset, llvm::Value *value);
llvm::Value *EmitUbfe(IrBuilder &builder, llvm::Value *width, llvm::Value *offset, llvm::Value *value);
llvm::Value *EmitBfi(IrBuilder &builder, llvm::Value *width, llvm::Value *offset, llvm::Value *value,
                     llvm::Value *base);

// The operation stays in the module: the warp passes know the thread's place in its group.
llvm::Value *EmitThreadIdInGroup(IrBuilder &builder, uint32_t component);
