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

#include <llvm/ADT/SmallPtrSet.h>
#include <llvm/Analysis/PostDominators.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/CFG.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/Transforms/Scalar.h>

namespace {

// Bit 0 of a barrier's mode makes the group's threads wait for one another.
bool isFence(const llvm::CallInst *call) {
    return OpcodeOf(call) == DxilOpcode::Barrier && call->arg_size() == 2 && !(NumberAt(call, 1) & 1);
}

bool readsReadOnlyBuffer(const llvm::CallInst *load) {
    constexpr uint32_t shaderResourceView = 0;
    const auto *handle = load->arg_size() > 1 ? llvm::dyn_cast<llvm::CallInst>(Operand(load, 1)) : nullptr;
    return handle && OpcodeOf(handle) == DxilOpcode::CreateHandle &&
           NumberAt(handle, 1) == shaderResourceView;
}

// A table. The static variables that the shader changes are locals by now.
bool isUnchanging(const llvm::Value *memory) {
    const auto *global = llvm::dyn_cast<llvm::GlobalVariable>(memory);
    return global && global->getAddressSpace() == 0 && global->hasDefinitiveInitializer();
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
    std::vector<llvm::CallInst *> fences;
    for (llvm::Instruction &instruction : llvm::instructions(function))
        if (auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction);
            call && isFence(call) && IsDxilOpCall(call))
            fences.push_back(call);
    if (fences.empty())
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
        divergentBlocks = FindDivergentBlocks(function);
    }
    for (llvm::CallInst *fence : fences) {
        if (isEntry && !divergentBlocks.count(fence->getParent()))
            continue;
        builder->SetInsertPoint(fence);
        builder->CreateFence(llvm::AtomicOrdering::SequentiallyConsistent);
        fence->eraseFromParent();
    }
}

// The blocks that some threads of a group may pass more often than others, or not at all.
//
// What is computed from a divergent value is divergent too, and so is the way that a branch on it takes, up
// to where all ways meet again. PHIs then tell which way a thread came.
llvm::DenseSet<const llvm::BasicBlock *> DXILLoweringPass::FindDivergentBlocks(llvm::Function &function) {
    llvm::DenseSet<const llvm::BasicBlock *> blocks;
    llvm::DenseSet<const llvm::Instruction *> divergent;
    std::vector<const llvm::Instruction *> pending;
    const auto add = [&](const llvm::Instruction &instruction) {
        if (divergent.insert(&instruction).second)
            pending.push_back(&instruction);
    };
    // Where every way that threads may come by brings the same value, they still share it.
    const auto addPhis = [&](const llvm::BasicBlock &block) {
        for (const llvm::PHINode &phi : block.phis()) {
            llvm::SmallPtrSet<const llvm::Value *, 4> values;
            for (unsigned i = 0; i < phi.getNumIncomingValues(); ++i)
                if (blocks.count(&block) || divergent.count(phi.getIncomingBlock(i)->getTerminator()))
                    values.insert(phi.getIncomingValue(i));
            if (values.size() > 1)
                add(phi);
        }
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
        if (!next->isTerminator())
            continue;
        const auto *meeting = postDominators[next->getParent()]->getIDom();
        for (const llvm::BasicBlock *successor : llvm::successors(next->getParent())) {
            for (const auto *node = postDominators[successor]; node != meeting; node = node->getIDom())
                if (blocks.insert(node->getBlock()).second) {
                    add(*node->getBlock()->getTerminator());
                    addPhis(*node->getBlock());
                }
            addPhis(*successor);
        }
    }
    return blocks;
}

// Whether threads of one group may get different values from the instruction though its operands are the
// same.
bool DXILLoweringPass::IsDivergenceSource(const llvm::Instruction &instruction) {
    if (const auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction))
        return !isUnchanging(llvm::getUnderlyingObject(load->getPointerOperand()));
    const auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction);
    if (call && IsDxilOpCall(call))
        return DependsOnThread(call);
    if (call && !llvm::isa<llvm::IntrinsicInst>(call))
        return true;
    return instruction.mayReadFromMemory();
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
