/*
 * Cuts a kernel's entry function into one function for each start, the kernel's own and the one
 * behind each barrier, and turns the entry into a loop that calls them by number. The barriers
 * need their numbers before `Continuations` is constructed, since these become the ids. The
 * constructor splits the blocks, then finds each continuation's blocks and live values; `Declare`
 * creates the functions and `Define` fills them with copies. `BuildStateMachine` has to come last,
 * because it erases the body that `Define` copies from.
 */
#include "dxil_frontend/shaping/Continuations.h"

#include "dxil_common/Dumps.h"
#include "dxil_common/Markers.h"

#include <limits>
#include <stdexcept>

#include <llvm/ADT/DenseSet.h>
#include <llvm/ADT/SCCIterator.h>
#include <llvm/Analysis/PostDominators.h>
#include <llvm/IR/CFG.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Support/MathExtras.h>
#include <llvm/Transforms/Utils/Cloning.h>
#include <llvm/Transforms/Utils/SSAUpdater.h>
#include <llvm/Transforms/Utils/ValueMapper.h>

namespace PlexJit {

// Returns a list of its own, so that callers may split blocks or insert barriers while they go
// through it.
std::vector<llvm::CallInst *> FindBarriers(llvm::Function &function) {
    std::vector<llvm::CallInst *> barriers;
    for (llvm::Instruction &instruction : llvm::instructions(function))
        if (IsCallOf(&instruction, marker::barrier))
            barriers.push_back(llvm::cast<llvm::CallInst>(&instruction));
    return barriers;
}

// A block that several barriers reach without another one between is copied into the continuation
// of each, so many barriers in branches multiply the code. An extra barrier above such a group
// keeps the continuations from further up out of it. It may stand only where all threads pass
// exactly once, or some would wait for others that never come: outside of loops, in a block that
// postdominates the entry.
void LimitCopies(Builder &builder, llvm::Function &entry) {
    constexpr size_t mostInOneStretch = 16;
    const std::vector<llvm::CallInst *> barriers = FindBarriers(entry);
    if (barriers.size() <= mostInOneStretch)
        return;
    // Read by `lookup`, which adds no entry, so that `count` below is true only for blocks that
    // have a barrier.
    llvm::DenseMap<const llvm::BasicBlock *, size_t> barriersIn;
    for (const llvm::CallInst *barrier : barriers)
        ++barriersIn[barrier->getParent()];

    // Stays valid during the walk, since inserting a barrier changes no edge between blocks.
    const llvm::PostDominatorTree postDominators(entry);
    llvm::BasicBlock *first = &entry.getEntryBlock();
    size_t inStretch = 0;
    // Loops and the single blocks between them, from the function's end to its start.
    for (auto part = llvm::scc_begin(&entry); !part.isAtEnd(); ++part) {
        llvm::BasicBlock *block = part->front();
        for (const llvm::BasicBlock *member : *part)
            inStretch += barriersIn.lookup(member);
        // The barriers of skipped parts are counted all the same. The entry block is left out, as
        // a cut at its start would have nothing above it.
        if (part.hasCycle() || block == first || !postDominators.dominates(block, first))
            continue;
        // A barrier that all threads pass ends the stretch by itself. Otherwise 17 barriers
        // counted since the last cut below bring a new one, and 16 don't.
        if (barriersIn.count(block)) {
            inStretch = 0;
        } else if (inStretch > mostInOneStretch) {
            builder.irBuilder->SetInsertPoint(&*block->getFirstInsertionPt());
            // The clone carries the number of the barrier it is made from, so the barriers have to
            // be numbered after this.
            builder.irBuilder->Insert(barriers.front()->clone());
            inStretch = 0;
        }
    }
}

// The number is the marker's first argument and has to be a constant.
uint32_t GetBarrierNumber(const llvm::CallInst *barrier) {
    return Builder::GetConstantU32(llvm::cast<llvm::ConstantInt>(barrier->getArgOperand(0)));
}

void SetBarrierNumber(Builder &builder, llvm::CallInst *barrier, uint32_t number) {
    barrier->setArgOperand(0, builder.ConstU32(number));
}

Continuations::Continuations(llvm::Function &entry, llvm::ArrayRef<llvm::CallInst *> barriers)
    : entry_(entry) {
    // A variable's debug records would tie the continuations to one another. Lines stay.
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(entry)))
        if (llvm::isa<llvm::DbgInfoIntrinsic>(instruction))
            instruction.eraseFromParent();
    // Continuation 0 is the kernel's own start and has no barrier. Splitting leaves the upper half
    // in the old block, so this pointer remains the entry block.
    all_.push_back({0, nullptr, &entry.getEntryBlock()});
    // All splits have to be done before any blocks are collected, because the collecting stops at
    // the blocks that `startsAt_` knows.
    SplitBlocksAtBarriers(barriers);
    for (Continuation &continuation : all_)
        CollectContinuationBlocks(continuation);
    ComputeLiveValues();
}

void Continuations::SplitBlocksAtBarriers(llvm::ArrayRef<llvm::CallInst *> barriers) {
    constexpr llvm::StringRef suffix = ".postbarrier";
    for (llvm::CallInst *barrier : barriers) {
        const uint32_t number = GetBarrierNumber(barrier);
        // Asked anew for each barrier: if a block holds two, the first split has moved the second
        // one into the new block.
        llvm::BasicBlock *before = barrier->getParent();
        const llvm::StringRef name = before->getName();
        // The barrier stays at the end of the upper block, ahead of the new branch. An older
        // suffix is cut off first: "body" split twice gives "body.postbarrier.1" and
        // "body.postbarrier.2", not a name with both.
        llvm::BasicBlock *behind = before->splitBasicBlock(
            barrier->getNextNode(), name.substr(0, name.find(suffix)) + suffix + "." + llvm::Twine(number));
        // An index and not a pointer, since `all_` still grows and may move its elements.
        startsAt_[behind] = all_.size();
        all_.push_back({number, barrier, behind});
    }
}

// Depth first, successors in their order. A block before a barrier has one successor, where another
// continuation starts.
void Continuations::CollectContinuationBlocks(Continuation &continuation) const {
    llvm::DenseSet<const llvm::BasicBlock *> visited;
    std::vector<llvm::BasicBlock *> pending{continuation.entryBlock};
    while (!pending.empty()) {
        llvm::BasicBlock *block = pending.back();
        pending.pop_back();
        if (!visited.insert(block).second)
            continue;
        // The start comes first and `Define` clones in this order, so it becomes the new
        // function's entry block. No block of the continuation branches back to it, since the walk
        // follows no edge to a start; LLVM allows an entry block no predecessors. A block may be
        // in the lists of several continuations.
        continuation.blocks.push_back(block);
        const auto first = pending.size();
        for (llvm::BasicBlock *successor : llvm::successors(block))
            if (!startsAt_.count(successor))
                pending.push_back(successor);
        // The stack returns the last one first, so successors A, B are turned to B, A for A to be
        // visited next.
        std::reverse(pending.begin() + first, pending.end());
    }
}

// Walks from each use back to the definition. The order of the lists is that of the definitions.
void Continuations::ComputeLiveValues() {
    // Holds the value that last visited a block, so nothing has to be cleared between values. It
    // also keeps a value from entering the same list twice, which would give it two spills.
    llvm::DenseMap<const llvm::BasicBlock *, const llvm::Instruction *> visitedFor;
    std::vector<llvm::BasicBlock *> pending;
    for (llvm::Instruction &value : llvm::instructions(entry_)) {
        for (const llvm::Use &use : value.uses()) {
            auto *user = llvm::cast<llvm::Instruction>(use.getUser());
            auto *phi = llvm::dyn_cast<llvm::PHINode>(user);
            // A PHI uses its operand at the end of the incoming block, not in the block where the
            // PHI stands.
            pending.push_back(phi ? phi->getIncomingBlock(use) : user->getParent());
        }
        while (!pending.empty()) {
            llvm::BasicBlock *block = pending.back();
            pending.pop_back();
            if (block == value.getParent() || std::exchange(visitedFor[block], &value) == &value)
                continue;
            // The walk goes on above a start. A value defined before barrier 1 and used only
            // behind barrier 2 is live at both, so the continuation between them fills it and
            // spills it again.
            if (const auto started = startsAt_.find(block); started != startsAt_.end()) {
                if (value.getType()->isTokenTy())
                    throw std::runtime_error("a token can't be kept across a barrier");
                all_[started->second].liveValues.push_back(&value);
            }
            llvm::append_range(pending, llvm::predecessors(block));
        }
    }
}

void Continuations::Declare(Builder &builder) {
    // The parameters are the kernel's; the result is the number of the continuation to run next.
    auto *type = llvm::FunctionType::get(builder.typeI32, entry_.getFunctionType()->params(), false);
    llvm::SmallVector<std::pair<unsigned, llvm::MDNode *>, 8> metadata;
    entry_.getAllMetadata(metadata);
    // A subprogram belongs to one function. The continuations' lines are right once they are inlined.
    llvm::erase_if(metadata,
                   [](const auto &kindAndNode) { return kindAndNode.first == llvm::LLVMContext::MD_dbg; });
    for (Continuation &continuation : all_) {
        // A kernel "main" with two barriers gets "main_CF0", "main_CF1" and "main_CF2".
        llvm::Function *function = llvm::Function::Create(
            type, entry_.getLinkage(), entry_.getName() + "_CF" + llvm::Twine(continuation.id),
            *entry_.getParent());
        // Copies the section and the DLL storage class too, so both have to be reset after it.
        function->copyAttributesFrom(&entry_);
        // Only the kernel itself is entered from outside.
        function->setSection("");
        function->setDLLStorageClass(llvm::GlobalValue::DefaultStorageClass);
        for (const auto &[kind, node] : metadata)
            function->setMetadata(kind, node);
        for (auto &&[argument, original] : llvm::zip(function->args(), entry_.args()))
            argument.setName(original.getName());
        continuation.function = function;
    }
}

namespace {

// A PHI keeps what comes from the continuation's own blocks, be it a single entry.
void FixupPhis(llvm::Function &function) {
    for (llvm::BasicBlock &block : function)
        for (llvm::PHINode &phi : block.phis())
            for (unsigned index = phi.getNumIncomingValues(); index-- > 0;)
                if (phi.getIncomingBlock(index)->getParent() != &function)
                    phi.removeIncomingValue(index, false);
}

// Behind the barrier the value is what the fill gives, until its own definition is passed again.
void rewriteUses(llvm::Instruction *definition, llvm::BasicBlock *entryBlock, llvm::Value *fill) {
    // Copied first, because rewriting a use takes it out of the list that is being walked.
    std::vector<llvm::Use *> uses;
    for (llvm::Use &use : definition->uses())
        uses.push_back(&use);
    llvm::SSAUpdater updater;
    updater.Initialize(definition->getType(), definition->getName());
    // The two blocks always differ, as a value isn't live at the start of the block that defines
    // it. Where paths from both meet, the updater places a PHI.
    updater.AddAvailableValue(entryBlock, fill);
    updater.AddAvailableValue(definition->getParent(), definition);
    // Not RewriteUse, which looks for the value above the use only: the entry block would get none.
    for (llvm::Use *use : uses)
        updater.RewriteUseAfterInsertions(*use);
}

} // namespace

// A block whose end leaves the continuation returns the number of the next one.
void Continuations::EndBlock(Builder &builder, const llvm::BasicBlock *block, llvm::BasicBlock *copy) const {
    const llvm::BasicBlock *successor = block->getSingleSuccessor();
    const auto next = startsAt_.find(successor);
    // A block in front of barrier 3 ends in `ret i32 3`. One without successors, as at the
    // kernel's return, ends in `ret i32 -1`. The others keep their branch, which `Define` points
    // at the copies later.
    const bool endsAtBarrier = successor && next != startsAt_.end();
    if (!endsAtBarrier && block->getTerminator()->getNumSuccessors() > 0)
        return;
    llvm::Instruction *terminator = copy->getTerminator();
    builder.irBuilder->SetInsertPoint(terminator);
    builder.irBuilder->CreateRet(endsAtBarrier ? builder.ConstU32(all_[next->second].id)
                                               : builder.ConstI32(-1));
    terminator->eraseFromParent();
}

void Continuations::Define(Builder &builder, Continuation &continuation,
                           llvm::function_ref<llvm::Value *(llvm::Instruction *)> makeFill) const {
    llvm::Function *function = continuation.function;
    // Leads from the entry function's arguments, blocks and instructions to their counterparts
    // here. Until the remapping below, the clones still refer to the originals.
    llvm::ValueToValueMapTy copies;
    for (auto &&[argument, original] : llvm::zip(function->args(), entry_.args()))
        copies[&original] = &argument;
    for (llvm::BasicBlock *block : continuation.blocks) {
        llvm::BasicBlock *copy = llvm::CloneBasicBlock(block, copies, "", function);
        // `CloneBasicBlock` enters only the instructions into the map, so the block has to be
        // added for the branches and PHIs.
        copies[block] = copy;
        EndBlock(builder, block, copy);
    }

    llvm::BasicBlock *entryBlock = &function->getEntryBlock();
    std::vector<std::pair<llvm::Instruction *, llvm::Value *>> madeAgain;
    // The fills go ahead of all cloned code, in the order of `liveValues`, which is that of the
    // spills. Continuation 0 is no target in `startsAt_`, so it has no live values and needs no
    // insertion point.
    if (continuation.barrier)
        builder.irBuilder->SetInsertPoint(&*entryBlock->getFirstInsertionPt());
    for (llvm::Instruction *value : continuation.liveValues) {
        llvm::Value *fill = makeFill(value);
        fill->setName(value->getName());
        // A value that is live at the start and also defined in a copied block, as in a loop
        // around the barrier, has two sources. Its uses go to the copied definition first and are
        // sorted out by `rewriteUses`. Otherwise the fill simply takes its place.
        if (copies.count(value))
            madeAgain.push_back({llvm::cast<llvm::Instruction>(copies[value]), fill});
        else
            copies[value] = fill;
    }
    // What the fills are made of isn't in the map: it is in the new function already.
    for (llvm::Instruction &instruction : llvm::instructions(function))
        llvm::RemapInstruction(&instruction, copies,
                               llvm::RF_NoModuleLevelChanges | llvm::RF_IgnoreMissingLocals);
    DumpFunctionIR(*function, "barriers.pre_fixup_phis");
    // Has to follow the remapping, after which only blocks that weren't cloned still belong to the
    // entry function. It has to precede `rewriteUses`, since `SSAUpdater` may read a block's
    // predecessors from its PHIs.
    FixupPhis(*function);
    for (const auto &[definition, fill] : madeAgain)
        rewriteUses(definition, entryBlock, fill);
    DumpFunctionIR(*function, "barriers.fixup_phis");
}

// A continuation returns at each barrier and its stack frame is gone then, so locals move to
// memory that outlasts the call. Expects a continuation that `Define` has filled.
void AllocasToContextMalloc(Builder &builder, llvm::Function &function) {
    llvm::Module &module = *function.getParent();
    const llvm::DataLayout &layout = module.getDataLayout();
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function))) {
        auto *alloca = llvm::dyn_cast<llvm::AllocaInst>(&instruction);
        if (!alloca)
            continue;
        const auto *count = llvm::dyn_cast<llvm::ConstantInt>(alloca->getArraySize());
        const uint64_t elementSize = layout.getTypeAllocSize(alloca->getAllocatedType());
        // Two elements of [3 x i32] make 24 bytes. A product that overflows saturates and a count
        // that isn't constant gives the largest number, so both end in the exception below.
        const uint64_t size = count ? llvm::SaturatingMultiply(count->getLimitedValue(), elementSize) : ~0ull;
        if (size > std::numeric_limits<uint32_t>::max())
            throw std::runtime_error("a local of \"" + function.getName().str() +
                                     "\" has no fixed size below 4 GB, so it can't be kept across a barrier");
        llvm::Function *marker = DeclareMarker(module, marker::contextAlloc, alloca->getType(),
                                               {builder.typeI32, builder.typeI32, builder.typeI32});
        builder.irBuilder->SetInsertPoint(alloca);
        // The arguments are size, warp and alignment; the warp is set to 0 here.
        llvm::CallInst *call =
            builder.CallFunction(marker, builder.ConstU32(static_cast<uint32_t>(size)), builder.ConstU32(0),
                                 builder.ConstU32(static_cast<uint32_t>(alloca->getAlign().value())));
        call->copyMetadata(*alloca);
        call->takeName(alloca);
        alloca->replaceAllUsesWith(call);
        alloca->eraseFromParent();
    }
}

namespace {

// Leaves the function nothing but a block "exit" that returns.
llvm::BasicBlock *ClearFunctionBody(Builder &builder, llvm::Function &function) {
    // Unlike deleteBody this leaves the function's metadata and linkage alone.
    for (llvm::BasicBlock &block : function)
        block.dropAllReferences();
    // Blocks refer to one another in circles, so they can be erased one by one only after all
    // references are dropped.
    while (!function.empty())
        function.begin()->eraseFromParent();
    auto *exit = llvm::BasicBlock::Create(function.getContext(), "exit", &function);
    builder.irBuilder->SetInsertPoint(exit);
    builder.irBuilder->CreateRetVoid();
    return exit;
}

} // namespace

// The header holds the current number, a chain of checks finds its continuation, and the result of
// that call becomes the next number. With one barrier, state 0 calls "_CF0", which returns 1;
// check 0 then fails, check 1 calls "_CF1", which returns -1, and the loop ends. `states` has to
// contain 0, where the loop starts.
void BuildStateMachine(Builder &builder, llvm::Function &entry,
                       const std::map<uint32_t, llvm::Function *> &states) {
    llvm::IRBuilder<> &ir = *builder.irBuilder;
    ir.SetCurrentDebugLocation({}); // the loop stands on no line of the shader
    llvm::BasicBlock *exit = ClearFunctionBody(builder, entry);
    const auto create = [&](const llvm::Twine &name, llvm::BasicBlock *before) {
        return llvm::BasicBlock::Create(entry.getContext(), name, &entry, before);
    };
    // Created before the other two and placed ahead of "exit", so it is the function's first block
    // and thereby its entry.
    llvm::BasicBlock *first = create("entry", exit);
    llvm::BasicBlock *header = create("loop_header", exit);
    llvm::BasicBlock *done = create("state_done", exit);
    ir.SetInsertPoint(first);
    ir.CreateBr(header);
    ir.SetInsertPoint(header);
    llvm::PHINode *state = ir.CreatePHI(builder.typeI32, 2, "state_phi");
    ir.SetInsertPoint(done);
    llvm::PHINode *nextState = ir.CreatePHI(builder.typeI32, states.size(), "next_state_phi");
    // -1 is what `EndBlock` returns where the kernel itself ends.
    ir.CreateCondBr(ir.CreateICmpEQ(nextState, builder.ConstI32(-1)), exit, header);
    state->addIncoming(builder.ConstU32(0), first);
    state->addIncoming(nextState, done);

    std::vector<llvm::Value *> arguments;
    for (llvm::Argument &argument : entry.args())
        arguments.push_back(&argument);
    llvm::BranchInst *previous = nullptr;
    for (const auto &[id, function] : states) {
        llvm::BasicBlock *check = create("state_check_cf" + llvm::Twine(id), done);
        llvm::BasicBlock *execute = create("state_exec_cf" + llvm::Twine(id), done);
        if (previous) {
            // Until now the false edge of the check before led to the exit; it moves on to this
            // check.
            previous->setSuccessor(1, check);
        } else {
            ir.SetInsertPoint(header);
            ir.CreateBr(check);
        }
        ir.SetInsertPoint(check);
        // The last check keeps its edge to the exit, so a number without a continuation ends the
        // kernel.
        previous = ir.CreateCondBr(ir.CreateICmpEQ(state, builder.ConstU32(id)), execute, exit);
        ir.SetInsertPoint(execute);
        nextState->addIncoming(builder.CallFunction(function, arguments, "next_state" + llvm::Twine(id)),
                               execute);
        ir.CreateBr(done);
    }
}

} // namespace PlexJit
