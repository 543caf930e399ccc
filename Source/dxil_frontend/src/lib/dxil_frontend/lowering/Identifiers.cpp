// Where a thread stands, the group barrier, and the dot products.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/passes/LoweringReport.h"

// The dispatch loop advances the identifier in the payload from one thread group to the next.
llvm::Value *DXILLoweringPass::EmitGroupId(uint32_t component) {
    llvm::Value *address = builder->CreateInBoundsGEP(
        payload->getValueType(), payload,
        {builder->getInt32(0), builder->getInt32(groupIdField), builder->getInt32(component)});
    llvm::LoadInst *id =
        builder->CreateAlignedLoad(builder->getInt32Ty(), address, llvm::Align(4), "group_id");
    if (PlexJit::compilerOptions.disableDispatchLoop)
        PlexJit::MarkInvariant(id);
    id->setMetadata(PlexJit::hoistMe, PlexJit::MakeMetadataInt(id->getContext(), 1));
    return id;
}

llvm::Value *DXILLoweringPass::EmitThreadId(uint32_t component) {
    llvm::Value *first =
        builder->CreateMul(EmitGroupId(component), builder->getInt32(GetGroupSize(component)));
    return builder->CreateAdd(first, EmitThreadIdInGroup(*builder, component), "thread_id");
}

llvm::Value *DXILLoweringPass::EmitFlattenedThreadIdInGroup() {
    const uint32_t row = GetGroupSize(0);
    llvm::Value *z = EmitThreadIdInGroup(*builder, 2);
    llvm::Value *y = EmitThreadIdInGroup(*builder, 1);
    llvm::Value *x = EmitThreadIdInGroup(*builder, 0);
    llvm::Value *planes = builder->CreateMul(z, builder->getInt32(row * GetGroupSize(1)));
    llvm::Value *rows = builder->CreateMul(y, builder->getInt32(row));
    return builder->CreateAdd(x, builder->CreateAdd(rows, planes));
}

// Whatever memory a barrier is about, it is a full one of the whole group.
void DXILLoweringPass::EmitBarrier() {
    llvm::Type *parameters[] = {builder->getInt32Ty(), builder->getInt8PtrTy()};
    llvm::FunctionCallee marker = module->getOrInsertFunction(
        PlexJit::marker::barrier, llvm::FunctionType::get(builder->getVoidTy(), parameters, false));
    builder->CreateCall(marker,
                        {builder->getInt32(~0u), llvm::ConstantPointerNull::get(builder->getInt8PtrTy())});
}

void DXILLoweringPass::EmitDot(llvm::CallInst *call, uint32_t components) {
    CheckFloats(call, 1, 2 * components);
    llvm::Value *sum = nullptr;
    for (uint32_t i = 1; i <= components; ++i) {
        llvm::Value *product = builder->CreateFMul(Operand(call, i), Operand(call, components + i));
        sum = sum ? builder->CreateFAdd(sum, product) : product;
    }
    ReplaceResult(call, sum);
}

void DXILLoweringPass::EmitDot2AddHalf(llvm::CallInst *call) {
    llvm::Type *pair = llvm::FixedVectorType::get(CheckFloats(call, 2, 4), 2);
    auto makePair = [&](unsigned first) {
        llvm::Value *lower = builder->CreateInsertElement(llvm::Constant::getNullValue(pair),
                                                          Operand(call, first), uint64_t(0));
        return builder->CreateInsertElement(lower, Operand(call, first + 1), 1);
    };
    llvm::Value *products = builder->CreateFMul(makePair(2), makePair(4));
    llvm::Value *sum = builder->CreateFAdd(builder->CreateExtractElement(products, uint64_t(0)),
                                           builder->CreateExtractElement(products, 1));
    llvm::Type *wide = CheckFloats(call, 1, 1);
    ReplaceResult(call, builder->CreateFAdd(builder->CreateFPCast(sum, wide), Operand(call, 1)));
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
    llvm::Value *rest = dot(builder->CreateAnd(a, 0x7F7F7F7F));
    ReplaceResult(call,
                  builder->CreateAdd(builder->CreateAdd(rest, accumulator), builder->CreateShl(top, 7)));
}
