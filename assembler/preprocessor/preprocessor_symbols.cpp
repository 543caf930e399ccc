// The preprocessor's directives about symbols.
#include "assembler/preprocessor/preprocessor.h"
#include "assembler/text/expressions.h"
#include "assembler/text/predefined_symbols.h"
#include "assembler/text/tokens.h"

#include <algorithm>

// The first match decides, so a text that is both a symbol and a register counts as a symbol.
// Macro names, symbol names and symbol values are all judged here.
SymbolTextClass Preprocessor::classifySymbolText(std::string_view text) {
    if (definitions_.find(text) || isDeprecatedPredefinedSymbol(text, log_))
        return SymbolTextClass::Symbol;
    if (macros_.isMacroName(text))
        return SymbolTextClass::Macro;
    std::string_view registerText;
    if (isRegisterName(registerText, text, platform_))
        return SymbolTextClass::Register;
    // A directive is recognized with operands behind it, a mnemonic only if it is the whole text.
    if (preprocessorDirectiveIndex(firstWord(text)) != PreprocessorDirective::None ||
        tables::hasMnemonic(platform_.forms, text))
        return SymbolTextClass::Keyword;
    return SymbolTextClass::Free;
}

// Gives true if the text may be used, and otherwise reports one reason. A register is refused as a
// name but accepted as a value, so a symbol can stand for a register.
bool Preprocessor::checkSymbolText(std::string_view kindLabel, std::string_view text, const SourceLine &line,
                                   bool isName) {
    SourceLocation location = line.location();
    switch (classifySymbolText(text)) {
    case SymbolTextClass::Symbol:
        log_.report(Log::ERR_ALREADY_DEFINED_SYMBOL(location, kindLabel));
        return false;
    case SymbolTextClass::Macro:
        log_.report(Log::ERR_ALREADY_DEFINED_MACRO(location, kindLabel));
        return false;
    case SymbolTextClass::Register:
        if (isName)
            log_.report(Log::ERR_CANNOT_BE_REGISTER_NAME(location, kindLabel));
        return !isName;
    case SymbolTextClass::Keyword:
        log_.report(Log::ERR_CANNOT_BE_KEYWORD(location, kindLabel));
        return false;
    case SymbolTextClass::Free:
        break;
    }
    return true;
}

void Preprocessor::defineSymbol(const SourceLine &line) {
    std::string_view operands = afterFirstWord(line.text());
    if (operands.empty()) {
        log_.report(Log::ERR_INVALID_SYNTAX_SYMBOL(line.location()));
        return;
    }
    if (!limits().allowItems(1, line.location()))
        return;
    // The name ends at the first blank alone: a comma behind it belongs to it.
    size_t blank = operands.find(' ');
    std::string_view name = operands.substr(0, blank);
    // Only the value has its symbols replaced, not the name. Without a blank the one word serves
    // as both: ".set DEBUG" defines DEBUG as DEBUG. The result may lie in the shared buffer, so no
    // other substitution may come before it is stored.
    std::optional<std::string_view> value = substituteSymbols(
        blank == std::string_view::npos ? operands : operands.substr(blank + 1), line.location());
    if (!value)
        return;
    // Declared out here because value may be a view of it until the end of the method.
    std::string evaluated;
    // Groups in parentheses are worked out now, so the symbol holds their result and not the
    // expression.
    if (hasParentheses(*value)) {
        if (!limits().allowItemsOf(*value, line.location()))
            return;
        // The symbol is defined in any case, so that its uses aren't reported as well.
        evaluated = evaluateParenthesizedGroups(log_, *value, line.location()).value_or("ERROR");
        value = evaluated;
    }
    // The name is checked first, and if it is refused the value isn't looked at, so there is one
    // report at most.
    if (checkSymbolText("Symbol name", name, line, true) &&
        checkSymbolText("Symbol value", *value, line, false))
        definitions_.add(name, texts().addLine(*value));
}

void Preprocessor::unsetSymbol(const SourceLine &line) {
    // The whole rest of the line is the name, so two names in one directive are looked up as one.
    std::string_view name = trim(afterFirstToken(line.text(), operandDelimiters));
    if (!definitions_.remove(name))
        log_.report(Log::ERR_SYMBOL_NOT_DEFINED(line.location(), name));
}

// Only notes the names; putScopeDeclarations writes the lines after the run. The kind is kept as a
// view until then, so it must be a literal or live as long.
void Preprocessor::declareScope(std::string_view kind, const SourceLine &line) {
    // Counted in advance by the length of the line, since each name in it can become a line of its
    // own.
    if (!limits().allowItemsOf(line.text(), line.location(), ExpansionLimits::ReferenceCost))
        return;
    Tokenizer tokens(afterFirstWord(line.text()), {" ,"});
    for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next()) {
        std::string_view name = trim(token.token());
        // A local label is reported and left out, while the other names of the list still count.
        if (isLocalLabelName(name))
            log_.report(Log::ERR_ILLEGAL_USE_HIDDEN_LABEL(line.location(), name, kind));
        else if (!name.empty())
            scopeDeclarations_.push_back({name, kind, line.withText({})});
    }
}

// The parser is to know the binding of every symbol before its definition, so these lines go to the source's
// start, one for each name, the last declaration of it. Their order decides that of the symbols in the
// object.
void Preprocessor::putScopeDeclarations() {
    // Sorts by name, descending. Being stable, it keeps equal names in source order, so the last
    // of a group is the latest declaration. ".global a", ".local b", ".local a" sort to b, a
    // global, a local, and come out as ".local b" and ".local a".
    std::stable_sort(
        scopeDeclarations_.begin(), scopeDeclarations_.end(),
        [](const ScopeDeclaration &left, const ScopeDeclaration &right) { return left.name > right.name; });
    LineList declarations;
    std::string text;
    for (size_t index = 0; index < scopeDeclarations_.size(); ++index) {
        const ScopeDeclaration &declaration = scopeDeclarations_[index];
        // Skips an entry as long as the next one has the same name.
        if (index + 1 < scopeDeclarations_.size() && scopeDeclarations_[index + 1].name == declaration.name)
            continue;
        // Only a name that was quoted can hold what separates names.
        std::string_view quote = declaration.name.find_first_of(" ,") == std::string_view::npos ? "" : "\"";
        text.assign(".").append(declaration.kind).append(" ");
        text.append(quote).append(declaration.name).append(quote);
        declarations.append(declaration.place.withText(texts().addLine(text)));
    }
    output_.prepend(declarations);
}

void Preprocessor::printSymbol(const SourceLine &line) {
    std::string_view name = afterFirstToken(line.text(), operandDelimiters);
    // Quoted text and names that aren't defined go to the parser unchanged, without any symbols
    // replaced.
    if (name.starts_with('"') || !definitions_.find(name)) {
        output_.append(line);
        return;
    }
    std::optional<std::string_view> value = substituteSymbols(name, line.location());
    if (!value)
        return;
    // The parser takes the escapes out again.
    std::string text = ".print \"";
    // The message becomes a quoted string, so a quote or backslash in the value needs a backslash
    // in front: a"b is written a\"b. Otherwise the string would end too early.
    for (char character : Log::NOTE_SYMBOL(name, *value).toString()) {
        if (character == '"' || character == '\\')
            text += '\\';
        text += character;
    }
    output_.append(line.withText(texts().addLine(text + "\"")));
}
