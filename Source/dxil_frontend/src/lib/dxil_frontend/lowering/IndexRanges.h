// Which numbers an index into an array can be, as far as loops and the threads' places in their group tell.
#pragma once

#include <llvm/Analysis/AssumptionCache.h>
#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/Dominators.h>

class IndexRanges {
public:
    IndexRanges(llvm::Function &function, llvm::DominatorTree &dominators);
    IndexRanges(const IndexRanges &) = delete;
    IndexRanges &operator=(const IndexRanges &) = delete;
    ~IndexRanges();

    // Whether all indices on the way to an array's element are known to be inside at that place.
    bool areInside(llvm::Value *pointer, const llvm::Instruction &place);

private:
    bool isBelow(llvm::Value *index, uint64_t count, const llvm::Instruction &place);
    void limit(llvm::Instruction &number, uint64_t count);

    llvm::TargetLibraryInfoImpl noLibrary_;
    llvm::TargetLibraryInfo library_;
    llvm::AssumptionCache assumptions_;
    llvm::LoopInfo loops_;
    llvm::ScalarEvolution evolution_;
    std::vector<llvm::Instruction *> limited_; // that have a range only as long as this lives
};
