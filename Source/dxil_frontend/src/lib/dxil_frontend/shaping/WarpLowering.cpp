// Turns the markers that are left into plain code, the last step for a thread function. Spills and fills
// become stores and loads in the running warp's part of the spill buffer:
//
//     %next = call i32 @meta.warp.spill(float %v, i32 %warp, i32 %offset)
// stores %v at byte %offset + spillFillWarpSize * %warp, and %next is the offset behind it. The n-th fill of
// a function reads what the n-th spill wrote. The split-barriers pass gives both their offsets as constants
// instead.
//
// A pass made without `masked` also masks every load and store with the function's active-lane mask.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/ReportAssert.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/KernelShaping.h"
#include "dxil_frontend/shaping/SpillArea.h"

#include <stdexcept>

#include <llvm/IR/InstIterator.h>

namespace PlexJit {

namespace {

struct WarpLowering : llvm::FunctionPass {
    static char ID;
    WarpLowering(Builder *builder, bool masked) : FunctionPass(ID), builder(builder), masked(masked) {
        RegisterPass<WarpLowering>("WarpLowering", "WarpLowering");
    }
    bool runOnFunction(llvm::Function &function) override;

    bool lowerCall(llvm::CallInst *call);
    void lowerSpill(llvm::CallInst *spill);
    void lowerFill(llvm::CallInst *fill);
    llvm::Value *spillAddress(llvm::Value *warp, llvm::Value *offset, llvm::Type *type);
    void maskLoad(llvm::LoadInst *load);
    void maskStore(llvm::StoreInst *store);
    llvm::Value *GetActiveMaskMarker(llvm::Instruction *instruction);
    llvm::Value *oneLane(llvm::Value *value);

    Builder *builder;
    bool masked;
    uint32_t fillOffset = 0;
};

char WarpLowering::ID = 0;

// Without a value for an instruction that has none, or that nothing uses.
void replace(llvm::Instruction *instruction, llvm::Value *value) {
    if (!instruction->use_empty()) {
        if (!value || value->getType() != instruction->getType())
            throw std::runtime_error("a marker has a result of a wrong type");
        instruction->replaceAllUsesWith(value);
    }
    instruction->eraseFromParent();
}

bool WarpLowering::runOnFunction(llvm::Function &function) {
    bool changed = false;
    fillOffset = 0;
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        if (auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction)) {
            changed |= lowerCall(call);
        } else if (!masked && llvm::isa<llvm::LoadInst, llvm::StoreInst>(instruction)) {
            if (auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction))
                maskLoad(load);
            else
                maskStore(llvm::cast<llvm::StoreInst>(&instruction));
            changed = true;
        }
    }
    // Only now has every load and store found its mask.
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function)))
        if (IsCallOf(&instruction, marker::entryMask)) {
            replace(&instruction, nullptr);
            changed = true;
        }
    return changed;
}

bool WarpLowering::lowerCall(llvm::CallInst *call) {
    if (IsCallOf(call, marker::threadIdInGroup))
        replace(call, call->getArgOperand(0));
    else if (IsCallOf(call, marker::startMask))
        replace(call, builder->irBuilder->getTrue());
    else if (IsCallOf(call, marker::spill))
        lowerSpill(call);
    else if (IsCallOf(call, marker::fill))
        lowerFill(call);
    else if (IsCallOf(call, marker::barrier))
        call->eraseFromParent();
    else
        return false;
    return true;
}

void WarpLowering::lowerSpill(llvm::CallInst *spill) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(spill);
    llvm::Value *value = spill->getArgOperand(0);
    llvm::Value *offset = spill->getArgOperand(2);
    ir.CreateAlignedStore(value, spillAddress(spill->getArgOperand(1), offset, value->getType()),
                          llvm::Align(1));
    const uint32_t size = SpillSize(spill->getModule()->getDataLayout(), value->getType());
    replace(spill, spill->use_empty() ? nullptr : ir.CreateAdd(offset, builder->ConstU32(size)));
}

void WarpLowering::lowerFill(llvm::CallInst *fill) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(fill);
    llvm::Type *type = fill->getType();
    llvm::Value *offset = nullptr;
    if (compilerOptions.useSplitBarriers) {
        offset = fill->getArgOperand(1);
    } else {
        offset = builder->ConstU32(fillOffset);
        fillOffset += SpillSize(fill->getModule()->getDataLayout(), type);
    }
    replace(fill,
            ir.CreateAlignedLoad(type, spillAddress(fill->getArgOperand(0), offset, type), llvm::Align(1)));
}

llvm::Value *WarpLowering::spillAddress(llvm::Value *warp, llvm::Value *offset, llvm::Type *type) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    llvm::Module &module = *builder->context->module;
    const uint32_t warpSize = GetNamedMetadataInt(module, moduleNumber::spillFillWarpSize);
    llvm::Value *area = ir.CreateMul(builder->ConstU32(warpSize), warp);
    llvm::Value *place = ir.CreateAdd(offset, area);
    llvm::Value *address =
        builder->ElementAddress(&RequireGlobal(module, spillBufferName), {builder->ConstU32(0), place});
    return ir.CreateBitCast(address, type->getPointerTo());
}

// A mask, an address and a value for one lane.
llvm::Value *WarpLowering::oneLane(llvm::Value *value) {
    llvm::Type *type = llvm::FixedVectorType::get(value->getType(), 1);
    return builder->irBuilder->CreateInsertElement(llvm::Constant::getNullValue(type), value, uint64_t{0});
}

void WarpLowering::maskLoad(llvm::LoadInst *load) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(load);
    llvm::Value *mask = oneLane(GetActiveMaskMarker(load));
    llvm::Type *type = llvm::FixedVectorType::get(load->getType(), 1);
    llvm::Value *address =
        ir.CreateBitCast(load->getPointerOperand(), type->getPointerTo(load->getPointerAddressSpace()));
    replace(load,
            ir.CreateExtractElement(ir.CreateMaskedLoad(type, address, load->getAlign(), mask), uint64_t{0}));
}

void WarpLowering::maskStore(llvm::StoreInst *store) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(store);
    llvm::Value *mask = oneLane(GetActiveMaskMarker(store));
    llvm::Value *value = oneLane(store->getValueOperand());
    llvm::Value *address = ir.CreateBitCast(store->getPointerOperand(),
                                            value->getType()->getPointerTo(store->getPointerAddressSpace()));
    ir.CreateMaskedStore(value, address, store->getAlign(), mask);
    store->eraseFromParent();
}

llvm::Value *WarpLowering::GetActiveMaskMarker(llvm::Instruction *instruction) {
    for (llvm::Instruction *before = instruction->getPrevNode(); before; before = before->getPrevNode())
        if (IsCallOf(before, marker::entryMask))
            return llvm::cast<llvm::CallInst>(before)->getArgOperand(0);
    constexpr char message[] = "Could not find active mask";
    FailAssert("", "Source/dxil_frontend/src/lib/dxil_frontend/warp_lowering", __LINE__,
               "PlexJit::WarpLowering::GetActiveMaskMarker", message);
    throw std::runtime_error(message);
}

} // namespace

llvm::FunctionPass *createWarpLoweringPass(Builder *builder, bool masked) {
    return new WarpLowering(builder, masked);
}

} // namespace PlexJit
