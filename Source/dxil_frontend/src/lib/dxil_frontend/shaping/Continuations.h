// What both barrier passes do to a kernel's entry function. All threads of a group have to reach a barrier
// before one passes it, and the kernel runs a group's threads one after another. So the function is cut at
// its barriers, and each interval becomes a continuation: a function that returns the number of the interval
// to run next, or -1. The entry function is left with the loop that runs them. What lives across a barrier
// goes through memory: a spill before it and a fill behind it.
#pragma once

#include "dxil_common/Builder.h"

#include <map>

#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/STLFunctionalExtras.h>

namespace PlexJit {

struct Continuation {
    uint32_t id;                                      // 0 for the one that starts with the entry function
    llvm::CallInst *barrier;                          // which it starts behind; null for the first
    llvm::BasicBlock *entryBlock;                     // this and the others lie in the entry function
    std::vector<llvm::BasicBlock *> blocks = {};      // up to the next barriers; the entry block first
    std::vector<llvm::Instruction *> liveValues = {}; // made before the barrier and used behind it
    llvm::Function *function = nullptr;
};

class Continuations {
public:
    // Cuts the function at the barriers, whose first operands number the continuations behind them. No block
    // of it may be unreachable.
    Continuations(llvm::Function &entry, llvm::ArrayRef<llvm::CallInst *> barriers);

    std::vector<Continuation>::iterator begin() { return all_.begin(); }
    std::vector<Continuation>::iterator end() { return all_.end(); }

    // Makes the continuations' functions, still without their bodies.
    void Declare(Builder &builder);
    // Copies the continuation's blocks into its function, with the spills that they hold. makeFill emits, at
    // the builder's insertion point, what gives the live value back.
    void Define(Builder &builder, Continuation &continuation,
                llvm::function_ref<llvm::Value *(llvm::Instruction *)> makeFill) const;

private:
    void SplitBlocksAtBarriers(llvm::ArrayRef<llvm::CallInst *> barriers);
    void CollectContinuationBlocks(Continuation &continuation) const;
    void ComputeLiveValues();
    void EndBlock(Builder &builder, const llvm::BasicBlock *block, llvm::BasicBlock *copy) const;

    llvm::Function &entry_;
    std::vector<Continuation> all_;
    // Entry blocks of the later continuations, with their places in all_.
    llvm::DenseMap<const llvm::BasicBlock *, size_t> startsAt_;
};

// The function's barriers in the order of its instructions.
std::vector<llvm::CallInst *> FindBarriers(llvm::Function &function);

// A continuation holds all code up to the next barriers. So code behind many barriers is copied many times,
// which in a long row of barriers under conditions takes quadratic time. Where the function has such code,
// this adds barriers in places that every thread passes exactly once: they change nothing else.
void LimitCopies(Builder &builder, llvm::Function &entry);

// The number of the continuation behind the barrier.
uint32_t GetBarrierNumber(const llvm::CallInst *barrier);
void SetBarrierNumber(Builder &builder, llvm::CallInst *barrier, uint32_t number);

// Moves the function's locals to where each warp finds its own again behind a barrier.
void AllocasToContextMalloc(Builder &builder, llvm::Function &function);

// Replaces the entry function's body by the loop that runs the continuations, which are given by ascending
// number.
void BuildStateMachine(Builder &builder, llvm::Function &entry,
                       const std::map<uint32_t, llvm::Function *> &states);

} // namespace PlexJit
