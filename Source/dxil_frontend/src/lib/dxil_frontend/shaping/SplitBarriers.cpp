// The alternative barrier pass. It cuts the entry function as the other one does, but
// - it numbers the continuations from the last barrier to the first;
// - spills and fills carry their offsets, and a barrier also names the function behind it:
//
//     call void @meta.warp.spill.f32(float %v, i32 -1, i32 0)
//     call void @meta.dx.op.barrier(i32 2, i8* bitcast (i32 (i8*)* @main_CF2 to i8*))
//     ret i32 2
//
// - continuations with the same code are fused into one.
//
// SizeWarpSpillBuffer then finds out how much a warp spills.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/TypeNames.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/Continuations.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/shaping/SpillArea.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/ValueHandle.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>
#include <llvm/Transforms/Utils/FunctionComparator.h>

namespace PlexJit {

namespace {

// Cuts the entry at its barriers into continuations and makes the entry a state machine that
// chooses among them. Values that live across a barrier are spilled before it and filled at the
// start of the continuation behind it, at offsets that both sides work out separately. Each
// barrier carries the number and the function of its continuation, and fusing rewrites these when
// it drops a duplicate. SizeWarpSpillBufferPass runs afterwards and reads the finished spill
// markers to find how many bytes one warp needs.
struct SplitBarriersPass : llvm::ModulePass {
    static char ID;
    SplitBarriersPass(Builder *builder, llvm::Function *entry)
        : ModulePass(ID), builder(builder), entry(entry) {
        RegisterPass<SplitBarriersPass>("split-barriers", "SplitBarriers");
    }
    bool runOnModule(llvm::Module &module) override;

    void InsertSpills(const Continuation &continuation);
    void FuseContinuations(Continuations &continuations);
    llvm::Value *MarkerFor(const char *name, llvm::Type *type, llvm::Type *result,
                           llvm::ArrayRef<llvm::Type *> parameters);

    Builder *builder;
    llvm::Function *entry;
};

char SplitBarriersPass::ID = 0;

// The marker takes an i8*, so the function's address is cast. The cast is a constant that counts
// as a use of the function, which matters when FuseContinuations erases one.
void SetBarrierContinuation(Builder &builder, llvm::CallInst *barrier, llvm::Function *continuation) {
    barrier->setArgOperand(1, llvm::ConstantExpr::getPointerCast(continuation, builder.typeI8Pointer));
}

bool SplitBarriersPass::runOnModule(llvm::Module &module) {
    // Done before the barriers are collected, so that one in dead code gets neither a number nor a
    // continuation.
    const bool changed = llvm::EliminateUnreachableBlocks(*entry);
    LimitCopies(*builder, *entry);
    const std::vector<llvm::CallInst *> barriers = FindBarriers(*entry);
    // Written in both cases, since the sizing pass and shapeThreadFunctions decide by it.
    SetNamedMetadataInt(module, moduleNumber::hasBarriers, !barriers.empty());
    if (barriers.empty())
        return changed;
    // Three barriers get the numbers 3, 2 and 1, in the order in which FindBarriers lists them.
    for (uint32_t number = barriers.size(); llvm::CallInst * barrier : barriers)
        SetBarrierNumber(*builder, barrier, number--);

    Continuations continuations(*entry, barriers);
    // All functions are declared before any has a body, so a barrier can name a continuation that
    // is filled in later.
    continuations.Declare(*builder);
    // Spills and function names go into the entry before Define makes the bodies, so that the
    // bodies come with them.
    for (Continuation &continuation : continuations)
        if (continuation.barrier) {
            SetBarrierContinuation(*builder, continuation.barrier, continuation.function);
            InsertSpills(continuation);
        }
    for (Continuation &continuation : continuations) {
        // Fills have to repeat the offsets of InsertSpills: the same values in the same order,
        // each advancing by SpillSize. Otherwise a continuation would read another value's bytes.
        uint32_t offset = 0;
        continuations.Define(*builder, continuation, [&](llvm::Instruction *value) {
            llvm::Type *type = value->getType();
            llvm::Value *marker = MarkerFor(marker::fill, type, type, {builder->typeI32, builder->typeI32});
            llvm::Value *fill =
                builder->CallFunction(marker, builder->ConstI32(-1), builder->ConstU32(offset));
            offset += SpillSize(module.getDataLayout(), type);
            return fill;
        });
    }
    // Has to come before the states are collected, because a fused continuation has no function
    // any more and must not become a state.
    if (!compilerOptions.disableFuseContinuations)
        FuseContinuations(continuations);

    std::map<uint32_t, llvm::Function *> states;
    for (const Continuation &continuation : continuations)
        if (continuation.function) {
            AllocasToContextMalloc(*builder, *continuation.function);
            // The key is the number that a continuation returns to name its successor: after "ret
            // i32 2" the function under 2 is next.
            states[continuation.id] = continuation.function;
        }
    BuildStateMachine(*builder, *entry, states);
    return true;
}

void SplitBarriersPass::InsertSpills(const Continuation &continuation) {
    builder->irBuilder->SetInsertPoint(continuation.barrier);
    // Offsets start at 0 for each barrier and are packed without padding: an i32, a double and an
    // i8 go to 0, 4 and 12, and 13 bytes are used.
    uint32_t offset = 0;
    for (llvm::Instruction *value : continuation.liveValues) {
        llvm::Type *type = value->getType();
        llvm::Value *marker =
            MarkerFor(marker::spill, type, builder->typeVoid, {type, builder->typeI32, builder->typeI32});
        builder->CallFunction(marker, value, builder->ConstI32(-1), builder->ConstU32(offset));
        offset += SpillSize(entry->getParent()->getDataLayout(), type);
    }
}

// One declaration for each type of value.
llvm::Value *SplitBarriersPass::MarkerFor(const char *name, llvm::Type *type, llvm::Type *result,
                                          llvm::ArrayRef<llvm::Type *> parameters) {
    llvm::Module &module = *entry->getParent();
    const std::string typedName = name + ("." + MangleTypeName(type));
    auto *functionType = llvm::FunctionType::get(result, parameters, false);
    // Structures without a name are all called alike.
    if (llvm::Function *known = module.getFunction(typedName);
        known && known->getFunctionType() == functionType)
        return known;
    return DeclareMarker(module, typedName, result, parameters);
}

// Keeps one continuation of each group with the same code, the one with the lowest number.
void SplitBarriersPass::FuseContinuations(Continuations &continuations) {
    // Walked in ascending order, so the first of a group to be met, and kept, has the lowest
    // number. The continuation that starts the shader has no barrier before it and isn't entered
    // here, so it is never dropped.
    std::map<uint32_t, Continuation *> byNumber;
    // The barriers that lead to each number. Erasing a continuation deletes the barriers in it
    // too; a weak handle turns null then, where a plain pointer would dangle.
    std::map<uint32_t, std::vector<llvm::WeakVH>> barriersBefore;
    for (Continuation &continuation : continuations) {
        if (continuation.barrier)
            byNumber[continuation.id] = &continuation;
        for (llvm::CallInst *barrier : FindBarriers(*continuation.function))
            barriersBefore[GetBarrierNumber(barrier)].push_back(barrier);
    }
    llvm::GlobalNumberState numbers;
    std::map<llvm::FunctionComparator::FunctionHash, std::vector<Continuation *>> kept;
    for (const auto &[number, continuation] : byNumber) {
        // The hash only narrows the search. Functions with equal hashes can still differ, so the
        // comparison below decides.
        std::vector<Continuation *> &candidates =
            kept[llvm::FunctionComparator::functionHash(*continuation->function)];
        const auto same =
            llvm::find_if(candidates, [&, function = continuation->function](Continuation *other) {
                return llvm::FunctionComparator(function, other->function, &numbers).compare() == 0;
            });
        if (same == candidates.end()) {
            candidates.push_back(continuation);
            continue;
        }
        // If 1 and 2 are the same, all barriers before 2 now lead to 1. This happens before higher
        // numbers are compared, so two continuations that differed only in going on to 1 or to 2
        // can be fused as well.
        for (const llvm::WeakVH &handle : barriersBefore[number]) {
            auto *barrier = llvm::cast_or_null<llvm::CallInst>(handle);
            if (!barrier) // it was in a continuation that is gone
                continue;
            // The successor is named in three places, the barrier's number, its function and the
            // value that the block returns, and all three have to agree.
            SetBarrierNumber(*builder, barrier, (*same)->id);
            SetBarrierContinuation(*builder, barrier, (*same)->function);
            barrier->getParent()->getTerminator()->setOperand(0, builder->ConstU32((*same)->id));
        }
        // The entry function still has its barriers, until the state machine takes their place.
        continuation->barrier->setArgOperand(1, llvm::ConstantPointerNull::get(builder->typeI8Pointer));
        // The casts of the address that no instruction uses any more still count as uses, and a
        // function must not be erased while it has any.
        continuation->function->removeDeadConstantUsers();
        continuation->function->eraseFromParent();
        // Tells runOnModule to leave this one out.
        continuation->function = nullptr;
    }
}

struct SizeWarpSpillBufferPass : llvm::ModulePass {
    static char ID;
    SizeWarpSpillBufferPass() : ModulePass(ID) {
        RegisterPass<SizeWarpSpillBufferPass>("size-warpspills", "SizeWarpSpillBuffer");
    }

    bool runOnModule(llvm::Module &module) override {
        if (GetNamedMetadataInt(module, moduleNumber::hasBarriers) == 0)
            return false;
        // Kept in 64 bits, so that a size that is too large reaches RequireAddressable as it is
        // and doesn't wrap to a small one.
        uint64_t size = 0;
        for (llvm::Function &function : module)
            if (function.getName().contains("_CF"))
                size = std::max(size, SpillBytesOfFunction(function));
        SetNamedMetadataInt(module, moduleNumber::spillFillWarpSize, RequireAddressable(size));
        return true;
    }

    // Each barrier's spills begin at 0, so all of them together are more than enough.
    static uint64_t SpillBytesOfFunction(llvm::Function &function) {
        const llvm::DataLayout &layout = function.getParent()->getDataLayout();
        uint64_t size = 0;
        // A function whose two barriers spill 8 and 12 bytes counts as 20, although 12 would do.
        for (llvm::Instruction &instruction : llvm::instructions(function))
            if (IsCallOf(&instruction, marker::spill))
                size +=
                    SpillSize(layout, llvm::cast<llvm::CallInst>(instruction).getArgOperand(0)->getType());
        return size;
    }
};

char SizeWarpSpillBufferPass::ID = 0;

} // namespace

llvm::ModulePass *createSplitBarriersPass(Builder *builder, llvm::Function *entry) {
    return new SplitBarriersPass(builder, entry);
}

llvm::ModulePass *createSizeWarpSpillBufferPass(Builder *) {
    return new SizeWarpSpillBufferPass;
}

} // namespace PlexJit
