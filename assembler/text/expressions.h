// Integer expressions in source text. They know numbers and operators only: symbols have been replaced by
// their values before. The first fault in an expression is reported at the location given.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/source_line.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// False if the expression is empty or holds something that is no operator; its result is 0 after these and
// after every other fault. Arithmetic wraps at the result's width.
bool evaluateExpression(Log::LogContext &log, std::string_view expression, int32_t &result,
                        const SourceLocation &location);
bool evaluateExpression64(Log::LogContext &log, std::string_view expression, int64_t &result,
                          const SourceLocation &location);

// The text with the decimal value of each outermost parenthesised group in its place. Nothing if one of them
// can't be evaluated, or if parentheses don't match.
std::optional<std::string> evaluateParenthesizedGroups(Log::LogContext &log, std::string_view text,
                                                       const SourceLocation &location);
// The same, but a group that can't be evaluated stays as it is.
std::optional<std::string> substituteExpressions(Log::LogContext &log, std::string_view text,
                                                 const SourceLocation &location);

inline bool hasParentheses(std::string_view text) {
    return text.find('(') != std::string_view::npos || text.find(')') != std::string_view::npos;
}
