// Where a thread stands, and the group barrier.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"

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
