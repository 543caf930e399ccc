#include "standins/codegen/checked_loops.h"

#include <algorithm>
#include <optional>
#include <vector>

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/ScalarEvolutionExpressions.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/PatternMatch.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>
#include <llvm/Transforms/Utils/Cloning.h>
#include <llvm/Transforms/Utils/ScalarEvolutionExpander.h>

namespace codegen {

namespace {

using llvm::CmpInst;
using llvm::SCEV;

// What has to hold in front of a loop.
struct Test {
    CmpInst::Predicate predicate;
    const SCEV *first, *second;
    bool operator==(const Test &) const = default;
};
using Tests = std::vector<Test>;

// In a loop that gets a copy: compiling takes longer with it.
constexpr unsigned mostInstructions = 1000;

// Numbers of 64 bits, of which fewer count. A shader's value is one of them modulo 2^32.
struct Range {
    const SCEV *low, *high;
    unsigned bits;
};

// What the values of a loop can be, as far as that is known in front of it.
class Ranges {
public:
    Ranges(const llvm::Loop &loop, llvm::ScalarEvolution &evolution)
        : loop_(loop), evolution_(evolution), wide_(llvm::Type::getInt64Ty(evolution.getContext())) {}

    // Adds what makes the condition come out the same way in every round. False if nothing does.
    bool require(llvm::Value *condition, bool value, Tests &tests);

    // Whether the loop's own rounds change what is compared.
    bool varies(llvm::Value *condition) {
        const auto *comparison = llvm::dyn_cast<llvm::ICmpInst>(condition);
        return comparison && llvm::any_of(comparison->operands(), [&](llvm::Value *operand) {
                   return evolution_.hasComputableLoopEvolution(evolution_.getSCEV(operand), &loop_);
               });
    }

private:
    static constexpr unsigned mostBits = 60, mostBitsOfRounds = 28;

    const SCEV *number(uint64_t value) { return evolution_.getConstant(wide_, value); }
    const SCEV *widen(const SCEV *value) { return evolution_.getNoopOrZeroExtend(value, wide_); }
    const SCEV *times(const SCEV *first, const SCEV *second) { return evolution_.getMulExpr(first, second); }
    bool isInvariant(const SCEV *value) { return evolution_.isLoopInvariant(value, &loop_); }
    void add(const Test &test, Tests &tests);

    bool requireBelow(const SCEV *value, const SCEV *limit, CmpInst::Predicate predicate, Tests &tests);
    std::optional<Range> find(const SCEV *value, Tests &tests);
    std::optional<Range> findUnwrapped(const SCEV *value, Tests &tests);
    std::optional<Range> findSum(const SCEV *sum, Tests &tests);
    std::optional<Range> findProduct(const SCEV *product, Tests &tests);
    std::optional<Range> findCount(const llvm::SCEVAddRecExpr *count, Tests &tests);

    const llvm::Loop &loop_;
    llvm::ScalarEvolution &evolution_;
    llvm::Type *wide_;
};

void Ranges::add(const Test &test, Tests &tests) {
    if (!evolution_.isKnownPredicate(test.predicate, test.first, test.second) &&
        !llvm::is_contained(tests, test))
        tests.push_back(test);
}

bool Ranges::require(llvm::Value *condition, bool value, Tests &tests) {
    using namespace llvm::PatternMatch;
    llvm::Value *first, *second;
    if (match(condition, m_Not(m_Value(first))))
        return require(first, !value, tests);
    if (value ? match(condition, m_LogicalAnd(m_Value(first), m_Value(second)))
              : match(condition, m_LogicalOr(m_Value(first), m_Value(second))))
        return require(first, value, tests) && require(second, value, tests);
    CmpInst::Predicate predicate;
    if (!match(condition, m_ICmp(predicate, m_Value(first), m_Value(second))) ||
        !first->getType()->isIntegerTy(32))
        return false;
    if (!value)
        predicate = CmpInst::getInversePredicate(predicate);
    const SCEV *left = evolution_.getSCEV(first), *right = evolution_.getSCEV(second);
    if (isInvariant(left)) {
        std::swap(left, right);
        predicate = CmpInst::getSwappedPredicate(predicate);
    }
    if (!isInvariant(right))
        return false;
    if (isInvariant(left))
        return add({predicate, left, right}, tests), true;
    return (predicate == CmpInst::ICMP_ULT || predicate == CmpInst::ICMP_ULE) &&
           requireBelow(left, right, predicate, tests);
}

bool Ranges::requireBelow(const SCEV *value, const SCEV *limit, CmpInst::Predicate predicate, Tests &tests) {
    const std::optional<Range> range = find(value, tests);
    if (!range)
        return false;
    add({CmpInst::ICMP_SGE, range->low, number(0)}, tests);
    add({predicate == CmpInst::ICMP_ULT ? CmpInst::ICMP_SLT : CmpInst::ICMP_SLE, range->high, widen(limit)},
        tests);
    return true;
}

std::optional<Range> Ranges::find(const SCEV *value, Tests &tests) {
    const size_t before = tests.size();
    std::optional<Range> range;
    if (const auto *constant = llvm::dyn_cast<llvm::SCEVConstant>(value)) {
        const SCEV *wide = evolution_.getNoopOrSignExtend(value, wide_);
        return Range{wide, wide, constant->getAPInt().abs().getActiveBits()};
    }
    const llvm::ConstantRange known = evolution_.getUnsignedRange(value);
    const unsigned bits = known.getUnsignedMax().getActiveBits();
    if (isInvariant(value))
        return Range{widen(value), widen(value), bits};
    if (llvm::isa<llvm::SCEVAddExpr>(value))
        range = findSum(value, tests);
    else if (llvm::isa<llvm::SCEVMulExpr>(value))
        range = findProduct(value, tests);
    else if (const auto *count = llvm::dyn_cast<llvm::SCEVAddRecExpr>(value))
        range = findCount(count, tests);
    else if (const auto *quotient = llvm::dyn_cast<llvm::SCEVUDivExpr>(value);
             quotient && llvm::isa<llvm::SCEVConstant>(quotient->getRHS())) {
        const SCEV *divisor = widen(quotient->getRHS());
        if ((range = findUnwrapped(quotient->getLHS(), tests)))
            range = {evolution_.getUDivExpr(range->low, divisor),
                     evolution_.getUDivExpr(range->high, divisor), range->bits};
    }
    if (range && range->bits <= mostBits)
        return range;
    tests.erase(tests.begin() + before, tests.end());
    if (known.isFullSet())
        return std::nullopt;
    return Range{number(known.getUnsignedMin().getZExtValue()), number(known.getUnsignedMax().getZExtValue()),
                 bits};
}

// The same for a value of which more counts than what is left of it modulo 2^32.
std::optional<Range> Ranges::findUnwrapped(const SCEV *value, Tests &tests) {
    const std::optional<Range> range = find(value, tests);
    if (range) {
        add({CmpInst::ICMP_SGE, range->low, number(0)}, tests);
        add({CmpInst::ICMP_SLE, range->high, number(UINT32_MAX)}, tests);
    }
    return range;
}

std::optional<Range> Ranges::findSum(const SCEV *sum, Tests &tests) {
    Range total{number(0), number(0), 0};
    for (const SCEV *part : llvm::cast<llvm::SCEVAddExpr>(sum)->operands()) {
        const std::optional<Range> range = find(part, tests);
        if (!range)
            return std::nullopt;
        total = {evolution_.getAddExpr(total.low, range->low), evolution_.getAddExpr(total.high, range->high),
                 std::max(total.bits, range->bits) + 1};
    }
    return total;
}

std::optional<Range> Ranges::findProduct(const SCEV *product, Tests &tests) {
    Range total{number(1), number(1), 1};
    for (const SCEV *factor : llvm::cast<llvm::SCEVMulExpr>(product)->operands()) {
        std::optional<Range> range = find(factor, tests);
        if (!range)
            return std::nullopt;
        if (range->low != range->high)
            std::swap(total, *range);
        if (range->low != range->high)
            return std::nullopt; // both vary
        if (evolution_.isKnownNegative(range->low))
            std::swap(total.low, total.high);
        total = {times(total.low, range->low), times(total.high, range->low), total.bits + range->bits};
    }
    return total;
}

// start + step * round
std::optional<Range> Ranges::findCount(const llvm::SCEVAddRecExpr *count, Tests &tests) {
    const llvm::Loop *loop = count->getLoop();
    const SCEV *lastRound = evolution_.getSymbolicMaxBackedgeTakenCount(loop);
    if (!count->isAffine() || llvm::isa<llvm::SCEVCouldNotCompute>(lastRound))
        return std::nullopt;
    const std::optional<Range> start = find(count->getStart(), tests);
    const std::optional<Range> step = find(count->getStepRecurrence(evolution_), tests);
    std::optional<Range> rounds = findUnwrapped(lastRound, tests);
    if (!start || !step || !rounds)
        return std::nullopt;
    if (rounds->bits > mostBitsOfRounds) {
        rounds->bits = mostBitsOfRounds;
        add({CmpInst::ICMP_SLT, rounds->high, number(1 << mostBitsOfRounds)}, tests);
    }
    const SCEV *down = evolution_.getSMinExpr(times(step->low, rounds->high), number(0));
    const SCEV *up = evolution_.getSMaxExpr(times(step->high, rounds->high), number(0));
    return Range{evolution_.getAddExpr(start->low, down), evolution_.getAddExpr(start->high, up),
                 std::max(start->bits, step->bits + rounds->bits) + 1};
}

// A branch that the shader's compiler expects to go one way.
struct Check {
    llvm::BranchInst *branch;
    bool expected;
};

std::vector<Check> findChecks(const llvm::Loop &loop) {
    constexpr uint64_t likely = 100;
    std::vector<Check> checks;
    for (llvm::BasicBlock *block : loop.blocks()) {
        auto *branch = llvm::dyn_cast<llvm::BranchInst>(block->getTerminator());
        uint64_t whenTrue, whenFalse;
        if (branch && branch->isConditional() && branch->extractProfMetadata(whenTrue, whenFalse) &&
            std::max(whenTrue, whenFalse) > likely * std::min(whenTrue, whenFalse))
            checks.push_back({branch, whenTrue > whenFalse});
    }
    return checks;
}

// A loop that gets a copy. The original goes without the checks.
struct Plan {
    llvm::Loop *loop;
    llvm::Value *passesAll; // known in front of it
    std::vector<Check> checks;
};

class Planner {
public:
    Planner(llvm::ScalarEvolution &evolution, const llvm::DataLayout &layout)
        : evolution_(evolution), expander_(evolution, layout, "passes") {}

    // Outer loops come first.
    void plan(llvm::Loop &loop) {
        std::vector<Check> checks = findChecks(loop);
        llvm::erase_if(checks, [&](const Check &check) { return settled_.count(check.branch); });
        if (checks.empty())
            return;
        if (std::optional<Plan> plan = make(loop, checks)) {
            for (const Check &check : plan->checks)
                settled_.insert(check.branch);
            plans.push_back(std::move(*plan));
        }
        for (llvm::Loop *inner : loop)
            this->plan(*inner);
    }

    std::vector<Plan> plans;

private:
    std::optional<Plan> make(llvm::Loop &loop, const std::vector<Check> &checks) {
        unsigned instructions = 0;
        for (const llvm::BasicBlock *block : loop.blocks())
            instructions += block->size();
        if (!loop.getLoopPreheader() || instructions > mostInstructions)
            return std::nullopt;
        Ranges ranges(loop, evolution_);
        Plan plan{&loop, nullptr, {}};
        Tests tests;
        bool varies = false; // with this very loop
        for (const Check &check : checks) {
            Tests more = tests;
            if (!ranges.require(check.branch->getCondition(), check.expected, more) ||
                !llvm::all_of(more, [&](const Test &test) {
                    return llvm::isSafeToExpand(test.first, evolution_) &&
                           llvm::isSafeToExpand(test.second, evolution_);
                }))
                continue;
            plan.checks.push_back(check);
            tests = std::move(more);
            varies |= ranges.varies(check.branch->getCondition());
        }
        if (!varies)
            return std::nullopt;
        llvm::Instruction *place = loop.getLoopPreheader()->getTerminator();
        llvm::IRBuilder<> builder(place);
        plan.passesAll = builder.getTrue();
        for (const Test &test : tests) {
            llvm::Value *first = expander_.expandCodeFor(test.first, test.first->getType(), place);
            llvm::Value *second = expander_.expandCodeFor(test.second, test.second->getType(), place);
            builder.SetInsertPoint(place);
            plan.passesAll =
                builder.CreateAnd(plan.passesAll, builder.CreateICmp(test.predicate, first, second));
        }
        return plan;
    }

    llvm::ScalarEvolution &evolution_;
    llvm::SCEVExpander expander_;
    llvm::SmallPtrSet<const llvm::BranchInst *, 16> settled_;
};

// Puts a copy beside the loop, for when a check may fail.
void carryOut(const Plan &plan) {
    llvm::BasicBlock *before = plan.loop->getLoopPreheader(), *header = plan.loop->getHeader();
    llvm::ValueToValueMapTy copies;
    llvm::SmallVector<llvm::BasicBlock *, 16> blocks;
    for (llvm::BasicBlock *block : plan.loop->blocks()) {
        blocks.push_back(llvm::CloneBasicBlock(block, copies, ".checked", header->getParent()));
        copies[block] = blocks.back();
    }
    llvm::remapInstructionsInBlocks(blocks, copies);
    llvm::SmallVector<llvm::BasicBlock *, 4> exits;
    plan.loop->getUniqueExitBlocks(exits);
    for (llvm::BasicBlock *exit : exits)
        for (llvm::PHINode &phi : exit->phis())
            for (unsigned i = 0, count = phi.getNumIncomingValues(); i < count; ++i) {
                llvm::Value *value = phi.getIncomingValue(i), *copy = copies.lookup(value);
                phi.addIncoming(copy ? copy : value,
                                llvm::cast<llvm::BasicBlock>(copies.lookup(phi.getIncomingBlock(i))));
            }
    llvm::ReplaceInstWithInst(before->getTerminator(),
                              llvm::BranchInst::Create(header,
                                                       llvm::cast<llvm::BasicBlock>(copies.lookup(header)),
                                                       plan.passesAll));
    for (const Check &check : plan.checks)
        check.branch->setCondition(llvm::ConstantInt::getBool(header->getContext(), check.expected));
}

} // namespace

llvm::PreservedAnalyses CheckedLoops::run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses) {
    Planner planner(analyses.getResult<llvm::ScalarEvolutionAnalysis>(function),
                    function.getParent()->getDataLayout());
    for (llvm::Loop *loop : analyses.getResult<llvm::LoopAnalysis>(function))
        planner.plan(*loop);
    for (const Plan &plan : planner.plans)
        carryOut(plan);
    return planner.plans.empty() ? llvm::PreservedAnalyses::all() : llvm::PreservedAnalyses::none();
}

} // namespace codegen
