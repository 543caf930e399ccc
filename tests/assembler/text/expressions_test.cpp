// Expressions: values, precedence, and what is said of wrong ones.
#include "assembler/text/expressions.h"

#include <gtest/gtest.h>

#include <limits>
#include <sstream>

namespace {

// Pins down the results and messages of the expression evaluator, first for single expressions in
// 64 and 32 bits, then for text with parenthesized groups in it. The table-driven tests give each
// case a fresh log that writes to its own stream, so messages and error counts cannot leak from
// one case into the next. Everything is reported at this one place, which firstMessage cuts off
// again before the comparison.
constexpr SourceLocation place{"a.s", 3};

// The first line of what was reported, without its prefix and place.
std::string firstMessage(const std::ostringstream &stream) {
    constexpr std::string_view prefix = "orvaAsm: ERROR: ";
    std::string text = stream.str();
    // The empty case is handled apart because substr throws when its start lies beyond the end of
    // the string. The second argument is a length, hence the subtraction of the prefix.
    return text.empty() ? "" : text.substr(prefix.size(), text.find(" in file <") - prefix.size());
}

TEST(Expressions, Values) {
    // Power groups from the right and binds tighter than a leading minus: 2**3**2 is 2**9 = 512
    // and -2**2 is -4. Division cuts toward zero. 16777217 and 3**39 have no exact float or double
    // respectively, so powers must be computed in integers. The smallest value divided by -1 has
    // no 64-bit result and is undefined in C++, so the evaluator must treat it separately to wrap.
    const struct {
        std::string_view expression;
        int64_t value;
    } cases[] = {
        {"1+2*3", 7},
        {"(1+2)*3", 9},
        {"10-4-3", 3},
        {"7 / -2", -3},
        {"-7%3", -1},
        {"2**3**2", 512},
        {"-2**2", -4},
        {"3 * -2", -6},
        {"2 - -3", 5},
        {"2 * -3 * 4 + 1", -23},
        {"( -3)", -3},
        {"~ -1", 0},
        {"~", -1},
        {"!5", 0},
        {"1 <> 2", 1},
        {"(2 < 2) + (2 <= 2) * 2 + (2 > 2) * 4 + (2 >= 2) * 8 + (2 == 2) * 16 + (2 != 2) * 32", 26},
        {"6 & 3 | 8 ^ 1", 11},
        {"1 || 0 && 0", 1},
        {"1 << 33", 8589934592},
        {"-8 >> 1", -4},
        {"3.9", 3},
        {"0x1f+0XF", 46},
        {"16777217**1", 16777217},
        {"2 ** -1", 0},
        {"-1 ** 2", -1},
        {"2**63", std::numeric_limits<int64_t>::min()},
        {"3**39", 4052555153018976267},
        {"0-9223372036854775807-1", std::numeric_limits<int64_t>::min()},
        {"(0-9223372036854775807-1) / -1", std::numeric_limits<int64_t>::min()},
        {"(0-9223372036854775807-1) % -1", 0},
    };
    for (const auto &test : cases) {
        std::ostringstream messages;
        Log::LogContext log(messages);
        int64_t value = 0;
        EXPECT_TRUE(evaluateExpression64(log, test.expression, value, place)) << test.expression;
        EXPECT_EQ(value, test.value) << test.expression;
        // A correct expression must leave the log empty, warnings included.
        EXPECT_EQ(messages.str(), "") << test.expression;
    }
    Log::LogContext log;
    int32_t value = 0;
    // Not the 64-bit result cut down, which would be 0: the shift count wraps at 32 bits, so 33
    // shifts by 1.
    evaluateExpression(log, "1 << 33", value, place);
    EXPECT_EQ(value, 2);
    evaluateExpression(log, "2**31", value, place);
    EXPECT_EQ(value, std::numeric_limits<int32_t>::min());
    evaluateExpression(log, "0xFFFFFFFF", value, place);
    EXPECT_EQ(value, -1);
}

TEST(Expressions, Faults) {
    const struct {
        std::string_view expression;
        // The expected return value, which is not the same as being free of errors: 5%0 reports
        // one and still returns true, with 0 as its value.
        bool isUsable;
        std::string_view message;
    } cases[] = {
        {"2*-3", false, "Invalid operator *-"},
        {"abc", false, "Invalid operator abc"},
        {"", false, "Empty expression"},
        {"()", false, "Empty expression"},
        {"(1+2", true, "Too many open parentheses"},
        {"1+2)", true, "Too many close parentheses 1+2)"},
        {"1 2", true, "Too many operands"},
        {"1 +", true, "Too many operators"},
        {"+3", true, "Too many operators"},
        {"5%0", true, "Division by zero"},
        {"99999999999999999999", true, "Evaluator error"},
        {"1/0 + abc", false, "Invalid operator abc"},
    };
    for (const auto &test : cases) {
        std::ostringstream messages;
        Log::LogContext log(messages);
        // Starts at 7 so that the 0 expected below proves that the value is written even when the
        // call returns false.
        int32_t value = 7;
        EXPECT_EQ(evaluateExpression(log, test.expression, value, place), test.isUsable) << test.expression;
        EXPECT_EQ(value, 0) << test.expression;
        EXPECT_EQ(firstMessage(messages), test.message);
        // One message per expression, even with two faults: 1/0 + abc names only the invalid
        // operator, not the division.
        EXPECT_EQ(log.errorCount(), 1) << test.expression;
    }
}

// A million levels would exhaust the call stack of an evaluator that recursed for each
// parenthesis.
TEST(Expressions, DeepNestingNeedsNoStack) {
    std::string expression = std::string(1'000'000, '(') + "4" + std::string(1'000'000, ')');
    Log::LogContext log;
    int32_t value = 0;
    EXPECT_TRUE(evaluateExpression(log, expression, value, place));
    EXPECT_EQ(value, 4);
}

TEST(Expressions, Groups) {
    const struct {
        std::string_view text;
        // Empty as soon as one group cannot be evaluated, whereas substituted keeps that group as
        // it stands and goes on: x (abc) (2) becomes x (abc) 2. Unbalanced parentheses leave both
        // empty.
        std::optional<std::string> replaced;
        std::optional<std::string> substituted;
        std::string_view message;
    } cases[] = {
        {"abc", "abc", "abc", ""},
        {"4 + (2*3), (1<<4)", "4 + 6, 16", "4 + 6, 16", ""},
        {"((1+1))(2 - 4)", "2-2", "2-2", ""},
        {"x (1/0)", "x 0", "x 0", "Division by zero"},
        {"x (abc) (2)", std::nullopt, "x (abc) 2", "Invalid operator abc"},
        {"x)", std::nullopt, std::nullopt, "Too many close parentheses x)"},
        {"a (b", std::nullopt, std::nullopt, "Too many open parentheses"},
    };
    for (const auto &test : cases) {
        std::ostringstream messages;
        Log::LogContext log(messages);
        EXPECT_EQ(evaluateParenthesizedGroups(log, test.text, place), test.replaced) << test.text;
        // Has to come before the next call, which writes to the same log and could supply a
        // message that the first call failed to give.
        EXPECT_EQ(firstMessage(messages), test.message);
        EXPECT_EQ(substituteExpressions(log, test.text, place), test.substituted) << test.text;
    }
}

} // namespace
