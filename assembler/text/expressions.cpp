/*
 * Evaluates integer expressions in 32 or 64 bits and replaces parenthesized groups in a text by
 * their values. An Evaluator reads the text once from left to right and keeps two stacks, one of
 * values and one of operators that still wait for their right side. An operator is applied as soon
 * as a following one doesn't bind tighter, or when its group or the text ends. Faults in the text
 * are reported at once and end the reading, while faults of the values wait until the text has
 * proved readable. evaluateGroups finds the outermost groups and has each computed in 64 bits.
 */
#include "assembler/text/expressions.h"

#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <type_traits>
#include <vector>

namespace {

enum class Operation : uint8_t {
    Add,
    Subtract,
    Multiply,
    Divide,
    Remainder,
    Less,
    LessOrEqual,
    Greater,
    GreaterOrEqual,
    Equal,
    NotEqual,
    Complement,
    Not,
    Or,
    And,
    ExclusiveOr,
    LogicalAnd,
    LogicalOr,
    Power,
    ShiftLeft,
    ShiftRight,
    OpenGroup,
};

struct Operator {
    std::string_view text;
    Operation operation;
    // The lowest in the table is 4, which leaves 0 to the open group.
    int precedence; // a higher one binds tighter
    bool isPrefix = false;
    bool isRightAssociative = false;
};

// The order of the rows doesn't matter, as findOperator compares whole texts. "-" stands here only
// as a subtraction; pushOperator turns it into a negation where an operand is due.
constexpr Operator operators[] = {
    {"+", Operation::Add, 12},
    {"-", Operation::Subtract, 12},
    {"*", Operation::Multiply, 13},
    {"/", Operation::Divide, 13},
    {"%", Operation::Remainder, 13},
    {"<", Operation::Less, 10},
    {"<=", Operation::LessOrEqual, 10},
    {">", Operation::Greater, 10},
    {">=", Operation::GreaterOrEqual, 10},
    {"==", Operation::Equal, 9},
    {"<>", Operation::NotEqual, 9},
    {"!=", Operation::NotEqual, 9},
    {"~", Operation::Complement, 14, true, true},
    {"!", Operation::Not, 14, true, true},
    {"|", Operation::Or, 6},
    {"&", Operation::And, 8},
    {"^", Operation::ExclusiveOr, 7},
    {"&&", Operation::LogicalAnd, 5},
    {"||", Operation::LogicalOr, 4},
    {"**", Operation::Power, 14, false, true},
    {"<<", Operation::ShiftLeft, 11},
    {">>", Operation::ShiftRight, 11},
};
// Recognized by its address, not by its text. With precedence 0 it stops the loop in pushOperator,
// so operators outside a group wait until the group is closed.
constexpr Operator openGroup{"(", Operation::OpenGroup, 0};

const Operator *findOperator(std::string_view text) {
    for (const Operator &candidate : operators)
        if (candidate.text == text)
            return &candidate;
    return nullptr;
}

bool isHexDigit(char character) {
    return isDigit(character) || (character >= 'a' && character <= 'f') ||
           (character >= 'A' && character <= 'F');
}

using FaultMessage = Log::LocatedMessage<std::string_view>;

// Computes while it reads, so that an expression costs memory for its depth and not for its length.
template <typename Integer>
class Evaluator {
public:
    // Keeps references and a view, so the log, the text and the location have to outlive the
    // evaluator. It serves for one call of evaluate(), since nothing resets the position and the
    // stacks.
    Evaluator(Log::LogContext &log, std::string_view expression, const SourceLocation &location)
        : log_(log), expression_(expression), location_(location) {}

    // Nothing after a fault.
    std::optional<Integer> evaluate();
    // Whether the fault was one for which callers take the expression as unusable, not as 0.
    bool isUnusable() const { return isUnusable_; }

private:
    bool fail(const FaultMessage &message, std::string_view detail = {}) {
        log_.report(message(location_, detail));
        return false;
    }
    // For faults of the values: one in the text that is still to come goes before them.
    void failLater(const FaultMessage &message) { fault_ = &message; }

    void skipBlanks();
    std::string_view takeNumber();
    std::string_view takeOperator();
    bool read();
    bool pushOperator(std::string_view text, bool isOperandNext);
    bool closeGroup();

    void pushNumber(std::string_view number);
    void apply(const Operator &op);
    Integer compute(Operation operation, Integer left, Integer right);

    Log::LogContext &log_;
    std::string_view expression_;
    const SourceLocation &location_;
    size_t position_ = 0;
    // Set for an unknown operator and for an empty expression only. After other faults, such as a
    // division by zero, callers go on with 0.
    bool isUnusable_ = false;
    bool isEmpty_ = true; // neither a number nor an operator so far
    const FaultMessage *fault_ = nullptr;
    std::vector<Integer> values_;
    std::vector<const Operator *> pending_; // operators that wait for their right side, and open groups
};

template <typename Integer>
void Evaluator<Integer>::skipBlanks() {
    while (position_ < expression_.size() &&
           (expression_[position_] == ' ' || expression_[position_] == '\t'))
        ++position_;
}

// Expects a digit at position_. Digits and dots are taken together, so "1.5" is one number, whose
// fraction pushNumber drops. After "0x" a dot ends the number.
template <typename Integer>
std::string_view Evaluator<Integer>::takeNumber() {
    size_t begin = position_;
    bool isHexadecimal = expression_[begin] == '0' && begin + 1 < expression_.size() &&
                         (expression_[begin + 1] == 'x' || expression_[begin + 1] == 'X');
    if (isHexadecimal)
        position_ += 2;
    auto belongs = [&](char character) {
        return isHexadecimal ? isHexDigit(character) : isDigit(character) || character == '.';
    };
    while (position_ < expression_.size() && belongs(expression_[position_]))
        ++position_;
    return expression_.substr(begin, position_ - begin);
}

template <typename Integer>
std::string_view Evaluator<Integer>::takeOperator() {
    // The length is given because the literal starts with a NUL, at which a plain conversion would
    // end.
    constexpr std::string_view terminators("\0\t ()0123456789", 15);
    size_t begin = position_;
    // The search starts one character further on, so at least one is taken and read() always
    // advances. Signs that touch form one operator: "3<=4" yields "<=", and in "2* -3" the blank
    // is needed to keep "*" and "-" apart.
    position_ = std::min(expression_.find_first_of(terminators, begin + 1), expression_.size());
    return expression_.substr(begin, position_ - begin);
}

template <typename Integer>
bool Evaluator<Integer>::pushOperator(std::string_view text, bool isOperandNext) {
    const Operator *op = findOperator(text);
    if (!op) {
        isUnusable_ = true;
        return fail(Log::ERR_INVALID_OPERATOR, text);
    }
    if (isOperandNext && op->operation == Operation::Subtract) {
        // A negation: a subtraction from 0 that is complete before the operator on its left applies.
        values_.push_back(0);
    } else {
        // Equal precedence applies the waiting operator unless the new one is right associative.
        // In "8-3-2" the second "-" has the limit 12 and first computes 8-3, which leads to 3. In
        // "2**3**2" the second "**" has the limit 15, so the first waits and the result is 2**9,
        // or 512.
        int limit = op->precedence + op->isRightAssociative;
        while (!pending_.empty() && pending_.back()->precedence >= limit) {
            apply(*pending_.back());
            pending_.pop_back();
        }
    }
    pending_.push_back(op);
    return true;
}

// Applies what waits inside the group, the latest operator first, and leaves the group's value on
// top of values_. If the stack runs out before an open group turns up, the parenthesis has no
// partner.
template <typename Integer>
bool Evaluator<Integer>::closeGroup() {
    while (!pending_.empty()) {
        const Operator *op = pending_.back();
        pending_.pop_back();
        if (op == &openGroup)
            return true;
        apply(*op);
    }
    return fail(Log::ERR_MANY_CLOSE_PARANTHESIS, expression_);
}

// False after a fault in the text.
template <typename Integer>
bool Evaluator<Integer>::read() {
    // Tells a negation from a subtraction: true at the start, after an operator and after "(",
    // false after a number or ")".
    bool isOperandNext = true;
    for (skipBlanks(); position_ < expression_.size(); skipBlanks()) {
        const char character = expression_[position_];
        if (isDigit(character)) {
            pushNumber(takeNumber());
        } else if (character == '(') {
            ++position_;
            pending_.push_back(&openGroup);
        } else if (character == ')') {
            ++position_;
            if (!closeGroup())
                return false;
        } else if (!pushOperator(takeOperator(), isOperandNext)) {
            return false;
        }
        isOperandNext = !isDigit(character) && character != ')';
    }
    // What still waits is applied from the top, so the operators that bind tighter come first. An
    // open group found here was never closed.
    for (; !pending_.empty(); pending_.pop_back()) {
        if (pending_.back() == &openGroup)
            return fail(Log::ERR_MANY_OPEN_PARANTHESIS);
        apply(*pending_.back());
    }
    // Also true for "()", which leaves neither a value nor an applied operator behind.
    if (isEmpty_) {
        isUnusable_ = true;
        return fail(Log::ERR_EMPTY_EXPRESSION);
    }
    return true;
}

template <typename Integer>
void Evaluator<Integer>::pushNumber(std::string_view number) {
    isEmpty_ = false;
    // After a fault the stacks no longer fit together, so nothing is computed any more. Reading
    // goes on only to find faults in the text.
    if (fault_)
        return;
    uint64_t value = 0;
    bool isValid = false;
    if (number.find('.') != std::string_view::npos) {
        int64_t whole = 0;
        // from_chars stops at the dot, so "12.7" gives 12. A whole part beyond the range of
        // int64_t is a fault.
        isValid = std::from_chars(number.data(), number.data() + number.size(), whole).ec == std::errc();
        value = static_cast<uint64_t>(whole);
    } else {
        isValid = parseUInt64(number, value);
    }
    if (!isValid)
        return failLater(Log::ERR_EVALUATOR);
    // Keeps the low bits if Integer is narrower: 4294967295 becomes -1 in 32 bits.
    values_.push_back(static_cast<Integer>(value));
}

// Exact; the most negative value if the result is out of range.
template <typename Integer>
Integer power(Integer base, Integer exponent) {
    constexpr Integer outOfRange = std::numeric_limits<Integer>::min();
    // The exact result would be a fraction, which is cut to 0 unless the base is 1 or -1. For base
    // 0 it would be a division by zero.
    if (exponent < 0) {
        if (base == 0)
            return outOfRange;
        if (base == 1 || base == -1)
            return exponent % 2 == 0 ? 1 : base;
        return 0;
    }
    Integer result = 1;
    // Squares the base for each bit of the exponent and multiplies the result where the bit is
    // set. For 2**10, binary 1010, the base runs through 2, 4, 16 and 256, and the result is 4 *
    // 256 = 1024. In 32 bits 2**16 is still exact, although the square after its last bit
    // overflows.
    for (bool isOverflown = false; exponent > 0; exponent >>= 1) {
        if (exponent & 1 && (isOverflown || __builtin_mul_overflow(result, base, &result)))
            return outOfRange;
        // An overflow of the square matters only if a bit of the exponent is still to come.
        isOverflown |= __builtin_mul_overflow(base, base, &base);
    }
    return result;
}

template <typename Integer>
Integer Evaluator<Integer>::compute(Operation operation, Integer left, Integer right) {
    using Unsigned = std::make_unsigned_t<Integer>;
    // 31 or 63. It keeps the count of a shift below the width, beyond which the language defines
    // no result: in 32 bits 1<<33 shifts by 1 and gives 2.
    constexpr int shiftMask = std::numeric_limits<Unsigned>::digits - 1;
    // Sums, products and left shifts are computed unsigned, where an overflow wraps instead of
    // being undefined.
    Unsigned unsignedLeft = left;
    Unsigned unsignedRight = right;
    Integer result = 0;
    switch (operation) {
    case Operation::Add:
        result = unsignedLeft + unsignedRight;
        break;
    case Operation::Subtract:
        result = unsignedLeft - unsignedRight;
        break;
    case Operation::Multiply:
        result = unsignedLeft * unsignedRight;
        break;
    case Operation::Divide:
    case Operation::Remainder:
        if (right == 0)
            failLater(Log::ERR_DIVISION_BY_ZERO);
        else if (right == -1) // the one quotient that can leave the range wraps
            result = operation == Operation::Divide ? 0 - unsignedLeft : 0;
        else
            result = operation == Operation::Divide ? left / right : left % right;
        break;
    case Operation::Less:
        result = left < right;
        break;
    case Operation::LessOrEqual:
        result = left <= right;
        break;
    case Operation::Greater:
        result = left > right;
        break;
    case Operation::GreaterOrEqual:
        result = left >= right;
        break;
    case Operation::Equal:
        result = left == right;
        break;
    case Operation::NotEqual:
        result = left != right;
        break;
    case Operation::Complement:
        result = ~right;
        break;
    case Operation::Not:
        result = !right;
        break;
    case Operation::Or:
        result = left | right;
        break;
    case Operation::And:
        result = left & right;
        break;
    case Operation::ExclusiveOr:
        result = left ^ right;
        break;
    // Both sides have been computed by now, so "0 && (1/0)" is still a division by zero.
    case Operation::LogicalAnd:
        result = left && right;
        break;
    case Operation::LogicalOr:
        result = left || right;
        break;
    case Operation::Power:
        result = power(left, right);
        break;
    case Operation::ShiftLeft:
        result = unsignedLeft << (right & shiftMask);
        break;
    case Operation::ShiftRight:
        // The left side is signed, so the sign is kept: -8>>1 is -4.
        result = left >> (right & shiftMask);
        break;
    // Not reached: groups are taken off the stack without being applied.
    case Operation::OpenGroup:
        break;
    }
    return result;
}

template <typename Integer>
void Evaluator<Integer>::apply(const Operator &op) {
    isEmpty_ = false;
    if (fault_)
        return;
    // A prefix operator without any value works on 0, so "~" alone gives -1.
    if (op.isPrefix && values_.empty())
        values_.push_back(0);
    // Only the number of values is known here, not where they stood in the text.
    if (!op.isPrefix && values_.size() < 2)
        return failLater(Log::ERR_MANY_OPERATORS);
    const Integer right = values_.back();
    if (!op.isPrefix)
        values_.pop_back();
    // The result takes the place of the left value. A prefix operator has popped nothing, so it
    // replaces its own operand, and compute ignores the left side.
    values_.back() = compute(op.operation, values_.back(), right);
}

template <typename Integer>
std::optional<Integer> Evaluator<Integer>::evaluate() {
    // read() has already reported the fault.
    if (!read())
        return std::nullopt;
    if (!fault_ && values_.size() > 1)
        failLater(Log::ERR_MANY_OPERANDS);
    if (fault_) {
        fail(*fault_);
        return std::nullopt;
    }
    // Exactly one value is left: read() refuses an expression without any, and more than one is a
    // fault above.
    return values_.front();
}

// The type of the result selects the width of the whole computation. After a fault the result is
// 0, and false comes back only if the expression is unusable, so true doesn't mean that nothing
// was reported.
template <typename Integer>
bool evaluate(Log::LogContext &log, std::string_view expression, Integer &result,
              const SourceLocation &location) {
    Evaluator<Integer> evaluator(log, expression, location);
    result = evaluator.evaluate().value_or(0);
    return !evaluator.isUnusable();
}

// Copies what stands outside parentheses and puts a decimal number in place of each outermost
// group: "I(1+2)" becomes "I3". Inner groups are left to the evaluator. With keepsFaulty an
// unusable group stays as written, though its fault is still reported; otherwise it ends the work
// without a result. Unbalanced parentheses do so in both cases.
std::optional<std::string> evaluateGroups(Log::LogContext &log, std::string_view text,
                                          const SourceLocation &location, bool keepsFaulty) {
    std::string evaluated;
    size_t depth = 0;
    size_t groupBegin = 0;
    for (size_t position = 0; position < text.size(); ++position) {
        char character = text[position];
        // depth grows only at an open parenthesis, and only the outermost one marks the beginning.
        if (character == '(' && depth++ == 0)
            groupBegin = position;
        if (depth == 0 && character != ')')
            evaluated += character;
        if (character != ')')
            continue;
        if (depth == 0) {
            log.report(Log::ERR_MANY_CLOSE_PARANTHESIS(location, text));
            return std::nullopt;
        }
        if (--depth > 0)
            continue;
        std::string_view group = text.substr(groupBegin, position + 1 - groupBegin);
        int64_t value = 0;
        // True also for a group such as "(1/0)", which is then replaced by 0.
        if (evaluateExpression64(log, group, value, location))
            evaluated += std::to_string(value);
        else if (keepsFaulty)
            evaluated += group;
        else
            return std::nullopt;
    }
    if (depth > 0) {
        log.report(Log::ERR_MANY_OPEN_PARANTHESIS(location, {}));
        return std::nullopt;
    }
    return evaluated;
}

} // namespace

bool evaluateExpression(Log::LogContext &log, std::string_view expression, int32_t &result,
                        const SourceLocation &location) {
    return evaluate(log, expression, result, location);
}

bool evaluateExpression64(Log::LogContext &log, std::string_view expression, int64_t &result,
                          const SourceLocation &location) {
    return evaluate(log, expression, result, location);
}

std::optional<std::string> evaluateParenthesizedGroups(Log::LogContext &log, std::string_view text,
                                                       const SourceLocation &location) {
    return evaluateGroups(log, text, location, false);
}

std::optional<std::string> substituteExpressions(Log::LogContext &log, std::string_view text,
                                                 const SourceLocation &location) {
    return evaluateGroups(log, text, location, true);
}
