// Directives that talk to the user, steer the diagnostics, or feed the predefined symbols.
#include "assembler/messages/version.h"
#include "assembler/parser/parser.h"
#include "assembler/text/predefined_symbols.h"
#include "assembler/text/tokens.h"
#include "platform/process.h"

#include <algorithm>
#include <charconv>
#include <iostream>

namespace {

// Carries out the directives that print, abort, silence warnings, lower the listing counter or set
// the code version, and looks up symbol values for .print. A lookup tries the predefined symbols
// first, which draw on the parser's state such as codeVersion_ and codeSizeMark_, and then the
// preprocessor's definitions. Printed text and symbol values are charged to the reader's limits
// before they go out. The warning scope and the listing counter last from line to line until a
// matching directive changes them.
std::string currentDateAndTime() {
    std::tm time = platform::localTime();
    char text[64];
    // strftime returns the length it wrote, which becomes the length of the string. If the text
    // didn't fit, that is 0 and the string is empty.
    return {text, std::strftime(text, sizeof text, "%a %b %e %T %Y", &time)};
}

bool parseVersionPart(std::string_view text, int32_t &part) {
    text = trimLeft(text);
    // from_chars accepts a minus but no plus, so one plus is removed here. "+-3" keeps its plus
    // and therefore fails, instead of passing as -3.
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    int32_t value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text has to be used up, so "3x" and "3 " fail, as do empty and overflowing
    // numbers. The part then keeps its old value.
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    part = value;
    return true;
}

} // namespace

void Parser::abort(const SourceLine &line) {
    log_.report(Log::INFO_ASSEMBLY_ABORT(line.location()));
    // Leaves run at once, so its closing steps don't take place.
    throw AbortEx();
}

// "TEXT" [SYMBOL] goes to the standard output as it is, a symbol alone becomes a note.
void Parser::directivePrint(std::string_view operands, const SourceLine &line) {
    if (operands.empty())
        return log_.report(Log::ERR_INVALID_SYNTAX(line.location()));
    const auto allowPrint = [&](std::string_view text) {
        return reader_.limits.allowItems(text.size(), line.location(), ExpansionLimits::PrintCost);
    };
    if (!reader_.limits.allowItems(1, line.location(), ExpansionLimits::MessageCost) || !allowPrint(operands))
        return;
    if (operands.front() != '"') {
        std::string_view name = firstToken(operands, operandDelimiters);
        std::optional<std::string> value = lookupSymbolValue(name, line);
        // The value is charged separately, since a short name can stand for a long text.
        if (value && !allowPrint(*value))
            return;
        return log_.report(Log::NOTE_SYMBOL(name, value ? std::string_view(*value) : "UNDEFINED"));
    }
    // The last quote ends the text, so quotes further in belong to it. In "hi" N it is at index 3,
    // which gives the text hi and the name N.
    size_t closing = operands.rfind('"');
    // Only the opening quote was found, so the text runs to the end of the operands and no name is
    // left.
    if (closing == 0)
        closing = operands.size();
    std::string text = unescapeString(operands.substr(1, closing - 1), line);
    std::string_view name = trim(operands.substr(std::min(closing + 1, operands.size())));
    // A symbol without a value adds nothing here, while the form without a text reports UNDEFINED.
    if (std::optional<std::string> value = lookupSymbolValue(name, line)) {
        if (!allowPrint(*value))
            return;
        text.append(" ").append(*value);
    }
    std::cout << text << std::endl;
}

void Parser::directiveNowarn(std::string_view operands, const SourceLine &line) {
    std::string_view first = firstToken(operands, operandDelimiters);
    if (equalsIgnoreCase(first, "LOW"))
        return log_.report(Log::WARN_DEPRECATED_DIRECTIVE(line.location(), "nowarn low"));
    isWarningScopeOpen_ = true;
    if (operands.empty()) {
        log_.scopeWarningsOff = true;
        return;
    }
    Tokenizer tokens(operands, {operandDelimiters.characters, TokenDelimiters::PlainQuotes});
    // Stops at the first token that isn't a number. Those before it are already in effect, and the
    // rest is passed over without a message.
    int32_t number = 0;
    for (TokenIterator token = tokens.begin(); token != tokens.end() && parseInt32(token.token(), number);
         token.next())
        log_.disableWarningInScope(number);
}

void Parser::directiveNowarnend(const SourceLine &line) {
    if (!isWarningScopeOpen_)
        log_.report(Log::WARN_NOWARN_NO_EFFECT(line.location()));
    // Done even if no scope was open. There is one flag and no count, so scopes don't nest.
    log_.clearWarningScope();
    isWarningScopeOpen_ = false;
}

void Parser::directiveNolist(const SourceLine &line) {
    // The counter is unsigned: going below 0 would wrap to a huge value and turn the listing on.
    if (listCounter_ == 0)
        log_.report(Log::ERR_NOLIST_EXCEEDED_NUMBER_LIST(line.location()));
    else
        --listCounter_;
}

// MAJOR.MINOR[.BUILD[.[REVISION]]]; parts before a fault take effect.
void Parser::directiveVersion(std::string_view operands, const SourceLine &line) {
    struct Part {
        int32_t &value;
        size_t maxLength; // if another part follows
    };
    const Part parts[] = {{codeVersion_.major, 3}, {codeVersion_.minor, 2}, {codeVersion_.build, 2}};
    auto parse = [&](std::string_view rest) {
        // A major number alone is refused before any part is changed.
        if (rest.find('.') == std::string_view::npos)
            return false;
        for (const Part &part : parts) {
            size_t dot = rest.find('.');
            if ((dot != std::string_view::npos && dot > part.maxLength) ||
                !parseVersionPart(rest.substr(0, dot), part.value))
                return false;
            // The text ended early, as in 1.2, and the parts behind keep their earlier values.
            if (dot == std::string_view::npos)
                return true;
            rest.remove_prefix(dot + 1);
        }
        // A dot with nothing behind it is allowed here, so 1.2.3. is complete and leaves the
        // revision as it was.
        return rest.empty() || parseVersionPart(rest, codeVersion_.revision);
    };
    if (!parse(operands))
        log_.report(Log::ERR_INVALID_VERSION_SPECIFIER(line.location()));
}

std::string Parser::CodeVersion::toString() const {
    std::string text = std::to_string(major);
    for (int32_t part : {minor, build, revision})
        text.append(".").append(std::to_string(part));
    return text;
}

std::optional<std::string> Parser::predefinedSymbolValue(std::string_view name, const SourceLine &line) {
    if (!isDeprecatedPredefinedSymbol(name, log_))
        return std::nullopt;
    if (name == "__CODE_VERSION__")
        return codeVersion_.toString();
    if (name == "__VERSION__")
        return std::string(ToolVersion).append(" Build ").append(buildIdentifier());
    if (name == "__FILE_NAME__")
        return line.file().text();
    if (name == "__DATE_TIME__")
        return currentDateAndTime();
    // Counts from the last .csr. The subtraction is signed, so a location below the mark gives a
    // negative number.
    if (name == "__CODE_SIZE__")
        return std::to_string(static_cast<int32_t>(object_.location()) - codeSizeMark_);
    // A name that passed the first test and matched none above gets the line number.
    return std::to_string(line.line());
}

// Nothing if the name isn't defined.
std::optional<std::string> Parser::lookupSymbolValue(std::string_view name, const SourceLine &line) {
    // An empty predefined value counts as none, and the search goes on in the preprocessor's
    // symbols.
    if (std::optional<std::string> value = predefinedSymbolValue(name, line); value && !value->empty())
        return value;
    if (std::optional<std::string_view> value = symbols_.find(name))
        return std::string(*value);
    return std::nullopt;
}
