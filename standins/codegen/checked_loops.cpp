/*
 * Takes checks out of loops by testing in front of the loop whether all of them will pass. Planner
 * goes from outer loops to inner ones and picks the branches whose profile strongly favours one
 * side; Ranges turns their comparisons into 64-bit numbers that must not be negative. carryOut
 * then adds a copy of the loop that keeps the checks, branches to it when a test fails, and fixes
 * the conditions in the original. Planning ends before any loop is copied, since the analyses
 * describe the function as it was.
 */
#include "standins/codegen/checked_loops.h"

#include <algorithm>
#include <optional>
#include <vector>

#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/ScalarEvolutionExpressions.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/PatternMatch.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>
#include <llvm/Transforms/Utils/Cloning.h>
#include <llvm/Transforms/Utils/CodeExtractor.h>
#include <llvm/Transforms/Utils/ScalarEvolutionExpander.h>

namespace codegen {

namespace {

using llvm::CmpInst;
using llvm::SCEV;

// Numbers of 64 bits that may not be negative in front of a loop.
using Tests = std::vector<const SCEV *>;

// The copy of a longer loop isn't optimised. It would take LLVM long, and few thread groups need it.
constexpr unsigned mostInstructions = 1000;

// Numbers of 64 bits, of which fewer count. A shader's value is one of them modulo 2^32.
struct Range {
    // Bounds of the value over the rounds. The bits limit its magnitude, so that sums and products
    // of bounds can be kept from wrapping in 64 bits.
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

    // Whether the loop's own rounds change anything that was compared.
    bool hasVaried = false;

private:
    // An index is made of few parts. A number that uses each step's result twice would take for ever.
    static constexpr unsigned mostParts = 100;
    // A range beyond 60 bits is refused, which leaves room for later additions. With rounds cut to
    // 24 bits, a step of 32 bits still fits: 32 + 24 + 1 = 57.
    static constexpr unsigned mostBits = 60, mostBitsOfRounds = 24;

    const SCEV *number(uint64_t value) { return evolution_.getConstant(wide_, value); }
    // Extends with zeros, so the value is read as unsigned.
    const SCEV *widen(const SCEV *value) { return evolution_.getNoopOrZeroExtend(value, wide_); }
    const SCEV *times(const SCEV *first, const SCEV *second) { return evolution_.getMulExpr(first, second); }
    void requireOrder(const SCEV *small, const SCEV *large, Tests &tests);
    std::optional<Range> find(const SCEV *value, Tests &tests);
    std::optional<Range> findUnwrapped(const SCEV *value, Tests &tests);
    std::optional<Range> findSum(const SCEV *sum, Tests &tests);
    std::optional<Range> findProduct(const SCEV *product, Tests &tests);
    std::optional<Range> findCount(const llvm::SCEVAddRecExpr *count, Tests &tests);

    const llvm::Loop &loop_;
    llvm::ScalarEvolution &evolution_;
    llvm::Type *wide_;
    unsigned parts_ = 0; // of the comparison that were looked at
};

// The smaller one may not be larger. Of two tests, one that includes the other is enough; it would take long
// to compare each with all others.
void Ranges::requireOrder(const SCEV *small, const SCEV *large, Tests &tests) {
    // Behind a test that fails, numbers can be anything. Of large ones the difference may wrap.
    const auto isLarge = [&](const SCEV *number) {
        // A number that may need 63 bits or more is never compared with another test.
        return evolution_.getSignedRange(number).getMinSignedBits() >= 63;
    };
    // The test is that this difference isn't negative; if that is known already, none is needed.
    const SCEV *difference = evolution_.getMinusSCEV(large, small);
    if (evolution_.isKnownNonNegative(difference))
        return;
    const size_t compared = isLarge(difference) ? 0 : std::min<size_t>(tests.size(), 16);
    for (const SCEV *&known : llvm::MutableArrayRef(tests).take_back(compared)) {
        if (isLarge(known))
            continue;
        // If the new difference is at least a known one, the known test covers it. If it is at
        // most the known one, it takes that one's place: after n - 5, a new n - 8 differs by -3
        // and replaces it.
        const SCEV *more = evolution_.getMinusSCEV(difference, known);
        if (evolution_.isKnownNonNegative(more))
            return;
        if (evolution_.isKnownNonPositive(more)) {
            known = difference;
            return;
        }
    }
    tests.push_back(difference);
}

// On failure the tests may already hold some of this condition's numbers, so the caller has to
// discard them.
bool Ranges::require(llvm::Value *condition, bool value, Tests &tests) {
    using namespace llvm::PatternMatch;
    llvm::Value *first, *second;
    if (match(condition, m_Not(m_Value(first))))
        return require(first, !value, tests);
    // A true "and" makes both sides true and a false "or" makes both false. In the opposite cases
    // it isn't known which side decides, so they fall through and fail.
    if (value ? match(condition, m_LogicalAnd(m_Value(first), m_Value(second)))
              : match(condition, m_LogicalOr(m_Value(first), m_Value(second))))
        return require(first, value, tests) && require(second, value, tests);
    CmpInst::Predicate predicate;
    if (!match(condition, m_ICmp(predicate, m_Value(first), m_Value(second))) ||
        !first->getType()->isIntegerTy(32))
        return false;
    if (!value)
        predicate = CmpInst::getInversePredicate(predicate);
    // Brings the smaller side to the left, so that only "less" and "less or equal" remain: n > i
    // becomes i < n. Signed comparisons and equality are refused below.
    if (llvm::ICmpInst::isGT(predicate) || llvm::ICmpInst::isGE(predicate)) {
        std::swap(first, second);
        predicate = CmpInst::getSwappedPredicate(predicate);
    }
    if (predicate != CmpInst::ICMP_ULT && predicate != CmpInst::ICMP_ULE)
        return false;
    // The limit on parts holds for each comparison separately.
    parts_ = 0;
    const SCEV *left = evolution_.getSCEV(first), *right = evolution_.getSCEV(second);
    const std::optional<Range> small = findUnwrapped(left, tests), large = findUnwrapped(right, tests);
    if (!small || !large)
        return false;
    // The largest left value must stay below the smallest right one. For i from 0 to n - 1 and the
    // check i < m, the number is m - (n - 1 + 1), that is m - n.
    requireOrder(predicate == CmpInst::ICMP_ULT ? evolution_.getAddExpr(small->high, number(1)) : small->high,
                 large->low, tests);
    // Planner makes no copy of a loop in which none of the compared values changes from round to
    // round.
    hasVaried |= evolution_.hasComputableLoopEvolution(left, &loop_) ||
                 evolution_.hasComputableLoopEvolution(right, &loop_);
    return true;
}

// Bounds a value by taking its expression apart. The result equals the shader's value only modulo
// 2^32; findUnwrapped adds the tests that make them equal.
std::optional<Range> Ranges::find(const SCEV *value, Tests &tests) {
    if (const auto *constant = llvm::dyn_cast<llvm::SCEVConstant>(value)) {
        // Sign extension makes the constant in i - 1 a -1 with one bit, not 4294967295.
        const SCEV *wide = evolution_.getNoopOrSignExtend(value, wide_);
        return Range{wide, wide, constant->getAPInt().abs().getActiveBits()};
    }
    // An attempt that fails halfway may have added tests, so the list is put back before the
    // simpler bounds below.
    const Tests before = tests;
    std::optional<Range> range;
    if (++parts_ > mostParts)
        range = std::nullopt;
    else if (llvm::isa<llvm::SCEVAddExpr>(value))
        range = findSum(value, tests);
    else if (llvm::isa<llvm::SCEVMulExpr>(value))
        range = findProduct(value, tests);
    else if (const auto *count = llvm::dyn_cast<llvm::SCEVAddRecExpr>(value))
        range = findCount(count, tests);
    else if (const auto *quotient = llvm::dyn_cast<llvm::SCEVUDivExpr>(value);
             quotient && llvm::isa<llvm::SCEVConstant>(quotient->getRHS())) {
        // Division doesn't work modulo 2^32, so the dividend must be the true value. By a
        // constant, larger dividends never give smaller quotients, so the bounds can be divided
        // one by one.
        const SCEV *divisor = widen(quotient->getRHS());
        if ((range = findUnwrapped(quotient->getLHS(), tests)))
            range = {evolution_.getUDivExpr(range->low, divisor),
                     evolution_.getUDivExpr(range->high, divisor), range->bits};
    }
    if (range && range->bits <= mostBits)
        return range;
    tests = before;
    const llvm::ConstantRange known = evolution_.getUnsignedRange(value);
    const unsigned bits = known.getUnsignedMax().getActiveBits();
    // A value that the loop doesn't change is its own lower and upper bound, even if nothing else
    // is known of it.
    if (evolution_.isLoopInvariant(value, &loop_))
        return Range{widen(value), widen(value), bits};
    if (known.isFullSet())
        return std::nullopt;
    // Otherwise the limits known to LLVM serve, such as 0 and 63, with 6 bits, for i & 63.
    return Range{number(known.getUnsignedMin().getZExtValue()), number(known.getUnsignedMax().getZExtValue()),
                 bits};
}

// The same for a value of which more counts than what is left of it modulo 2^32.
std::optional<Range> Ranges::findUnwrapped(const SCEV *value, Tests &tests) {
    // A comparison reads its constant as unsigned, so here 0xFFFFFFFF is the largest number,
    // unlike in find.
    if (llvm::isa<llvm::SCEVConstant>(value))
        return Range{widen(value), widen(value), 32};
    const std::optional<Range> range = find(value, tests);
    if (range) {
        // Within 0 and 2^32 - 1 the wide number and the 32-bit value are the same. Behind a failed
        // test they may differ, but then the copy with the checks runs.
        requireOrder(number(0), range->low, tests);
        requireOrder(range->high, number(UINT32_MAX), tests);
    }
    return range;
}

// Lower bounds add up to the lower bound, upper ones to the upper. Each part may cost one more
// bit, so three parts of 32 bits count as 35.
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

// At most one factor may vary. The running product starts as the fixed number 1.
std::optional<Range> Ranges::findProduct(const SCEV *product, Tests &tests) {
    Range total{number(1), number(1), 1};
    for (const SCEV *factor : llvm::cast<llvm::SCEVMulExpr>(product)->operands()) {
        std::optional<Range> range = find(factor, tests);
        if (!range)
            return std::nullopt;
        // LLVM keeps one object for equal expressions, so comparing pointers tells whether a range
        // is a single number. A varying factor changes places with the product so far, which
        // leaves the fixed one as multiplier.
        if (range->low != range->high)
            std::swap(total, *range);
        if (range->low != range->high)
            return std::nullopt; // both vary
        // A factor that isn't positive turns the bounds round: 2 to 5 times -3 is -15 to -6.
        // Without a known sign the order of the bounds is unknown.
        if (evolution_.isKnownNonPositive(range->low))
            std::swap(total.low, total.high);
        else if (!evolution_.isKnownNonNegative(range->low))
            return std::nullopt;
        total = {times(total.low, range->low), times(total.high, range->low), total.bits + range->bits};
    }
    return total;
}

// start + step * round
std::optional<Range> Ranges::findCount(const llvm::SCEVAddRecExpr *count, Tests &tests) {
    const llvm::Loop *loop = count->getLoop();
    // An upper limit for the number of jumps back, so the bounds may be wider than what the loop
    // reaches if it ends early.
    const SCEV *lastRound = evolution_.getSymbolicMaxBackedgeTakenCount(loop);
    if (!count->isAffine() || llvm::isa<llvm::SCEVCouldNotCompute>(lastRound) ||
        !evolution_.getUnsignedRangeMax(lastRound).isIntN(32))
        return std::nullopt;
    const std::optional<Range> start = find(count->getStart(), tests);
    const std::optional<Range> step = find(count->getStepRecurrence(evolution_), tests);
    std::optional<Range> rounds = findUnwrapped(lastRound, tests);
    if (!start || !step || !rounds)
        return std::nullopt;
    // Rather than give up on a count that might be large, this adds a test that it is at most 2^24
    // - 1.
    if (rounds->bits > mostBitsOfRounds) {
        rounds->bits = mostBitsOfRounds;
        requireOrder(rounds->high, number((1 << mostBitsOfRounds) - 1), tests);
    }
    // Round 0 adds nothing, so zero always belongs to the range. With start 10, step -2 and last
    // round 4, down is -8 and up is 0, which gives 2 to 10.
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

// Covers the blocks of inner loops too, so a plan for an outer loop can settle their checks.
std::vector<Check> findChecks(const llvm::Loop &loop) {
    // One side must be more than 100 times as likely: weights of 2000 to 1 count, 50 to 1 doesn't.
    // Branches without weights are passed over.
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
    bool isLong;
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
        // The plan of an outer loop already settles these, and they need no second test further
        // in.
        llvm::erase_if(checks, [&](const Check &check) { return settled_.count(check.branch); });
        // The blocks of inner loops were included, so nothing is left for them either.
        if (checks.empty())
            return;
        if (std::optional<Plan> plan = make(loop, checks)) {
            for (const Check &check : plan->checks)
                settled_.insert(check.branch);
            plans.push_back(std::move(*plan));
        }
        // Inner loops get a try at what this loop couldn't settle. Their tests may use values that
        // are fixed only inside this loop.
        for (llvm::Loop *inner : loop)
            this->plan(*inner);
    }

    std::vector<Plan> plans;

private:
    std::optional<Plan> make(llvm::Loop &loop, const std::vector<Check> &checks) {
        unsigned instructions = 0;
        for (const llvm::BasicBlock *block : loop.blocks())
            instructions += block->size();
        // The tests need a single block that runs right before the loop.
        if (!loop.getLoopPreheader())
            return std::nullopt;
        Ranges ranges(loop, evolution_);
        Plan plan{&loop, instructions > mostInstructions, nullptr, {}};
        Tests tests;
        for (const Check &check : checks) {
            // Works on a copy, so that a check that can't be bounded leaves no tests behind. The
            // loop can still lose its other checks.
            Tests more = tests;
            if (!ranges.require(check.branch->getCondition(), check.expected, more))
                continue;
            plan.checks.push_back(check);
            tests = std::move(more);
        }
        if (!ranges.hasVaried)
            return std::nullopt;
        llvm::Instruction *place = loop.getLoopPreheader()->getTerminator();
        llvm::IRBuilder<> builder(place);
        plan.passesAll = builder.getTrue();
        for (const SCEV *test : tests) {
            // The number is worked out even if the loop would never have reached the check, so it
            // may not contain anything that could trap, such as a division by zero.
            if (!llvm::isSafeToExpand(test, evolution_))
                return std::nullopt;
            llvm::Value *number = expander_.expandCodeFor(test, test->getType(), place);
            builder.SetInsertPoint(place);
            // The tests are joined into one condition, true from the start, so a single branch
            // decides for all the checks.
            plan.passesAll =
                builder.CreateAnd(plan.passesAll, builder.CreateICmpSGE(number, builder.getInt64(0)));
        }
        return plan;
    }

    llvm::ScalarEvolution &evolution_;
    llvm::SCEVExpander expander_;
    llvm::SmallPtrSet<const llvm::BranchInst *, 16> settled_;
};

// Moves the blocks into a function of their own, because LLVM can switch off optimisation only for
// whole functions. It demands NoInline along with OptimizeNone.
void leaveUnoptimised(llvm::ArrayRef<llvm::BasicBlock *> loop) {
    const llvm::CodeExtractorAnalysisCache cache(*loop.front()->getParent());
    llvm::Function *function = llvm::CodeExtractor(loop).extractCodeRegion(cache);
    // If the blocks can't be moved out, the copy stays where it is and is optimised like the rest.
    if (!function)
        return;
    function->addFnAttr(llvm::Attribute::NoInline);
    function->addFnAttr(llvm::Attribute::OptimizeNone);
}

// Puts a copy beside the loop, for when a check may fail.
void carryOut(const Plan &plan) {
    llvm::BasicBlock *before = plan.loop->getLoopPreheader(), *header = plan.loop->getHeader();
    llvm::ValueToValueMapTy copies;
    llvm::SmallVector<llvm::BasicBlock *, 16> blocks;
    for (llvm::BasicBlock *block : plan.loop->blocks()) {
        blocks.push_back(llvm::CloneBasicBlock(block, copies, ".checked", header->getParent()));
        // Blocks are entered as well as values, so that branches and phis inside the copy point to
        // the copy.
        copies[block] = blocks.back();
    }
    // Done only when all blocks are cloned, as they may refer to later ones. The preheader isn't
    // in the map, so the copy's header keeps it as the way in.
    llvm::remapInstructionsInBlocks(blocks, copies);
    llvm::SmallVector<llvm::BasicBlock *, 4> exits;
    plan.loop->getUniqueExitBlocks(exits);
    // Both loops leave through the same exits, whose phis need an entry for each new way in. This
    // relies on values of the loop reaching later code through these phis.
    for (llvm::BasicBlock *exit : exits)
        for (llvm::PHINode &phi : exit->phis())
            for (unsigned i = 0, count = phi.getNumIncomingValues(); i < count; ++i) {
                // A value from outside the loop has no copy and serves both. The count was read
                // before, since adding entries raises it.
                llvm::Value *value = phi.getIncomingValue(i), *copy = copies.lookup(value);
                // Null where another loop, with a copy of its own, has the same exit.
                if (llvm::Value *block = copies.lookup(phi.getIncomingBlock(i)))
                    phi.addIncoming(copy ? copy : value, llvm::cast<llvm::BasicBlock>(block));
            }
    // The original runs if all tests pass, the copy otherwise.
    llvm::ReplaceInstWithInst(before->getTerminator(),
                              llvm::BranchInst::Create(header,
                                                       llvm::cast<llvm::BasicBlock>(copies.lookup(header)),
                                                       plan.passesAll));
    if (plan.isLong)
        leaveUnoptimised(blocks);
    // Happens after the cloning, so the copy keeps its real conditions. The branches stay, with
    // constant conditions that later passes can fold.
    for (const Check &check : plan.checks)
        check.branch->setCondition(llvm::ConstantInt::getBool(header->getContext(), check.expected));
}

// LLVM makes a bitwise or of what has no bits in common, such as `64 * k + (i & 63)`. Only sums have known
// bounds.
void restoreSums(llvm::Function &function) {
    const llvm::DataLayout &layout = function.getParent()->getDataLayout();
    // The iterator moves on before the body runs, because a replaced instruction is deleted.
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function)))
        if (instruction.getOpcode() == llvm::Instruction::Or && instruction.getType()->isIntegerTy(32) &&
            llvm::haveNoCommonBitsSet(instruction.getOperand(0), instruction.getOperand(1), layout))
            llvm::ReplaceInstWithInst(
                &instruction,
                llvm::BinaryOperator::CreateAdd(instruction.getOperand(0), instruction.getOperand(1)));
}

} // namespace

llvm::PreservedAnalyses CheckedLoops::run(llvm::Function &function, llvm::FunctionAnalysisManager &analyses) {
    // Comes before the planning, so that findSum meets sums in the expressions.
    restoreSums(function);
    Planner planner(analyses.getResult<llvm::ScalarEvolutionAnalysis>(function),
                    function.getParent()->getDataLayout());
    for (llvm::Loop *loop : analyses.getResult<llvm::LoopAnalysis>(function))
        planner.plan(*loop);
    // An outer loop's plan comes before those of its inner loops, so its copy takes them over as
    // they were, with their checks and without second copies.
    for (const Plan &plan : planner.plans)
        carryOut(plan);
    return planner.plans.empty() ? llvm::PreservedAnalyses::all() : llvm::PreservedAnalyses::none();
}

} // namespace codegen
