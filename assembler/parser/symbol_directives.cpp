// Directives that declare symbols or tell more about them: binding, type, size, alias.
#include "assembler/parser/parser.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

// A blank separates names as well as a comma does, unlike in section arguments, where only commas
// count.
constexpr TokenDelimiters nameDelimiters{", "};

} // namespace

// Gives back the symbol's index in elfSymbols, or nothing if it couldn't be declared. Without a
// binding the choice is left to defineObjectSymbol.
std::optional<uint32_t> Parser::declareSymbol(std::string_view name, SymbolType type,
                                              std::optional<uint8_t> binding, const SourceLine &line) {
    return object_.defineObjectSymbol(
        log_, {.name = name, .location = line.location(), .type = type, .binding = binding});
}

// The preprocessor has put these declarations before all others, except those that a definition made of
// something else. What they say holds even for a name that ".I" marks as hidden.
void Parser::declareBinding(std::string_view operands, SymbolBinding binding, const SourceLine &line) {
    Tokenizer names(operands, nameDelimiters);
    for (TokenIterator name = names.begin(); name != names.end(); name.next()) {
        if (name.token().empty())
            continue;
        // A local label is never declared, so it ends in the same message as a name that
        // declareSymbol refuses. The loop then goes on with the remaining names.
        const std::optional<uint32_t> index = isLocalLabelName(name.token())
                                                  ? std::nullopt
                                                  : declareSymbol(name.token(), NoType, binding, line);
        if (index)
            object_.elfSymbols[*index].setBinding(binding);
        else
            log_.report(Log::ERR_ILLEGAL_USE_HIDDEN_LABEL(line.location(), name.token(),
                                                          binding == GlobalBinding ? "global" : "local"));
    }
}

// A symbol that exists only has its binding changed and keeps its value and type; an unknown one
// is declared. The first hidden label ends the directive, but names before it on the line stay
// weak.
void Parser::directiveWeak(std::string_view operands, const SourceLine &line) {
    Tokenizer names(operands, nameDelimiters);
    for (TokenIterator name = names.begin(); name != names.end(); name.next()) {
        if (name.token().empty())
            continue;
        if (isHiddenLabelName(name.token()))
            return log_.report(Log::ERR_INVALID_WEAK_SYMBOL(line.location(), name.token()));
        if (const std::optional<uint32_t> index = object_.findSymbol(name.token()))
            object_.elfSymbols[*index].setBinding(WeakBinding);
        else
            declareSymbol(name.token(), NoType, WeakBinding, line);
    }
}

// Reads two tokens and ignores what follows them. Type and name are both checked before the symbol
// is touched, so a wrong line declares nothing.
void Parser::directiveType(std::string_view operands, const SourceLine &line) {
    Tokenizer tokens(operands, nameDelimiters);
    TokenIterator token = tokens.begin();
    std::string_view name = token.token();
    token.next();
    std::string_view typeName = token.token();
    if (name.empty() || typeName.empty())
        return log_.report(Log::ERR_INVALID_SYNTAX(line.location()));
    if (typeName != "@function" && typeName != "@object")
        return log_.report(Log::ERR_INVALID_TYPE_ATTRIB(line.location(), typeName));
    SymbolType type = typeName == "@function" ? FunctionType : ObjectType;
    // The type may come before or after the definition: a known symbol is changed, an unknown one
    // declared with the type and no binding.
    if (const std::optional<uint32_t> index = object_.findSymbol(name))
        object_.elfSymbols[*index].setType(type);
    else
        declareSymbol(name, type, std::nullopt, line);
}

void Parser::directiveSize(std::string_view operands, const SourceLine &line) {
    std::string_view name = firstToken(operands, operandDelimiters);
    std::string_view expression = afterFirstToken(operands, operandDelimiters);
    // The separator is still in front of the expression. If nothing but blanks and commas is left,
    // the search gives npos, and the minimum turns that into removing everything.
    expression.remove_prefix(std::min(expression.find_first_not_of(" ,"), expression.size()));
    if (name.empty())
        return log_.report(Log::ERR_INVALID_SYNTAX(line.location()));
    // Happens before the expression is checked, so the name is declared even if the size turns out
    // to be missing or wrong.
    if (!object_.findSymbol(name))
        declareSymbol(name, NoType, std::nullopt, line);
    if (expression.empty())
        return log_.report(Log::ERR_INVALID_SYNTAX(line.location()));
    std::optional<uint32_t> size = evaluateSize(expression, line);
    // The size of a local label is written nowhere.
    if (const std::optional<uint32_t> index = object_.findSymbol(name); size && index)
        object_.elfSymbols[*index].size = *size;
}

// Handles two forms, a constant and a difference of two symbols. For ".-f" at offset 64 with f at
// 16, the part before the minus gives 64, the part behind it 16, and the size is 48.
std::optional<uint32_t> Parser::evaluateSize(std::string_view expression, const SourceLine &line) {
    SourceLocation location = line.location();
    constexpr int DifferenceOfSymbols = 2;
    if (classifySymbolExpression(expression) != DifferenceOfSymbols) {
        int32_t size = 0;
        // If the groups can't be evaluated there is no number, and nothing is reported here; the
        // syntax error is only for a result that isn't a 32-bit number.
        std::optional<std::string_view> number = evaluateGroups(expression, line);
        if (number && parseInt32(*number, size))
            return size;
        if (number)
            log_.report(Log::ERR_INVALID_SYNTAX(location));
        return std::nullopt;
    }

    // Without a minus the whole text is the first symbol and the second is empty, which is
    // reported below.
    size_t minus = std::min(expression.find('-'), expression.size());
    std::optional<Address> end = resolveSymbolValue(trim(expression.substr(0, minus)), line);
    if (!end)
        return std::nullopt;
    std::string_view second = expression.substr(minus);
    second.remove_prefix(std::min(second.find_first_not_of(" -"), second.size()));
    if (second.empty()) {
        log_.report(Log::ERR_INVALID_EXPRESSION_SIZE(location));
        return std::nullopt;
    }
    std::optional<Address> begin = resolveSymbolValue(second, line);
    if (!begin)
        return std::nullopt;
    // Offsets count from the start of their own section, so a difference across two sections would
    // mean nothing.
    if (begin->section != end->section) {
        log_.report(Log::ERR_SYMBOLS_FROM_DIFFERENT_SECTIONS(location, expression));
        return std::nullopt;
    }
    return end->offset - begin->offset;
}

// A symbol that is only declared so far has no value yet.
std::optional<Parser::Address> Parser::resolveSymbolValue(std::string_view name, const SourceLine &line) {
    // A dot is the current position, which always has a value.
    if (name == ".")
        return Address{object_.location(), object_.currentSection};
    // Local labels live in a table of their own, with their own mark for undefined. Whichever
    // table is searched, a missing or undefined name falls through to the one report at the end,
    // so callers needn't add another.
    if (isLocalLabelName(name)) {
        const std::optional<uint32_t> index = object_.findLocalSymbol(name);
        if (index && object_.localSymbols[*index].offset != Symbol::Undefined)
            return Address{object_.localSymbols[*index].offset, object_.localSymbols[*index].sectionIndex};
    } else {
        const std::optional<uint32_t> index = object_.findSymbol(name);
        if (index && object_.elfSymbols[*index].value != ElfSymbol::Undefined)
            return Address{object_.elfSymbols[*index].value, object_.elfSymbols[*index].sectionIndex};
    }
    log_.report(Log::ERR_SYMBOL_NOT_DEFINED(line.location(), name));
    return std::nullopt;
}

// The operands are the new name and then the symbol it stands for; addAlias takes them the other
// way round. Nothing is looked up here, so the second symbol may still be unknown.
void Parser::directiveAlias(std::string_view operands, const SourceLine &line) {
    std::string_view name = firstToken(operands, operandDelimiters);
    std::string_view rest = afterFirstToken(operands, operandDelimiters);
    if (name.empty() || rest.empty())
        return log_.report(Log::ERR_INVALID_ALIAS_ARGS(line.location()));
    // The statement is reported at the end of the file if nothing comes of it.
    if (reader_.limits.allowItems(1, line.location(), ExpansionLimits::MessageCost))
        assembler_.addAlias(firstToken(rest, operandDelimiters), name, line);
}
