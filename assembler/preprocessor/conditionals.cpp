/*
 * Decides which source lines are assembled, using a stack with one level for each open
 * conditional. An opening directive pushes a level, else and elseif switch the top one on or off,
 * and endif pops it. Each level remembers whether a branch was already taken, so that at most one
 * branch is chosen by its condition. Conditions are tested against the preprocessor's symbols, and
 * one that can't be evaluated counts as false. At the end of the input finish reports the levels
 * still open.
 */
#include "assembler/preprocessor/conditionals.h"

#include "assembler/preprocessor/preprocessor.h"
#include "assembler/text/expressions.h"
#include "assembler/text/tokens.h"

using enum PreprocessorDirective;

void ConditionalProcessor::handleDirective(PreprocessorDirective directive, const SourceLine &line,
                                           const SourceLocation &body) {
    switch (directive) {
    case Else:
        return handleElse(line);
    case ElseIf:
        return handleElseIf(line);
    case EndIf:
        return handleEndIf(line);
    default:
        break;
    }
    // In a region that is left out nothing is evaluated, and no branch of the conditional is taken.
    Level level{body};
    if (isAssembling()) {
        level.parentActive = true;
        // Both are set from one test: a true condition also bars the later branches.
        level.active = level.branchTaken = test(directive, line);
    }
    levels_.push_back(level);
}

void ConditionalProcessor::handleElse(const SourceLine &line) {
    if (!afterFirstWord(line.text()).empty())
        log_.report(Log::ERR_INVALID_ELSE_SYNTAX(line.location()));
    if (levels_.empty()) {
        log_.report(Log::ERR_NO_MATCH_ELSE(line.location()));
        return;
    }
    Level &level = levels_.back();
    // A second else switches the region off, whatever the first one did.
    if (level.elseSeen) {
        log_.report(Log::ERR_DUPLICATED_ELSE(line.location()));
        level.active = false;
        return;
    }
    level.active = !level.branchTaken;
    // Marking a branch as taken even here keeps an elseif that follows the else from becoming
    // active.
    level.branchTaken = level.elseSeen = true;
}

void ConditionalProcessor::handleElseIf(const SourceLine &line) {
    if (levels_.empty()) {
        log_.report(Log::ERR_NO_MATCH_ELSEIF(line.location()));
        return;
    }
    Level &level = levels_.back();
    if (level.elseSeen)
        log_.report(Log::ERR_ELSEIF_AFTER_ELSE(line.location()));
    // Once a branch is taken the condition isn't evaluated, so errors in it go unreported. For the
    // conditions 0, 1, 1 the second branch is active and the third is skipped untested. Passing If
    // selects the plain test for nonzero.
    if (level.parentActive)
        level.active = !level.branchTaken && test(If, line);
    level.branchTaken |= level.active;
}

void ConditionalProcessor::handleEndIf(const SourceLine &line) {
    if (!afterFirstWord(line.text()).empty())
        log_.report(Log::ERR_INVALID_ENDIF_SYNTAX(line.location()));
    if (levels_.empty())
        log_.report(Log::ERR_TOO_MANY_ENDIF(line.location()));
    else
        levels_.pop_back();
}

// Works from the innermost level outwards with two messages for each: where the input ended and
// where the conditional began. It stops once the limits are spent, leaving the remaining levels
// unreported.
void ConditionalProcessor::finish(std::string_view lastFile) {
    for (; !levels_.empty() && !preprocessor_.limits().isSpent(); levels_.pop_back()) {
        const SourceLocation &body = levels_.back().body;
        log_.report(Log::ERR_EOF_INSIDE_CONDITIONAL(lastFile.empty() ? body.file : lastFile));
        log_.report(Log::ERR_UNTERMINATED_CONDITIONAL(body));
    }
}

bool ConditionalProcessor::test(PreprocessorDirective directive, const SourceLine &line) {
    switch (directive) {
    case IfDefined:
        return testDefined(false, line);
    case IfNotDefined:
        return testDefined(true, line);
    case IfSameStrings:
        return compareStrings(false, line);
    case IfOtherStrings:
        return compareStrings(true, line);
    default:
        return evaluateCondition(directive, line);
    }
}

// Symbols are replaced before the expression is evaluated, and the result is compared with zero as
// a signed number: -1 makes IfLess true and IfGreater false. If any step fails, the result is
// false for every kind of comparison.
bool ConditionalProcessor::evaluateCondition(PreprocessorDirective directive, const SourceLine &line) {
    std::optional<std::string_view> expression =
        preprocessor_.substituteSymbols(afterFirstWord(line.text()), line.location());
    int32_t value = 0;
    if (!expression || !preprocessor_.limits().allowItemsOf(*expression, line.location()) ||
        !evaluateExpression(log_, *expression, value, line.location()))
        return false;
    switch (directive) {
    case IfEqual:
        return value == 0;
    case IfGreaterOrEqual:
        return value >= 0;
    case IfGreater:
        return value > 0;
    case IfLessOrEqual:
        return value <= 0;
    case IfLess:
        return value < 0;
    default:
        return value != 0;
    }
}

bool ConditionalProcessor::testDefined(bool negate, const SourceLine &line) {
    // The name is used as written; substituting symbols first would replace the very name that is
    // asked about.
    std::string_view name = afterFirstWord(line.text());
    if (name.empty() || name.front() == '(') {
        log_.report(negate ? Log::ERR_INVALID_IFNDEF_SYNTAX(line.location())
                           : Log::ERR_INVALID_IFDEF_SYNTAX(line.location()));
        // False even when negated, so a malformed line leaves its region out in both forms.
        return false;
    }
    if (isDigit(name.front())) {
        log_.report(Log::ERR_INVALID_SYMBOL(line.location()));
        return false;
    }
    SymbolTextClass kind = preprocessor_.classifySymbolText(name);
    // A keyword counts as undefined, just like a name nobody has used.
    bool isDefined = kind != SymbolTextClass::Free && kind != SymbolTextClass::Keyword;
    return isDefined != negate;
}

// Expects exactly two quoted strings and compares them byte by byte, case included, after symbols
// have been replaced. Any error gives false, whether the comparison is negated or not.
bool ConditionalProcessor::compareStrings(bool negate, const SourceLine &line) {
    // Both forms share the checks below and differ only in this message and in the final
    // comparison.
    const auto &syntaxError = negate ? Log::ERR_INVALID_IFNC_SYNTAX : Log::ERR_INVALID_IFC_SYNTAX;
    auto fail = [&](const auto &message) {
        log_.report(message(line.location()));
        return false;
    };
    std::optional<std::string_view> operands =
        preprocessor_.substituteSymbols(afterFirstWord(line.text()), line.location());
    if (!operands)
        return false;
    if (operands->empty())
        return fail(syntaxError);

    Tokenizer tokens(*operands, {" ,"});
    TokenIterator token = tokens.begin();
    std::string_view left = token.token();
    if (!token.isQuoted())
        return fail(Log::ERR_INVALID_STRING);
    if (token.delimiterBefore() != ',')
        return fail(syntaxError);
    token.next();
    if (token == tokens.end() || token.token().empty())
        return fail(syntaxError);
    std::string_view right = token.token();
    if (!token.isQuoted())
        return fail(Log::ERR_INVALID_STRING);
    // A third token is an error rather than being ignored.
    token.next();
    if (token != tokens.end())
        return fail(syntaxError);
    return (left == right) != negate;
}
