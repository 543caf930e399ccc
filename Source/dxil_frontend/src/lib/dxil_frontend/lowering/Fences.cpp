// Barriers that only order memory accesses, and that any thread may pass alone. Where all threads of a group
// pass such a fence alike, shaders rely on their waiting for one another, so it stays a barrier there:
//
//     for (uint s = 32; s > 0; s >>= 1) {
//         if (i < s)
//             sum[i] += sum[i + s];
//         GroupMemoryBarrier();      // in the branch above it would be a mere fence
//     }

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/ADT/PostOrderIterator.h>
#include <llvm/ADT/SmallPtrSet.h>
#include <llvm/Analysis/PostDominators.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/CFG.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/Transforms/Scalar.h>
#include <llvm/Transforms/Utils/Local.h>

namespace {

// Bit 0 of a barrier's mode makes the group's threads wait for one another.
bool isFence(const llvm::Instruction &instruction) {
    const auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction);
    return OperationOf(instruction) == DxilOpcode::Barrier && call->arg_size() == 2 &&
           !(NumberAt(call, 1) & 1);
}

bool readsReadOnlyBuffer(const llvm::CallInst *load) {
    constexpr uint32_t shaderResourceView = 0;
    const auto *handle = load->arg_size() > 1 ? llvm::dyn_cast<llvm::CallInst>(Operand(load, 1)) : nullptr;
    return handle && OpcodeOf(handle) == DxilOpcode::CreateHandle &&
           NumberAt(handle, 1) == shaderResourceView;
}

// What an instruction reads or writes, as far as it has pointers to it.
llvm::SmallVector<const llvm::Value *, 4> memoryOf(const llvm::Instruction &instruction) {
    llvm::SmallVector<const llvm::Value *, 4> memory;
    for (const llvm::Value *operand : instruction.operands())
        if (operand->getType()->isPointerTy() && !llvm::isa<llvm::Function>(operand))
            llvm::getUnderlyingObjects(operand, memory, nullptr, 0);
    return memory;
}

// A local, or a table. The static variables that the shader changes are locals by now.
bool isOwn(const llvm::Value *memory) {
    const auto *global = llvm::dyn_cast<llvm::GlobalVariable>(memory);
    return llvm::isa<llvm::AllocaInst>(memory) ||
           (global && global->getAddressSpace() == 0 && global->hasDefinitiveInitializer());
}

// What a branch parts if threads take different ways from it.
struct Parting {
    std::vector<const llvm::BasicBlock *> blocks; // up to where all ways meet again
    std::vector<const llvm::PHINode *> phis;      // whose value depends on the way
    bool coversBranches = true;                   // whether the branches in these blocks part nothing else
};

Parting findParting(const llvm::Instruction &branch, const llvm::PostDominatorTree &postDominators) {
    Parting parting;
    const llvm::BasicBlock *start = branch.getParent();
    const llvm::BasicBlock *meeting = postDominators[start]->getIDom()->getBlock(); // null: the shader's end
    llvm::SmallPtrSet<const llvm::BasicBlock *, 16> passed = {meeting};
    for (const llvm::BasicBlock *successor : llvm::successors(start))
        for (const llvm::BasicBlock *block : llvm::post_order_ext(successor, passed))
            parting.blocks.push_back(block);
    passed.erase(meeting);
    const bool isLoop = !passed.insert(start).second; // threads leave it after different rounds

    const auto hasPassed = [&](const llvm::BasicBlock *block) { return passed.count(block) != 0; };
    for (const llvm::BasicBlock *block : parting.blocks)
        parting.coversBranches &= isLoop || llvm::all_of(llvm::predecessors(block), hasPassed);

    // PHIs that stand for one value here, though ways from elsewhere may bring others.
    llvm::DenseMap<const llvm::Value *, const llvm::Value *> known;
    const auto compareWays = [&](const llvm::BasicBlock &block, bool fromElsewhere) {
        for (const llvm::PHINode &phi : block.phis()) {
            llvm::SmallPtrSet<const llvm::Value *, 4> values;
            for (unsigned i = 0; i < phi.getNumIncomingValues(); ++i) {
                const llvm::Value *value = phi.getIncomingValue(i);
                if (fromElsewhere || hasPassed(phi.getIncomingBlock(i)))
                    values.insert(known.count(value) ? known[value] : value);
            }
            if (values.size() == 1)
                known[&phi] = *values.begin();
            else
                parting.phis.push_back(&phi);
        }
    };
    for (const llvm::BasicBlock *block : llvm::reverse(parting.blocks))
        compareWays(*block, isLoop);
    if (meeting)
        compareWays(*meeting, false);
    return parting;
}

// The default of a switch that names all values leads nowhere. It would look like another end of the shader.
void useAllDefaults(llvm::Function &function) {
    for (llvm::BasicBlock &block : function) {
        auto *choice = llvm::dyn_cast<llvm::SwitchInst>(block.getTerminator());
        if (!choice || choice->getNumCases() == 0 ||
            !llvm::isa<llvm::UnreachableInst>(choice->getDefaultDest()->getFirstNonPHIOrDbg()))
            continue;
        choice->getDefaultDest()->removePredecessor(&block);
        llvm::BasicBlock *taken = choice->case_begin()->getCaseSuccessor();
        for (llvm::PHINode &phi : taken->phis())
            phi.addIncoming(phi.getIncomingValueForBlock(&block), &block);
        choice->setDefaultDest(taken);
    }
}

} // namespace

void DXILLoweringPass::LowerFences(llvm::Function &function) {
    if (llvm::none_of(llvm::instructions(function), isFence))
        return;

    const bool isEntry = &function == EntryPoint.front().function;
    llvm::DenseSet<const llvm::BasicBlock *> divergentBlocks;
    if (isEntry) {
        // An unoptimised shader has its loop counters in memory.
        llvm::legacy::PassManager passes;
        passes.add(PlexJit::createStaticVariablesPass(&function));
        passes.add(llvm::createSROAPass());
        passes.run(*module);
        useAllDefaults(function);
        llvm::removeUnreachableBlocks(function);
        divergentBlocks = FindDivergentBlocks(function);
    }
    for (llvm::BasicBlock &block : function) {
        if (isEntry && !divergentBlocks.count(&block))
            continue;
        for (llvm::Instruction &instruction : llvm::make_early_inc_range(block)) {
            if (!isFence(instruction))
                continue;
            builder->SetInsertPoint(&instruction);
            builder->CreateFence(llvm::AtomicOrdering::SequentiallyConsistent);
            instruction.eraseFromParent();
        }
    }
}

// The blocks that some threads of a group may pass more often than others, or not at all.
//
// What is computed from a divergent value is divergent too, and so is a local that it is written to. A branch
// on it parts the threads until all its ways meet again. Until then only some of them write to their locals,
// and PHIs tell which way a thread came, unless every way from this branch brings the same value.
llvm::DenseSet<const llvm::BasicBlock *> DXILLoweringPass::FindDivergentBlocks(llvm::Function &function) {
    llvm::DenseSet<const llvm::BasicBlock *> blocks, covered;
    llvm::DenseSet<const llvm::Instruction *> divergent;
    std::vector<const llvm::Instruction *> pending;
    const auto add = [&](const llvm::Instruction &instruction) {
        if (divergent.insert(&instruction).second)
            pending.push_back(&instruction);
    };
    for (const llvm::Instruction &instruction : llvm::instructions(function))
        if (IsDivergenceSource(instruction))
            add(instruction);

    const llvm::PostDominatorTree postDominators(function);
    while (!pending.empty()) {
        const llvm::Instruction *next = pending.back();
        pending.pop_back();
        for (const llvm::User *user : next->users())
            add(*llvm::cast<llvm::Instruction>(user));
        if (next->mayWriteToMemory())
            for (const llvm::Value *memory : memoryOf(*next))
                if (const auto *local = llvm::dyn_cast<llvm::AllocaInst>(memory))
                    add(*local);
        if (!next->isTerminator() || covered.count(next->getParent()))
            continue;
        const Parting parting = findParting(*next, postDominators);
        if (parting.coversBranches)
            covered.insert(parting.blocks.begin(), parting.blocks.end());
        for (const llvm::BasicBlock *block : parting.blocks)
            if (blocks.insert(block).second)
                for (const llvm::Instruction &instruction : *block)
                    if (instruction.mayWriteToMemory())
                        add(instruction);
        for (const llvm::PHINode *phi : parting.phis)
            add(*phi);
    }
    return blocks;
}

// Whether threads of one group may get different values from the instruction though its operands are the
// same.
bool DXILLoweringPass::IsDivergenceSource(const llvm::Instruction &instruction) {
    if (OperationOf(instruction))
        return DependsOnThread(llvm::cast<llvm::CallInst>(&instruction));
    if (llvm::isa<llvm::CallInst>(instruction) && !llvm::isa<llvm::IntrinsicInst>(instruction))
        return true;
    return instruction.mayReadFromMemory() && !llvm::all_of(memoryOf(instruction), isOwn);
}

bool DXILLoweringPass::DependsOnThread(const llvm::CallInst *operation) const {
    using enum DxilOpcode;
    const DxilOpcode opcode = OpcodeOf(operation);
    switch (opcode) {
    case CreateHandle:
    case CBufferLoad:
    case CBufferLoadLegacy:
    case GetDimensions:
    case GroupId:
        return false;
    case BufferLoad:
    case RawBufferLoad:
        return !readsReadOnlyBuffer(operation);
    case ThreadId:
    case ThreadIdInGroup:
        return NumberAt(operation, 1) > 2 || GetGroupSize(NumberAt(operation, 1)) != 1;
    default:
        return !IsArithmetic(opcode);
    }
}
