// Turns the markers that are left into plain code, the last step for a thread function. Spills and fills
// become stores and loads in the running warp's part of the spill buffer:
//
//     %next = call i32 @meta.warp.spill(float %v, i32 %warp, i32 %offset)
// stores %v at byte %offset + spillFillWarpSize * %warp, and %next is the offset behind it. The
// split-barriers pass makes fills that name their offset. Of the others the n-th of a function reads what the
// n-th spill wrote.
//
// Where the pass doesn't keep the function's own loads and stores, it masks each with the active lanes.

#include "dxil_common/Markers.h"
#include "dxil_common/ReportAssert.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/shaping/SpillArea.h"

#include <stdexcept>

#include <llvm/IR/InstIterator.h>

namespace PlexJit {

namespace {

// One object serves function after function. It walks the instructions once, swaps each marker for
// plain code built in front of it, and masks the accesses if asked to. A second walk drops the
// entry masks that the first still had to read. The methods share the builder's insertion point,
// so each sets it before it builds.
struct WarpLowering : llvm::FunctionPass {
    static char ID;
    WarpLowering(Builder *builder, bool keepsAccesses)
        : FunctionPass(ID), builder(builder), keepsAccesses(keepsAccesses) {
        RegisterPass<WarpLowering>("WarpLowering", "WarpLowering");
    }
    bool runOnFunction(llvm::Function &function) override;

    bool LowerCall(llvm::CallInst *call);
    void LowerSpill(llvm::CallInst *spill);
    void LowerFill(llvm::CallInst *fill);
    llvm::Value *SpillAddress(llvm::Value *warp, llvm::Value *offset, llvm::Type *type);
    void MaskLoad(llvm::LoadInst *load);
    void MaskStore(llvm::StoreInst *store);
    llvm::Value *GetActiveMaskMarker(llvm::Instruction *instruction);
    llvm::Value *OneLane(llvm::Value *value);

    Builder *builder;
    bool keepsAccesses;
    // Byte offset of the next fill that names none; LowerFill moves it on, in the order of the
    // walk.
    uint32_t fillOffset = 0;
};

char WarpLowering::ID = 0;

// Without a value for an instruction that has none, or that nothing uses.
void replace(llvm::Instruction *instruction, llvm::Value *value) {
    if (!instruction->use_empty()) {
        // A used result needs a value of the very same type. Passing null is therefore the way to
        // say that the result has to be unused, and a marker that breaks this stops the pass
        // instead of leaving a broken use.
        if (!value || value->getType() != instruction->getType())
            throw std::runtime_error("a marker has a result of a wrong type");
        instruction->replaceAllUsesWith(value);
    }
    instruction->eraseFromParent();
}

bool WarpLowering::runOnFunction(llvm::Function &function) {
    bool changed = false;
    // Offsets count from 0 in each function; a rest from the function before would shift its
    // fills.
    fillOffset = 0;
    // The iterator has already moved on when an instruction is erased. New code goes in front of
    // the current instruction, behind the walk, so the loads and stores made for fills and spills
    // are never masked themselves.
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        if (auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction)) {
            changed |= LowerCall(call);
        } else if (!keepsAccesses && llvm::isa<llvm::LoadInst, llvm::StoreInst>(instruction)) {
            if (auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction))
                MaskLoad(load);
            else
                MaskStore(llvm::cast<llvm::StoreInst>(&instruction));
            changed = true;
        }
    }
    // Only now has every load and store found its mask.
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function)))
        if (IsCallOf(&instruction, marker::entryMask)) {
            // Null is passed for the value, so an entry mask whose result is still used throws
            // here.
            replace(&instruction, nullptr);
            changed = true;
        }
    return changed;
}

// Tells whether the call was one of the markers handled here. An entry mask gives false and stays,
// since later loads and stores of its block still look it up.
bool WarpLowering::LowerCall(llvm::CallInst *call) {
    if (IsCallOf(call, marker::threadIdInGroup))
        replace(call, call->getArgOperand(0));
    else if (IsCallOf(call, marker::startMask))
        replace(call, builder->irBuilder->getTrue());
    else if (IsCallOf(call, marker::spill))
        LowerSpill(call);
    else if (IsCallOf(call, marker::fill))
        LowerFill(call);
    else if (IsCallOf(call, marker::barrier))
        call->eraseFromParent();
    else
        return false;
    return true;
}

// Operand 0 is the value, 1 the warp and 2 the byte offset. The result is the offset behind the
// value, by which spills can be chained: at offset 8 with a SpillSize of 4, the next spill gets
// 12.
void WarpLowering::LowerSpill(llvm::CallInst *spill) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(spill);
    llvm::Value *value = spill->getArgOperand(0);
    llvm::Value *offset = spill->getArgOperand(2);
    // The place is a sum of byte offsets and needn't be a multiple of the type's size, so the
    // store claims no more than byte alignment. LowerFill does the same for its load.
    ir.CreateAlignedStore(value, SpillAddress(spill->getArgOperand(1), offset, value->getType()),
                          llvm::Align(1));
    const uint32_t size = SpillSize(spill->getModule()->getDataLayout(), value->getType());
    // The addition is built just where something uses the next offset; the last spill of a chain
    // needs none.
    replace(spill, spill->use_empty() ? nullptr : ir.CreateAdd(offset, builder->ConstU32(size)));
}

void WarpLowering::LowerFill(llvm::CallInst *fill) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(fill);
    llvm::Type *type = fill->getType();
    llvm::Value *offset = nullptr;
    // With a second operand the fill names its offset and leaves the running one alone. Without it
    // the fills are packed from 0: two of sizes 4 and 8 read at 0 and 4, and the next one at 12.
    // This fits the spills only if they were packed in the same order with the same sizes.
    if (fill->arg_size() > 1) {
        offset = fill->getArgOperand(1);
    } else {
        offset = builder->ConstU32(fillOffset);
        fillOffset += SpillSize(fill->getModule()->getDataLayout(), type);
    }
    replace(fill,
            ir.CreateAlignedLoad(type, SpillAddress(fill->getArgOperand(0), offset, type), llvm::Align(1)));
}

// Adds up the place as warp size times warp plus offset: with 64 bytes for each warp, offset 8 of
// warp 2 is byte 136. Index 0 steps through the pointer to the global and the second index counts
// its elements, so the buffer has to be an array of bytes. The result points into address space 0,
// and a bitcast can't leave an address space, so the buffer has to be there too.
llvm::Value *WarpLowering::SpillAddress(llvm::Value *warp, llvm::Value *offset, llvm::Type *type) {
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
llvm::Value *WarpLowering::OneLane(llvm::Value *value) {
    // The masked intrinsics take vectors alone, so a scalar becomes a vector of length one with
    // the scalar in lane 0.
    llvm::Type *type = llvm::FixedVectorType::get(value->getType(), 1);
    return builder->irBuilder->CreateInsertElement(llvm::Constant::getNullValue(type), value, uint64_t{0});
}

// Loads a vector of one lane under the mask and takes the lane out again. No value is given for a
// lane that is switched off, so the result is undefined there and nothing may depend on it. The
// address keeps its address space and the access its alignment.
void WarpLowering::MaskLoad(llvm::LoadInst *load) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(load);
    llvm::Value *mask = OneLane(GetActiveMaskMarker(load));
    llvm::Type *type = llvm::FixedVectorType::get(load->getType(), 1);
    llvm::Value *address =
        ir.CreateBitCast(load->getPointerOperand(), type->getPointerTo(load->getPointerAddressSpace()));
    replace(load,
            ir.CreateExtractElement(ir.CreateMaskedLoad(type, address, load->getAlign(), mask), uint64_t{0}));
}

void WarpLowering::MaskStore(llvm::StoreInst *store) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(store);
    llvm::Value *mask = OneLane(GetActiveMaskMarker(store));
    llvm::Value *value = OneLane(store->getValueOperand());
    llvm::Value *address = ir.CreateBitCast(store->getPointerOperand(),
                                            value->getType()->getPointerTo(store->getPointerAddressSpace()));
    // Where the mask is false, memory keeps what it had.
    ir.CreateMaskedStore(value, address, store->getAlign(), mask);
    store->eraseFromParent();
}

// Searches backwards from the access and stays in its basic block, so the nearest entry mask in
// front counts. Every block with a load or store to be masked needs one of its own; a mask in a
// block before it isn't found and the pass throws.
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

llvm::FunctionPass *createWarpLoweringPass(Builder *builder, bool keepsAccesses) {
    return new WarpLowering(builder, keepsAccesses);
}

} // namespace PlexJit
