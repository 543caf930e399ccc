/*
 * Writes a random kernel as LLVM IR and then runs a random choice of LLVM's own passes over it.
 * The generator makes helper functions first, then the variables and a table, then nested
 * statements until a budget is spent, and at last a block that stores the final values for each
 * thread. It keeps values that are equal across a group apart from those that may differ between
 * threads. Barriers are placed only where control flow depends on the first kind, so that the
 * threads of a group meet the same barriers. All choices come from the seed.
 */
#include "random_kernel.h"

#include <llvm/InitializePasses.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/Pass.h>
#include <llvm/PassRegistry.h>
#include <llvm/Transforms/InstCombine/InstCombine.h>
#include <llvm/Transforms/Scalar.h>
#include <llvm/Transforms/Scalar/GVN.h>
#include <llvm/Transforms/Utils.h>

#include <algorithm>
#include <array>
#include <functional>
#include <random>

namespace {

// Variables are stack slots that are loaded and stored at each use, so statements can be strung
// together without phi nodes for them. Code goes wherever `ir_` points, and a statement leaves it
// at the end of an open block, where the next one goes on.
class Generator {
public:
    Generator(llvm::Module &module, uint32_t seed)
        : random_(seed), module_(module), ir_(module.getContext()), function_(module.getFunction("main")) {}

    void run(uint32_t resultAddress) {
        // Helpers move the insert point into their own bodies, so they are finished before `main`
        // gets its first block.
        for (uint32_t count = pick(4); count > 0; --count)
            defineHelper();
        ir_.SetInsertPoint(llvm::BasicBlock::Create(module_.getContext(), "", function_));
        declareVariables();
        makeTable();
        // Made before the statements because they may jump to it early. It is filled in last.
        exit_ = newBlock();
        statements(4 + pick(5), 0, true);
        ir_.CreateBr(exit_);
        ir_.SetInsertPoint(exit_);
        writeResults(resultAddress);
        ir_.CreateRetVoid();
    }

private:
    using Variable = llvm::AllocaInst *;

    // From 0 to count - 1; count must not be 0. Each call advances the generator, so one more or
    // one fewer changes everything that is chosen after it.
    uint32_t pick(uint32_t count) { return random_() % count; }
    llvm::BasicBlock *newBlock() { return llvm::BasicBlock::Create(module_.getContext(), "", function_); }
    llvm::Value *get(Variable variable) { return ir_.CreateLoad(variable->getAllocatedType(), variable); }
    llvm::Value *toInt(llvm::Value *value) { return ir_.CreateZExtOrTrunc(value, ir_.getInt32Ty()); }

    // A function that stays one, with a sum of its own. Some call the ones before.
    void defineHelper() {
        llvm::Type *type = ir_.getInt32Ty();
        llvm::Function *helper =
            llvm::Function::Create(llvm::FunctionType::get(type, {type, type}, false),
                                   llvm::GlobalValue::InternalLinkage, "helper", module_);
        // Keeps the calls from being inlined. The two attributes below let passes move, merge or
        // drop them, which holds because the body is arithmetic on its arguments and calls to
        // other such helpers.
        helper->addFnAttr(llvm::Attribute::NoInline);
        helper->addFnAttr(llvm::Attribute::NoUnwind);
        helper->addFnAttr(llvm::Attribute::ReadNone);
        ir_.SetInsertPoint(llvm::BasicBlock::Create(module_.getContext(), "", helper));
        llvm::Value *result = ir_.CreateAdd(helper->getArg(0), ir_.getInt32(pick(1000)));
        for (uint32_t steps = 1 + pick(3); steps > 0; --steps)
            result = combine(result, helper->getArg(1));
        if (!helpers_.empty() && pick(2))
            result = callHelper(result, helper->getArg(0));
        ir_.CreateRet(result);
        // Listed only once its body is complete, so a helper can't call itself and there is no
        // recursion.
        helpers_.push_back(helper);
    }

    llvm::Value *callHelper(llvm::Value *first, llvm::Value *second) {
        // Needs at least one helper, which callers check first.
        return ir_.CreateCall(helpers_[pick(static_cast<uint32_t>(helpers_.size()))], {first, second});
    }

    void declareVariables() {
        const auto declare = [&](std::vector<Variable> &list, llvm::Type *type) {
            list.push_back(ir_.CreateAlloca(type));
        };
        for (int count = 0; count < 3; ++count)
            declare(uniform_, ir_.getInt32Ty());
        // The first two have to stay i32: `exchange` and `longLoop` store 32-bit results into one
        // of them. Code that picks among all five converts to the width of the one it got.
        for (llvm::Type *type :
             {ir_.getInt32Ty(), ir_.getInt32Ty(), ir_.getInt64Ty(), ir_.getInt8Ty(), ir_.getInt64Ty()})
            declare(varying_, type);
        fuel_ = ir_.CreateAlloca(ir_.getInt32Ty());
        real_ = ir_.CreateAlloca(ir_.getDoubleTy());
        vector_ = ir_.CreateAlloca(llvm::FixedVectorType::get(ir_.getInt32Ty(), 4));
        local_ = ir_.CreateAlloca(llvm::ArrayType::get(ir_.getInt32Ty(), 5));
        local_->setAlignment(llvm::Align(16));

        const auto threadId = [&](uint32_t component) {
            return ir_.CreateCall(module_.getFunction("dx.op.threadIdInGroup.i32"),
                                  {ir_.getInt32(95), ir_.getInt32(component)});
        };
        // Numbers the threads row by row: in a group 4 wide, thread (1, 1) is 5. The third
        // component isn't read, so the numbers are unique only in a group that is one thread deep.
        thread_ = ir_.CreateAdd(threadId(0), ir_.CreateMul(threadId(1), ir_.getInt32(randomGroupSize[0])));
        group_ =
            ir_.CreateCall(module_.getFunction("dx.op.groupId.i32"), {ir_.getInt32(94), ir_.getInt32(0)});

        // One supply for all the loops that burn it, not one for each loop.
        ir_.CreateStore(ir_.getInt32(40), fuel_);
        for (Variable variable : uniform_)
            ir_.CreateStore(ir_.CreateAdd(group_, ir_.getInt32(pick(100))), variable);
        // A multiple of the thread's number, cut to the width of the variable.
        for (Variable variable : varying_)
            ir_.CreateStore(ir_.CreateZExtOrTrunc(ir_.CreateMul(thread_, ir_.getInt32(pick(1000))),
                                                  variable->getAllocatedType()),
                            variable);
        ir_.CreateStore(ir_.CreateUIToFP(thread_, ir_.getDoubleTy()), real_);
        ir_.CreateStore(ir_.CreateVectorSplat(4, thread_), vector_);
        for (uint32_t index = 0; index < 5; ++index)
            ir_.CreateStore(ir_.CreateXor(thread_, index), element(ir_.getInt32(index)));
    }

    // Of odd numbers, so that a long product doesn't become 0.
    void makeTable() {
        std::array<uint32_t, 256> numbers;
        // From 1 to 1999. The 256 entries match the widest mask in `longLoop`, which is 255.
        std::ranges::generate(numbers, [&] { return 2 * pick(1000) + 1; });
        llvm::Constant *content = llvm::ConstantDataArray::get(module_.getContext(), numbers);
        table_ = new llvm::GlobalVariable(module_, content->getType(), true,
                                          llvm::GlobalValue::InternalLinkage, content, "table");
    }

    llvm::Value *element(llvm::Value *index) {
        // The remainder is unsigned, so any value is a valid index: 7 becomes 2.
        index = ir_.CreateURem(index, ir_.getInt32(5));
        return ir_.CreateGEP(local_->getAllocatedType(), local_, {ir_.getInt32(0), index});
    }

    llvm::Value *combine(llvm::Value *first, llvm::Value *second) {
        // Both operands need the same integer type, of any width used here. No case can be
        // undefined: sums and products wrap, and a shift by 3 is below even 8 bits. The last case
        // is the unsigned maximum, so 3 and 9 give 9.
        switch (pick(5)) {
        case 0:
            return ir_.CreateAdd(first, second);
        case 1:
            return ir_.CreateSub(first, second);
        case 2:
            return ir_.CreateMul(first, second);
        case 3:
            return ir_.CreateXor(first, ir_.CreateLShr(second, 3));
        default:
            return ir_.CreateSelect(ir_.CreateICmpULT(first, second), second, first);
        }
    }

    llvm::Value *uniformValue() {
        // Made from the group's number, the uniform variables and constants alone. All threads of
        // a group therefore get the same value, as long as those variables are written only where
        // the threads are together.
        llvm::Value *value = pick(4) ? get(uniform_[pick(3)]) : group_;
        return pick(2) ? value : combine(value, ir_.getInt32(pick(50)));
    }

    llvm::Value *varyingValue() {
        // The result is an i32 that may differ between threads but needn't. Without helpers, case
        // 4 reads a variable like the default.
        switch (pick(6)) {
        case 0:
            return thread_;
        case 1:
            return uniformValue();
        case 2:
            return ir_.CreateLoad(ir_.getInt32Ty(), element(uniformValue()));
        case 3:
            return ir_.CreateExtractElement(get(vector_), pick(4));
        case 4:
            if (!helpers_.empty())
                return callHelper(toInt(get(varying_[pick(5)])), uniformValue());
            [[fallthrough]];
        default:
            return toInt(get(varying_[pick(5)]));
        }
    }

    llvm::Value *uniformTest() {
        // The mask is 1, 2 or 3. With 3, the test fails only if both low bits are 0.
        return ir_.CreateICmpNE(ir_.CreateAnd(uniformValue(), ir_.getInt32(1 + pick(3))), ir_.getInt32(0));
    }

    // Nested statements are paid for first and the one around them when it is done, so the budget
    // can end below 0. That is why it is signed and compared with > 0.
    void statements(uint32_t count, uint32_t depth, bool together) {
        for (; count > 0 && budget_ > 0; --count, --budget_)
            statement(depth, together);
    }

    // `together`: all threads of the group come by here, so there may be barriers.
    void statement(uint32_t depth, bool together) {
        // From depth 4 on, only the first nine kinds are left, which don't nest. Where threads may
        // have parted, kinds 4 to 8 become assignments. Kinds 14 and 15 then emit nothing but
        // still use up budget, as does 15 at depth 0.
        const uint32_t kind = pick(depth < 4 ? 18 : 9);
        if (kind < 3)
            assign();
        else if (kind < 4)
            ir_.CreateStore(varyingValue(), element(varyingValue()));
        else if (kind < 5 && together)
            ir_.CreateStore(combine(uniformValue(), uniformValue()), uniform_[pick(3)]);
        else if (kind < 7 && together)
            exchange();
        else if (kind < 9 && together)
            barrier();
        else if (kind < 9)
            assign();
        else if (kind < 12)
            branch(depth, together);
        else if (kind < 14)
            loop(depth, together);
        else if (kind < 15 && together)
            stateMachine(depth);
        else if (kind < 16 && together && depth > 0)
            leaveIf(exit_);
        else if (kind >= 16)
            longLoop();
    }

    void assign() {
        if (pick(5) == 0) {
            // Halving keeps the number bounded: from anything below 8190, half of it plus at most
            // 4095 is below 8190 again.
            llvm::Value *half = ir_.CreateFMul(get(real_), llvm::ConstantFP::get(ir_.getDoubleTy(), 0.5));
            llvm::Value *more =
                ir_.CreateUIToFP(ir_.CreateAnd(varyingValue(), ir_.getInt32(0xFFF)), ir_.getDoubleTy());
            ir_.CreateStore(ir_.CreateFAdd(half, more), real_);
        } else if (pick(5) == 0) {
            ir_.CreateStore(ir_.CreateInsertElement(get(vector_), varyingValue(), pick(4)), vector_);
        } else {
            Variable variable = varying_[pick(5)];
            llvm::Value *other = ir_.CreateZExtOrTrunc(varyingValue(), variable->getAllocatedType());
            ir_.CreateStore(combine(get(variable), other), variable);
        }
    }

    void barrier() {
        ir_.CreateCall(module_.getFunction("dx.op.barrier"), {ir_.getInt32(80), ir_.getInt32(9)});
    }

    // Every thread reads what another one wrote.
    void exchange() {
        llvm::GlobalVariable *shared = module_.getNamedGlobal("shared");
        const auto slot = [&](llvm::Value *thread) {
            return ir_.CreateGEP(shared->getValueType(), shared, {ir_.getInt32(0), thread});
        };
        // Computed before the first barrier. That barrier lets the reads of an earlier exchange
        // finish before the slots are overwritten, and the second one lets all the writes finish
        // before anyone reads.
        llvm::Value *value = varyingValue();
        barrier();
        ir_.CreateStore(value, slot(thread_));
        barrier();
        // An offset of 1 to 7, wrapped at 8, is never the thread itself: thread 6 with offset 3
        // reads slot 1. `thread_` isn't masked, so this relies on a group of exactly eight
        // threads, each filling its slot.
        llvm::Value *other =
            ir_.CreateAnd(ir_.CreateAdd(thread_, ir_.getInt32(1 + pick(7))), ir_.getInt32(7));
        ir_.CreateStore(ir_.CreateLoad(ir_.getInt32Ty(), slot(other)), varying_[pick(2)]);
    }

    void branch(uint32_t depth, bool together) {
        // With a uniform test the whole group takes the same arm, which may then hold barriers.
        // Otherwise the arms and all that is nested in them get `together` as false.
        const bool uniform = together && pick(3) > 0;
        llvm::Value *test = uniform ? uniformTest() : ir_.CreateICmpULT(varyingValue(), varyingValue());
        llvm::BasicBlock *yes = newBlock(), *no = newBlock(), *behind = newBlock();
        ir_.CreateCondBr(test, yes, no);
        for (llvm::BasicBlock *arm : {yes, no}) {
            ir_.SetInsertPoint(arm);
            statements(pick(4), depth + 1, uniform);
            // Nested statements may have moved on to another block, so this closes the one they
            // ended in, not necessarily `arm` itself.
            ir_.CreateBr(behind);
        }
        ir_.SetInsertPoint(behind);
    }

    void leaveIf(llvm::BasicBlock *target) {
        llvm::BasicBlock *stay = newBlock();
        // True for one in eight values, and the same for the whole group, so the threads leave
        // together. The target gets one more predecessor here, so it must not begin with phi
        // nodes.
        ir_.CreateCondBr(ir_.CreateICmpEQ(ir_.CreateAnd(uniformValue(), ir_.getInt32(7)), ir_.getInt32(0)),
                         target, stay);
        ir_.SetInsertPoint(stay);
    }

    // Goes on to the next round only while there is fuel, so every kernel ends.
    void burnFuel(llvm::BasicBlock *next, llvm::BasicBlock *behind) {
        llvm::Value *left = ir_.CreateSub(get(fuel_), ir_.getInt32(1));
        ir_.CreateStore(left, fuel_);
        // Of the 40 units, 39 lead to another round. After that the count goes on falling below 0
        // when other loops get here, and the signed comparison still sends them out.
        ir_.CreateCondBr(ir_.CreateICmpSGT(left, ir_.getInt32(0)), next, behind);
    }

    void loop(uint32_t depth, bool together) {
        // From 0 to 3. The header compares with <=, so the body runs one to four times unless it
        // is left early.
        llvm::Value *rounds = ir_.CreateAnd(together ? uniformValue() : varyingValue(), ir_.getInt32(3));
        // The phi node needs the block that the loop is entered from, which is wherever earlier
        // statements ended.
        llvm::BasicBlock *before = ir_.GetInsertBlock();
        llvm::BasicBlock *header = newBlock(), *body = newBlock(), *latch = newBlock(), *behind = newBlock();
        ir_.CreateBr(header);
        ir_.SetInsertPoint(header);
        llvm::PHINode *round = ir_.CreatePHI(ir_.getInt32Ty(), 2);
        round->addIncoming(ir_.getInt32(0), before);
        ir_.CreateCondBr(ir_.CreateICmpULE(round, rounds), body, behind);
        ir_.SetInsertPoint(body);
        statements(1 + pick(3), depth + 1, together);
        // Going to the latch skips the rest of this round, and going behind ends the loop.
        if (together && pick(2))
            leaveIf(pick(2) ? latch : behind);
        statements(pick(3), depth + 1, together);
        ir_.CreateBr(latch);
        ir_.SetInsertPoint(latch);
        round->addIncoming(ir_.CreateAdd(round, ir_.getInt32(1)), latch);
        // A loop whose threads may have parted ends by its round count alone. If it burned fuel,
        // the threads would hold different amounts, and a later loop with barriers could end for
        // some of them and not for others.
        if (together)
            burnFuel(header, behind);
        else
            ir_.CreateBr(header);
        ir_.SetInsertPoint(behind);
    }

    // Up to some hundred rounds, as a vectoriser takes them, in a counter of any width that goes up or down:
    // a search, and sums over a table that repeats.
    void longLoop() {
        llvm::Type *type = ir_.getIntNTy(8u << pick(4));
        const auto number = [&](uint32_t value) { return llvm::ConstantInt::get(type, value); };
        // Chosen so that the counter can't wrap. In 8 bits with step 4 there are at most 60
        // rounds, so from a start of 7 it reaches 247 at most. Going down, the start is raised by
        // the whole distance, and it ends at 0 to 7.
        const uint32_t step = 1 + pick(4), most = type->isIntegerTy(8) ? 240 / step : 250;
        const bool up = pick(4) > 0;
        llvm::Value *first = number(pick(2) * pick(8) + (up ? 0 : most * step));
        const auto after = [&](llvm::Value *rounds) {
            llvm::Value *distance = ir_.CreateMul(ir_.CreateZExtOrTrunc(rounds, type), number(step));
            return up ? ir_.CreateAdd(first, distance) : ir_.CreateSub(first, distance);
        };
        llvm::Value *rounds = ir_.getInt32(most);
        // At least one round, because the loop tests at its end and so runs its body once in any
        // case.
        if (pick(2))
            rounds = ir_.CreateAdd(ir_.CreateURem(varyingValue(), rounds), ir_.getInt32(1));
        // Starting at 5 and going up by 3 for 4 rounds, the counter is 5, 8, 11 and 14, and `last`
        // is 17. `wanted` is taken from rounds 0 to 3, so exactly one round meets it.
        llvm::Value *last = after(rounds);
        // It is found, or the result wouldn't be defined.
        llvm::Value *wanted = after(ir_.CreateURem(varyingValue(), rounds));
        llvm::Value *value = varyingValue();

        llvm::BasicBlock *before = ir_.GetInsertBlock(), *body = newBlock(), *behind = newBlock();
        ir_.CreateBr(body);
        ir_.SetInsertPoint(body);
        llvm::PHINode *counter = ir_.CreatePHI(type, 2), *found = ir_.CreatePHI(value->getType(), 2);
        counter->addIncoming(first, before);
        // Undefined until the round that finds `wanted`. The select carries the value on from
        // there.
        found->addIncoming(llvm::UndefValue::get(value->getType()), before);
        llvm::Value *result = ir_.CreateSelect(ir_.CreateICmpEQ(counter, wanted), value, found);
        found->addIncoming(result, body);
        const auto read = [&] {
            // A mask of 63, 127 or 255, so the reads start over in the table when the counter gets
            // past it.
            llvm::Value *index = ir_.CreateAnd(toInt(counter), (64u << pick(3)) - 1);
            return ir_.CreateLoad(ir_.getInt32Ty(),
                                  ir_.CreateGEP(table_->getValueType(), table_, {ir_.getInt32(0), index}));
        };
        // Conditions in here are selects, not branches, so the body stays a single block. The phi
        // nodes and the jump back rely on that.
        for (uint32_t sums = 1 + pick(2); sums > 0; --sums) {
            Variable variable = varying_[pick(5)];
            llvm::Value *old = get(variable);
            llvm::Value *sum = combine(old, ir_.CreateZExtOrTrunc(read(), old->getType()));
            ir_.CreateStore(pick(2) ? sum : ir_.CreateSelect(ir_.CreateICmpULT(read(), value), sum, old),
                            variable);
        }
        llvm::Value *next = ir_.CreateAdd(counter, up ? number(step) : ir_.CreateNeg(number(step)));
        counter->addIncoming(next, body);
        // Tests the counter of the next round. It lands on `last` exactly, because both are the
        // start plus or minus whole steps.
        ir_.CreateCondBr(up ? ir_.CreateICmpULT(next, last) : ir_.CreateICmpUGT(next, last), body, behind);
        ir_.SetInsertPoint(behind);
        ir_.CreateStore(result, varying_[pick(2)]);
    }

    // States that lead to one another in any order: jump threading makes loops with several entries of it.
    void stateMachine(uint32_t depth) {
        const uint32_t states = 2 + pick(3);
        Variable state = ir_.CreateAlloca(ir_.getInt32Ty());
        // The state starts and changes by uniform values only, so all threads are in the same
        // state and its statements may hold barriers.
        ir_.CreateStore(ir_.CreateURem(uniformValue(), ir_.getInt32(states)), state);
        llvm::BasicBlock *header = newBlock(), *latch = newBlock(), *behind = newBlock();
        ir_.CreateBr(header);
        ir_.SetInsertPoint(header);
        llvm::SwitchInst *choice = ir_.CreateSwitch(get(state), behind, states);
        for (uint32_t number = 0; number < states; ++number) {
            llvm::BasicBlock *block = newBlock();
            choice->addCase(ir_.getInt32(number), block);
            ir_.SetInsertPoint(block);
            statements(1 + pick(2), depth + 1, true);
            // One number more than there are states: with 3 states the picks are 0 to 3, and 3 has
            // no case, so the switch goes to its default and leaves. If no pick leads there, the
            // fuel ends the loop.
            ir_.CreateStore(ir_.CreateSelect(uniformTest(), ir_.getInt32(pick(states + 1)),
                                             ir_.getInt32(pick(states + 1))),
                            state);
            ir_.CreateBr(latch);
        }
        ir_.SetInsertPoint(latch);
        burnFuel(header, behind);
        ir_.SetInsertPoint(behind);
    }

    void writeResults(uint32_t resultAddress) {
        // Each thread gets a stretch of its own: with eight threads in a group, thread 2 of group
        // 1 starts at 10 * wordsPerThread.
        llvm::Value *inDispatch = ir_.CreateAdd(
            ir_.CreateMul(group_, ir_.getInt32(randomGroupSize[0] * randomGroupSize[1])), thread_);
        llvm::Value *first = ir_.CreateMul(inDispatch, ir_.getInt32(wordsPerThread));
        llvm::Value *results =
            ir_.CreateIntToPtr(ir_.getInt32(resultAddress), ir_.getInt32Ty()->getPointerTo());
        // Counted while generating, so every index is a constant offset in the kernel. The writes
        // below come to 16 words: 7 for the varying variables, 2 for the double, 1 for a uniform
        // variable, 1 for the vector's sum and 5 for the array. `wordsPerThread` has to leave room
        // for them.
        uint32_t next = 0;
        const auto write = [&](llvm::Value *value) {
            llvm::Value *index = ir_.CreateAdd(first, ir_.getInt32(next++));
            ir_.CreateStore(value, ir_.CreateGEP(ir_.getInt32Ty(), results, index));
        };
        const auto writeWide = [&](llvm::Value *value) {
            write(toInt(value));
            write(toInt(ir_.CreateLShr(value, 32)));
        };
        for (Variable variable : varying_)
            variable->getAllocatedType()->isIntegerTy(64) ? writeWide(get(variable))
                                                          : write(toInt(get(variable)));
        // The bits of the double, low word first, so a comparison of the results is exact.
        writeWide(ir_.CreateBitCast(get(real_), ir_.getInt64Ty()));
        write(get(uniform_[0]));
        write(ir_.CreateAddReduce(get(vector_)));
        for (uint32_t index = 0; index < 5; ++index)
            write(ir_.CreateLoad(ir_.getInt32Ty(), element(ir_.getInt32(index))));
    }

    std::mt19937 random_;
    int budget_ = 20; // of statements
    llvm::Module &module_;
    llvm::IRBuilder<> ir_;
    llvm::Function *function_;
    std::vector<llvm::Function *> helpers_;
    // `uniform_` holds variables with one value for the whole group, `varying_` those that may
    // differ from thread to thread.
    std::vector<Variable> uniform_, varying_;
    Variable fuel_, real_, vector_, local_;
    llvm::GlobalVariable *table_ = nullptr;
    llvm::Value *thread_ = nullptr;
    llvm::Value *group_ = nullptr;
    llvm::BasicBlock *exit_ = nullptr;
};

// As another compiler would have left it.
void optimise(llvm::Module &module, uint32_t seed) {
    // Functions and not passes, because the pass manager deletes what it is given and the same
    // kind may be drawn more than once.
    const std::function<llvm::Pass *()> available[] = {
        [] { return llvm::createSROAPass(); },
        [] { return llvm::createJumpThreadingPass(); },
        [] { return llvm::createCFGSimplificationPass(); },
        [] { return llvm::createGVNPass(); },
        [] { return llvm::createLICMPass(); },
        [] { return llvm::createLoopRotatePass(); },
        [] { return llvm::createInstructionCombiningPass(); },
        [] { return llvm::createLoopSimplifyPass(); },
        [] { return llvm::createLoopUnrollPass(); },
        [] { return llvm::createSinkingPass(); },
        [] { return llvm::createReassociatePass(); },
        [] { return llvm::createLCSSAPass(); },
    };
    // Jump threading needs an analysis that it doesn't register.
    llvm::initializeAnalysis(*llvm::PassRegistry::getPassRegistry());
    // A generator of its own, so the choice of passes doesn't shift with the number of picks that
    // the kernel took.
    std::mt19937 random(seed ^ 0x5EED);
    llvm::legacy::PassManager passes;
    // For the other seeds the variables stay in memory, unless a pass drawn below promotes them.
    if (random() % 8)
        passes.add(llvm::createPromoteMemoryToRegisterPass());
    for (uint32_t count = random() % 8; count > 0; --count)
        passes.add(available[random() % std::size(available)]());
    passes.run(module);
}

} // namespace

std::unique_ptr<llvm::Module> makeRandomKernel(llvm::LLVMContext &context, uint32_t seed,
                                               uint32_t resultAddress) {
    // `main` is only declared here and becomes a definition when the generator adds blocks to it.
    // The module lives in `context`, which has to outlast it. The array starts undefined, so
    // nothing may read a slot before a thread has written it.
    std::unique_ptr<llvm::Module> module = parseShader(context,
                                                       "@shared = addrspace(3) global [8 x i32] undef\n"
                                                       "declare void @main()\n",
                                                       randomGroupSize);
    Generator(*module, seed).run(resultAddress);
    optimise(*module, seed);
    return module;
}
