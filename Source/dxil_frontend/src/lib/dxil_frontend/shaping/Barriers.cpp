// The barrier pass: cuts a kernel's entry function at its group barriers into continuations, as
// Continuations.h describes it, numbered like the barriers they start behind. The spills of a barrier are a
// chain, in which each gives the next one its offset; the fills behind it take the values in the same order:
//
//     call void @meta.dx.op.barrier(i32 1, i8* null)
//     %a = call i32 @meta.warp.spill(float %v, i32 0, i32 0)        %v = call float @meta.warp.fill(i32 0)
//     %b = call i32 @meta.warp.spill.1(i32 %w, i32 0, i32 %a)       %w = call i32 @meta.warp.fill.1(i32 0)
//     ret i32 1
//
// A value that is made of few others is computed again instead: from memory, nobody would know that
// neighbours reach for neighbouring elements of a buffer.

#include "dxil_common/Dumps.h"
#include "dxil_common/Knobs.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/Continuations.h"
#include "dxil_frontend/shaping/Cost.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/shaping/SpillArea.h"

#include <cstdio>

#include <llvm/ADT/DenseSet.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

namespace PlexJit {

namespace {

struct Barriers : llvm::ModulePass {
    static char ID;
    Barriers(Builder *builder, llvm::Function *entry) : ModulePass(ID), builder(builder), entry(entry) {
        initializeCostPass(*llvm::PassRegistry::getPassRegistry());
        RegisterPass<Barriers>("Barriers", "Barriers");
    }
    bool runOnModule(llvm::Module &module) override;

    void InsertSpills(Continuations &continuations);
    llvm::CallInst *CreateSpill(llvm::Value *value, llvm::Value *previous);
    llvm::Value *CreateFill(llvm::Instruction *value);
    bool IsCheapToRecompute(llvm::Instruction *value);
    llvm::Value *Rematerialize(llvm::Instruction *value);

    Builder *builder;
    llvm::Function *entry;
    Cost cost;
    llvm::DenseMap<const llvm::Instruction *, bool> cheap;
    // By the value's type. These markers carry no attributes: the n-th fill reads what the n-th spill wrote,
    // so none may be dropped for being unused.
    llvm::DenseMap<llvm::Type *, llvm::Function *> spillMarkers;
    llvm::DenseMap<llvm::Type *, llvm::Function *> fillMarkers;
};

char Barriers::ID = 0;

bool Barriers::runOnModule(llvm::Module &module) {
    const bool changed = llvm::EliminateUnreachableBlocks(*entry);
    LimitCopies(*builder, *entry);
    const std::vector<llvm::CallInst *> barriers = FindBarriers(*entry);
    SetNamedMetadataInt(module, moduleNumber::hasBarriers, !barriers.empty());
    if (barriers.empty())
        return changed;
    for (uint32_t number = 1; llvm::CallInst * barrier : barriers)
        SetBarrierNumber(*builder, barrier, number++);

    Continuations continuations(*entry, barriers);
    DumpFunctionIR(*entry, "barriers.splitblocks");
    InsertSpills(continuations);
    DumpFunctionIR(*entry, "barriers.pre_fixup_fills");
    continuations.Declare(*builder);
    std::map<uint32_t, llvm::Function *> states;
    for (Continuation &continuation : continuations) {
        continuations.Define(*builder, continuation,
                             [&](llvm::Instruction *value) { return CreateFill(value); });
        AllocasToContextMalloc(*builder, *continuation.function);
        states[continuation.id] = continuation.function;
    }
    DumpFunctionIR(*entry, "barriers.fixup_fills");
    BuildStateMachine(*builder, *entry, states);
    DumpFunctionIR(*entry, "barriers");
    return true;
}

void Barriers::InsertSpills(Continuations &continuations) {
    cost.runOnFunction(*entry);
    const llvm::DataLayout &layout = entry->getParent()->getDataLayout();
    uint32_t candidates = 0, spared = 0;
    uint64_t warpSize = GetNamedMetadataInt(*entry->getParent(), moduleNumber::spillFillWarpSize);
    for (const Continuation &continuation : continuations) {
        if (!continuation.barrier)
            continue;
        builder->irBuilder->SetInsertPoint(continuation.barrier->getParent()->getTerminator());
        llvm::Value *previous = builder->ConstU32(0);
        uint64_t size = 0;
        for (llvm::Instruction *value : continuation.liveValues) {
            ++candidates;
            if (IsCheapToRecompute(value)) {
                ++spared;
                continue;
            }
            previous = CreateSpill(value, previous);
            size += SpillSize(layout, value->getType());
        }
        warpSize = std::max(warpSize, size);
    }
    SetNamedMetadataInt(*entry->getParent(), moduleNumber::spillFillWarpSize, RequireAddressable(warpSize));
    if (GlobalKnobs.KNOB_DUMP_SHADER_IR)
        std::printf("    Optimized %d out of %d spill/fills.\n", spared, candidates);
}

llvm::CallInst *Barriers::CreateSpill(llvm::Value *value, llvm::Value *previous) {
    llvm::Function *&marker = spillMarkers[value->getType()];
    if (!marker)
        marker = DeclareMarker(*entry->getParent(), marker::spill, builder->typeI32,
                               {value->getType(), builder->typeI32, builder->typeI32});
    return builder->CallFunction(marker, value, builder->ConstU32(0), previous);
}

llvm::Value *Barriers::CreateFill(llvm::Instruction *value) {
    if (IsCheapToRecompute(value))
        return Rematerialize(value);
    llvm::Function *&marker = fillMarkers[value->getType()];
    if (!marker)
        marker = DeclareMarker(*entry->getParent(), marker::fill, value->getType(), {builder->typeI32});
    return builder->CallFunction(marker, builder->ConstU32(0));
}

// Whether it gives the same behind a barrier if its operands do. A thread's place in its group, the group's,
// and the buffers are found again. Floats may be rounded in another way.
bool isRepeatable(const llvm::Instruction *instruction) {
    return IsCallOf(instruction, "dx.op.threadIdInGroup") || instruction->getMetadata(hoistMe) ||
           instruction->hasMetadata(llvm::LLVMContext::MD_invariant_load) ||
           (!llvm::isa<llvm::PHINode, llvm::AllocaInst, llvm::FreezeInst>(instruction) &&
            !llvm::isa<llvm::FPMathOperator>(instruction) && !instruction->mayReadOrWriteMemory() &&
            (!llvm::isa<llvm::CallBase>(instruction) || llvm::isa<llvm::IntrinsicInst>(instruction)));
}

// The instructions that the value is made of, each behind its operands. Empty if one of them could give
// another value the next time, or if there are too many.
std::vector<llvm::Instruction *> repeatableTree(llvm::Instruction *value, size_t most = SIZE_MAX) {
    std::vector<llvm::Instruction *> tree;
    llvm::DenseSet<llvm::Instruction *> entered, added;
    std::vector<llvm::Instruction *> pending{value};
    while (!pending.empty()) {
        llvm::Instruction *next = pending.back();
        if (!entered.insert(next).second) { // its operands are in the tree by now
            pending.pop_back();
            if (added.insert(next).second)
                tree.push_back(next);
            continue;
        }
        if (!isRepeatable(next) || entered.size() > most)
            return {};
        for (llvm::Value *operand : next->operands())
            if (auto *instruction = llvm::dyn_cast<llvm::Instruction>(operand);
                instruction && !entered.count(instruction))
                pending.push_back(instruction);
    }
    return tree;
}

// Spills and fills both ask here, and have to get the same answer.
bool Barriers::IsCheapToRecompute(llvm::Instruction *value) {
    const auto [known, isNew] = cheap.try_emplace(value, false);
    if (isNew && value->getType()->isSingleValueType()) {
        constexpr size_t few = 16;
        const bool isCheap =
            static_cast<uint32_t>(cost.costs.find(value)->second) <= GlobalKnobs.KNOB_MAX_SPILL_OPT_COST;
        known->second = !repeatableTree(value, isCheap ? SIZE_MAX : few).empty();
    }
    return known->second;
}

llvm::Value *Barriers::Rematerialize(llvm::Instruction *value) {
    llvm::DenseMap<llvm::Value *, llvm::Instruction *> copies;
    for (llvm::Instruction *original : repeatableTree(value)) {
        llvm::Instruction *copy = builder->irBuilder->Insert(original->clone());
        for (llvm::Use &operand : copy->operands())
            if (llvm::Instruction *made = copies.lookup(operand))
                operand = made;
        copies[original] = copy;
    }
    return copies[value];
}

} // namespace

llvm::ModulePass *createBarriersPass(Builder *builder, llvm::Function *entry) {
    return new Barriers(builder, entry);
}

} // namespace PlexJit
