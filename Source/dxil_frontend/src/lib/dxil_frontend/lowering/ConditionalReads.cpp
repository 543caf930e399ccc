// The shader's language works out both sides of `c ? a : b`, `a && b` and `a || b`, so shaders read buffers
// and arrays where their authors have checked that nothing is. If the condition is known before the read and
// doesn't hold, the start is read instead:
//
//     %isInside = icmp ult i32 %i, %n                       %isInside = icmp ult i32 %i, %n
//                                                           %1 = select i1 %isInside, i32 %i, i32 0
//     %read = call @dx.op.bufferLoad(68, %in, %i, 0)   ->   %read = call @dx.op.bufferLoad(68, %in, %1, 0)
//     %x = extractvalue %read, 0                            %x = extractvalue %read, 0
//     %y = select i1 %isInside, float %x, float 0           %y = select i1 %isInside, float %x, float 0

#include "dxil_frontend/lowering/ConditionalReads.h"

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/IndexRanges.h"

#include <optional>

#include <llvm/ADT/PostOrderIterator.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/PatternMatch.h>

using llvm::Instruction;
using llvm::Value;

namespace {

struct Condition {
    Value *value;
    bool isTrue;
    bool operator==(const Condition &) const = default;
};

// A value counts where all conditions of one of these hold.
using Alternatives = std::vector<std::vector<Condition>>;

// So that a long shader takes no longer, what is more than these is left out. A read may then count where it
// doesn't, but not the other way round.
constexpr size_t mostAlternatives = 8, mostConditions = 8;
constexpr unsigned mostSteps = 32; // from a use back to the value, through blocks
constexpr unsigned deepest = 6;    // steps from a condition to what is known

std::vector<Condition> sharedConditions(const Alternatives &alternatives) {
    std::vector<Condition> shared = alternatives.front();
    for (const std::vector<Condition> &other : alternatives)
        llvm::erase_if(shared, [&](const Condition &one) { return !llvm::is_contained(other, one); });
    return shared;
}

void addAlternative(Alternatives &alternatives, std::vector<Condition> conditions) {
    const auto isPartOf = [](const std::vector<Condition> &part, const std::vector<Condition> &whole) {
        return llvm::all_of(part, [&](const Condition &one) { return llvm::is_contained(whole, one); });
    };
    if (llvm::any_of(alternatives, [&](const auto &known) { return isPartOf(known, conditions); }))
        return;
    llvm::erase_if(alternatives, [&](const auto &known) { return isPartOf(conditions, known); });
    alternatives.push_back(std::move(conditions));
}

bool readsConstants(std::optional<DxilOpcode> operation) {
    return operation == DxilOpcode::CBufferLoad || operation == DxilOpcode::CBufferLoadLegacy;
}

bool hasVariableIndex(const Value *pointer) {
    const auto *place = llvm::dyn_cast<llvm::GetElementPtrInst>(pointer);
    return place && (!place->hasAllConstantIndices() || hasVariableIndex(place->getPointerOperand()));
}

// Whether the instruction reads a buffer, or an array at an index that isn't constant.
bool mayReadOutside(const Instruction &instruction) {
    if (const auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction))
        return hasVariableIndex(load->getPointerOperand());
    const std::optional<DxilOpcode> operation = OperationOf(instruction);
    return operation == DxilOpcode::BufferLoad || operation == DxilOpcode::RawBufferLoad ||
           readsConstants(operation);
}

// Whether all that the instruction does with its operands is in its result.
bool onlyComputes(const Instruction &instruction) {
    if (!llvm::isa<llvm::CallBase>(instruction))
        return !llvm::isa<llvm::PHINode>(instruction) && !instruction.isTerminator() &&
               !instruction.mayWriteToMemory();
    const std::optional<DxilOpcode> operation = OperationOf(instruction);
    if (!operation) // a function of the shader's own
        return !instruction.mayReadOrWriteMemory();
    return !instruction.getType()->isVoidTy() && operation != DxilOpcode::BufferUpdateCounter &&
           operation != DxilOpcode::AtomicBinOp;
}

// Whether the instruction can be moved to wherever its operands are known. Constants and sizes stay the same.
bool givesTheSameAnywhere(const Instruction &instruction) {
    const std::optional<DxilOpcode> operation = OperationOf(instruction);
    if (readsConstants(operation))
        return NumberAt(llvm::cast<llvm::CallInst>(&instruction), 2) != UINT32_MAX;
    return operation == DxilOpcode::GetDimensions ||
           llvm::isa<llvm::CmpInst, llvm::CastInst, llvm::BinaryOperator, llvm::ExtractValueInst>(
               instruction);
}

// The boolean that an integer is a multiple or a mask of, so that a product with it is 0 unless it holds.
Value *booleanOf(Value *value, unsigned depth = 0) {
    using namespace llvm::PatternMatch;
    Value *boolean, *first, *second;
    if (match(value, m_ZExtOrSExt(m_Value(boolean))) || match(value, m_Neg(m_ZExt(m_Value(boolean)))))
        return boolean->getType()->isIntegerTy(1) ? boolean : nullptr;
    if (depth == deepest || !match(value, m_Mul(m_Value(first), m_Value(second))))
        return nullptr;
    boolean = booleanOf(first, depth + 1);
    return boolean ? boolean : booleanOf(second, depth + 1);
}

// What has to hold for the operand to have a part in its user's result.
std::optional<Condition> conditionOf(const llvm::Use &use) {
    const auto *user = llvm::cast<Instruction>(use.getUser());
    const unsigned operand = use.getOperandNo();
    const bool isBoolean = user->getType()->isIntegerTy(1);
    switch (user->getOpcode()) {
    case Instruction::Select:
        if (operand == 0 || !user->getOperand(0)->getType()->isIntegerTy(1))
            return std::nullopt;
        return Condition{user->getOperand(0), operand == 1};
    case Instruction::Or:
        return isBoolean ? std::optional(Condition{user->getOperand(1 - operand), false}) : std::nullopt;
    case Instruction::And:
    case Instruction::Mul: {
        Value *other = user->getOperand(1 - operand);
        Value *boolean = isBoolean ? other : booleanOf(other);
        return boolean ? std::optional(Condition{boolean, true}) : std::nullopt;
    }
    default:
        return std::nullopt;
    }
}

class ConditionalReads {
public:
    explicit ConditionalReads(llvm::Function &function) : function_(function) {}

    void guard() {
        if (llvm::none_of(llvm::instructions(function_), mayReadOutside))
            return;
        dominators_.recalculate(function_);
        std::vector<Instruction *> reads;
        // Users come before what they use.
        for (llvm::BasicBlock *block : llvm::post_order(&function_))
            for (Instruction &instruction : llvm::reverse(*block)) {
                Alternatives found = whereCounts(instruction);
                if (found == always_)
                    continue;
                sometimes_[&instruction] = std::move(found);
                if (mayReadOutside(instruction))
                    reads.push_back(&instruction);
            }
        if (reads.empty())
            return;
        for (const Instruction &instruction : llvm::instructions(function_))
            order_[&instruction] = order_.size();
        for (Instruction *read : reads)
            guard(*read);
    }

private:
    Alternatives whereCounts(const Instruction &value) const {
        Alternatives result;
        for (const llvm::Use &use : value.uses()) {
            const auto *user = llvm::cast<Instruction>(use.getUser());
            std::vector<Condition> own = branchesBetween(value, use);
            if (const std::optional<Condition> condition = conditionOf(use))
                own.push_back(*condition);
            const auto joined = [&](const Alternatives &ofUser) {
                Alternatives all = result;
                for (std::vector<Condition> conditions : ofUser) {
                    for (const Condition &condition : own)
                        if (!llvm::is_contained(conditions, condition))
                            conditions.push_back(condition);
                    if (conditions.size() > mostConditions)
                        conditions.erase(conditions.begin(), conditions.end() - mostConditions);
                    addAlternative(all, std::move(conditions));
                }
                return all;
            };
            const auto found = onlyComputes(*user) ? sometimes_.find(user) : sometimes_.end();
            const Alternatives &ofUser = found == sometimes_.end() ? always_ : found->second;
            Alternatives all = joined(ofUser);
            if (all.size() > mostAlternatives)
                all = joined({sharedConditions(ofUser)});
            if (all.size() > mostAlternatives) {
                result = {sharedConditions(result)};
                all = joined({sharedConditions(ofUser)});
            }
            if (all == always_)
                return always_;
            result = std::move(all);
        }
        return result;
    }

    // The branches that lead from a value to its use, those next to the value last. A read that an HLSL
    // compiler has joined with an equal one can stand in front of the other's `if`.
    std::vector<Condition> branchesBetween(const Instruction &value, const llvm::Use &use) const {
        const auto *user = llvm::cast<Instruction>(use.getUser());
        const auto *phi = llvm::dyn_cast<llvm::PHINode>(user);
        const llvm::BasicBlock *block = phi ? phi->getIncomingBlock(use) : user->getParent();
        std::vector<Condition> conditions;
        for (unsigned steps = 0; block != value.getParent() && steps < mostSteps; ++steps) {
            const auto *node = dominators_.getNode(block);
            if (!node || !node->getIDom())
                break;
            const llvm::BasicBlock *before = node->getIDom()->getBlock();
            if (const auto *branch = llvm::dyn_cast<llvm::BranchInst>(before->getTerminator());
                branch && branch->isConditional())
                for (unsigned way : {0, 1})
                    if (dominators_.dominates({before, branch->getSuccessor(way)}, block))
                        conditions.push_back({branch->getCondition(), way == 0});
            block = before;
        }
        return conditions;
    }

    void guard(Instruction &read) {
        if (llvm::isa<llvm::LoadInst>(read)) {
            if (!ranges_)
                ranges_.emplace(function_, dominators_);
            if (ranges_->areInside(read.getOperand(0), read))
                return; // loops over arrays are far quicker if the index counts in even steps
        }
        llvm::IRBuilder<> builder(&read);
        copies_.clear();
        Value *counts = whetherCounts(sometimes_[&read], builder);
        if (!counts)
            return;
        const auto orStart = [&](Value *index) {
            return builder.CreateSelect(counts, index, llvm::Constant::getNullValue(index->getType()));
        };
        if (llvm::isa<llvm::LoadInst>(read))
            return read.setOperand(0, withIndices(read.getOperand(0), orStart, builder));

        // The element or byte, and the place in the element. A constant place is one that each element has,
        // and a constant row one that each such constant buffer has.
        auto &call = llvm::cast<llvm::CallInst>(read);
        for (unsigned operand = 2; operand < std::min(call.arg_size(), 4u); ++operand) {
            const auto *constant = llvm::dyn_cast<llvm::Constant>(Operand(&call, operand));
            const bool isElement = operand == 2 && !readsConstants(OperationOf(read));
            if (!constant || (isElement && !constant->isNullValue()))
                call.setArgOperand(operand, orStart(Operand(&call, operand)));
        }
    }

    // The pointer into an array, with each variable index replaced.
    static Value *withIndices(Value *pointer, llvm::function_ref<Value *(Value *)> replace,
                              llvm::IRBuilder<> &builder) {
        const auto *place = llvm::dyn_cast<llvm::GetElementPtrInst>(pointer);
        if (!place)
            return pointer;
        std::vector<Value *> indices(place->idx_begin(), place->idx_end());
        for (Value *&index : indices)
            if (!llvm::isa<llvm::Constant>(index))
                index = replace(index);
        return builder.CreateGEP(place->getSourceElementType(),
                                 withIndices(place->getOperand(0), replace, builder), indices);
    }

    // Whether the read's result counts, as a value in front of the read. Null if it may count always.
    Value *whetherCounts(const Alternatives &alternatives, llvm::IRBuilder<> &builder) {
        Value *counts = nullptr;
        for (const std::vector<Condition> &conditions : alternatives) {
            Value *holds = nullptr;
            for (const Condition &condition : conditions)
                holds = both(holds, known(condition, builder), builder);
            if (!holds)
                return nullptr;
            counts = counts ? builder.CreateOr(counts, holds) : holds;
        }
        return counts ? counts : builder.getFalse();
    }

    static Value *both(Value *first, Value *second, llvm::IRBuilder<> &builder) {
        return first && second ? builder.CreateAnd(first, second) : first ? first : second;
    }

    // The condition as a value in front of the read, or the part of it that is known there. Null if none is.
    Value *known(const Condition &condition, llvm::IRBuilder<> &builder, unsigned depth = 0) {
        using namespace llvm::PatternMatch;
        if (Value *value = workedOut(condition.value, builder))
            return condition.isTrue ? value : builder.CreateNot(value);
        if (depth == deepest)
            return nullptr;
        Value *first, *second, *choice;
        if (match(condition.value, m_Not(m_Value(first))))
            return known({first, !condition.isTrue}, builder, depth + 1);
        if (condition.isTrue ? match(condition.value, m_LogicalAnd(m_Value(first), m_Value(second)))
                             : match(condition.value, m_LogicalOr(m_Value(first), m_Value(second))))
            return both(known({first, condition.isTrue}, builder, depth + 1),
                        known({second, condition.isTrue}, builder, depth + 1), builder);

        // `(c ? x : 0) != 0` holds only if c does.
        llvm::CmpInst::Predicate predicate;
        llvm::Constant *limit;
        if (match(condition.value,
                  m_Cmp(predicate, m_Select(m_Value(choice), m_Value(first), m_Value(second)),
                        m_Constant(limit))))
            for (Value *side : {first, second})
                if (auto *constant = llvm::dyn_cast<llvm::Constant>(side);
                    constant && llvm::ConstantExpr::getCompare(predicate, constant, limit) ==
                                    builder.getInt1(!condition.isTrue))
                    return known({choice, side == second}, builder, depth + 1);
        return nullptr;
    }

    // The value in front of the read, computed once more if it stands behind. Null if it depends on more than
    // what is known there.
    Value *workedOut(Value *value, llvm::IRBuilder<> &builder, unsigned depth = 0) {
        if (comesBefore(value, *builder.GetInsertPoint()))
            return value;
        if (Value *copy = copies_.lookup(value))
            return copy;
        auto &instruction = *llvm::cast<Instruction>(value);
        if (depth == deepest || !givesTheSameAnywhere(instruction))
            return nullptr;
        llvm::SmallVector<Value *, 4> operands;
        for (Value *operand : instruction.operand_values()) {
            operands.push_back(workedOut(operand, builder, depth + 1));
            if (!operands.back())
                return nullptr;
        }
        Instruction *copy = builder.Insert(instruction.clone());
        for (unsigned i = 0; i < operands.size(); ++i)
            copy->setOperand(i, operands[i]);
        return copies_[value] = copy;
    }

    // The dominator tree alone would number a block anew after each instruction that is put into it.
    bool comesBefore(const Value *value, const Instruction &place) const {
        const auto *instruction = llvm::dyn_cast<Instruction>(value);
        if (!instruction)
            return true;
        if (instruction->getParent() != place.getParent())
            return dominators_.dominates(instruction->getParent(), place.getParent());
        return order_.lookup(instruction) < order_.lookup(&place);
    }

    const Alternatives always_ = {{}}; // one without conditions
    llvm::Function &function_;
    llvm::DominatorTree dominators_;
    std::optional<IndexRanges> ranges_; // only if an array is read
    llvm::DenseMap<const Instruction *, unsigned> order_;
    llvm::DenseMap<const Value *, Value *> copies_;               // that stand in front of the read
    llvm::DenseMap<const Instruction *, Alternatives> sometimes_; // values that don't count everywhere
};

} // namespace

void GuardConditionalReads(llvm::Function &function) {
    ConditionalReads(function).guard();
}
