/*
 * Turns the lines between .macro and .endm into templates and writes out the text of a call.
 * defineMacro takes the body out of the source, cuts its lines into literal text, parameter
 * references and expansion counts, and keeps them under the macro's name. expandCall looks that
 * up, lays the call's arguments over the defaults and puts the filled-in lines in front of the
 * source still to come, where the preprocessor treats them like other lines, nested calls
 * included. Names, defaults and literals are views into the source text, which has to stay in
 * place as long as the definitions do.
 */
#include "assembler/preprocessor/macros.h"

#include "assembler/preprocessor/preprocessor.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <charconv>

namespace {

// What ends the name after a backslash. The backslash is among them, so \a\b reads as two
// references. The @ isn't, which lets \@ come out as the word "@", but also makes \@x the word
// "@x", which isn't the count.
constexpr std::string_view referenceDelimiters = " ,.\"()+-*/%<>=!~&|;}{[]\\";

// insertExpansion measures and copies through this one function, so both passes see the same
// lengths. The parameter index isn't checked: arguments must have an entry for each parameter, as
// parseArguments provides.
std::string_view textOf(const MacroBodyLineEl &element, const std::vector<std::string_view> &arguments,
                        std::string_view expansionCount) {
    switch (element.kind) {
    case MacroBodyLineEl::Parameter:
        return arguments[element.parameter];
    case MacroBodyLineEl::ExpansionCount:
        return expansionCount;
    case MacroBodyLineEl::Text:
        break;
    }
    return element.text;
}

} // namespace

// expandCall looks up the same first token without a check, so the two have to cut the line alike.
bool MacroProcessor::isMacroCall(const SourceLine &line) const {
    return !definitions_.empty() && isMacroName(firstToken(line.text(), operandDelimiters));
}

void MacroProcessor::defineMacro(const SourceLine &line) {
    // The body is taken before the name is checked. Otherwise the lines of a refused macro would
    // stay in the source and be assembled.
    std::optional<std::vector<std::string_view>> body = takeBody(line);
    if (!body)
        return;
    std::string_view operand = afterFirstWord(line.text());
    std::string_view name = firstToken(operand, {" ,"});
    if (!checkName(name, line))
        return;
    MacroDefinition macro{parseParameters(afterFirstToken(operand, operandDelimiters)), {}};
    // emplace leaves an existing entry alone: after ".macro m a,a" a reference \a means argument
    // 0.
    ParameterIndex parameters;
    for (uint32_t index = 0; index != macro.parameters.size(); ++index)
        parameters.emplace(macro.parameters[index].name, index);
    // Counted once here, so that expandCall can ask the limits without walking the body. With the
    // parameters a and b, the line "add \a, \b" has five elements, the last an empty text, which
    // makes 2 + 5 = 7.
    macro.partCount = macro.parameters.size();
    macro.body.reserve(body->size());
    for (std::string_view text : *body)
        macro.partCount += macro.body.emplace_back(compileBodyLine(text, parameters)).size();
    definitions_.emplace(name, std::move(macro));
}

// Only a line that is exactly .endm ends the body. Definitions don't nest: a .macro inside sets
// the flag, and the next .endm then ends the attempt with a report. Without any .endm the rest of
// the source is used up.
std::optional<std::vector<std::string_view>> MacroProcessor::takeBody(const SourceLine &line) {
    std::vector<std::string_view> body;
    bool isNested = false;
    while (!preprocessor_.source().empty()) {
        std::string_view text = preprocessor_.source().takeFront().text();
        if (text == ".endm") {
            if (!isNested)
                return body;
            log_.report(Log::ERR_NO_NESTED_MACRO(line.location()));
            return std::nullopt;
        }
        isNested |= firstWord(text) == ".macro";
        body.push_back(text);
    }
    log_.report(Log::ERR_EOF_INSIDE_MACRO(line.location()));
    return std::nullopt;
}

// Reports the first objection alone. A macro's own name counts as taken, so it can be defined
// again only after .purgem.
bool MacroProcessor::checkName(std::string_view name, const SourceLine &line) {
    if (name.empty())
        log_.report(Log::ERR_MACRO_NAME_EMPTY(line.location()));
    else if (name.front() == '_')
        log_.report(Log::ERR_INVALID_MACRO_NAME(line.location(), name));
    else if (preprocessor_.classifySymbolText(name) != SymbolTextClass::Free)
        log_.report(Log::ERR_DUPLICATE_MACRO_NAME(line.location(), name));
    else
        return true;
    return false;
}

std::vector<MacroParameter> MacroProcessor::parseParameters(std::string_view text) {
    std::vector<MacroParameter> parameters;
    Tokenizer tokens(text, {" ,;="});
    for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next()) {
        MacroParameter &parameter = parameters.emplace_back();
        parameter.name = token.token();
        if (token.delimiterBefore() != '=')
            continue;
        token.next();
        // An = with nothing behind it leaves the default empty. The loop has to end here, as its
        // own next() would step past the end.
        if (token == tokens.end())
            break;
        parameter.defaultValue = token.token();
    }
    return parameters;
}

// A word that is neither a parameter nor @ stays literal with its backslash, because literalBegin
// doesn't move for it. With the parameter a, "x\a.\q" becomes the text "x", parameter 0 and the
// text ".\q". The last element is a text, even if empty.
MacroBodyLine MacroProcessor::compileBodyLine(std::string_view text, const ParameterIndex &parameters) {
    MacroBodyLine line;
    size_t literalBegin = 0;
    size_t escape = text.find('\\');
    while (escape != std::string_view::npos) {
        // min turns npos into the end of the line, for a reference that nothing follows.
        size_t wordEnd = std::min(text.find_first_of(referenceDelimiters, escape + 1), text.size());
        std::string_view word = text.substr(escape + 1, wordEnd - escape - 1);
        auto parameter = parameters.find(word);
        if (word == "@" || parameter != parameters.end()) {
            line.push_back({MacroBodyLineEl::Text, 0, text.substr(literalBegin, escape - literalBegin)});
            if (word == "@")
                line.push_back({MacroBodyLineEl::ExpansionCount, 0, {}});
            else
                line.push_back({MacroBodyLineEl::Parameter, parameter->second, {}});
            literalBegin = wordEnd;
        }
        escape = text.find('\\', wordEnd);
    }
    line.push_back({MacroBodyLineEl::Text, 0, text.substr(literalBegin)});
    return line;
}

void MacroProcessor::purgeMacro(const SourceLine &line) {
    std::string_view operand = afterFirstWord(line.text());
    std::string_view name = firstWord(operand);
    if (!afterFirstWord(operand).empty())
        log_.report(Log::ERR_INVALID_PURGEM_SYNTAX(line.location()));
    else if (!definitions_.erase(name))
        log_.report(Log::ERR_MACRO_NOT_DEFINED(line.location(), name));
}

void MacroProcessor::expandCall(const SourceLine &line) {
    // The lookup can't fail: processLine calls this only after isMacroCall has found the name.
    const MacroDefinition &macro = definitions_.find(firstToken(line.text(), operandDelimiters))->second;
    ExpansionLimits &limits = preprocessor_.limits();
    // Asked before the arguments are read, since parts cost time even if they yield no text.
    if (!limits.allowMacro(preprocessor_.nesting().macros + 1, line.location()) ||
        !limits.allow(macro.partCount, line.location()))
        return;
    if (std::optional<std::vector<std::string_view>> arguments = parseArguments(macro, line))
        insertExpansion(macro, *arguments, line);
}

std::optional<std::vector<std::string_view>> MacroProcessor::parseArguments(const MacroDefinition &macro,
                                                                            const SourceLine &line) {
    std::vector<std::string_view> arguments;
    arguments.reserve(macro.parameters.size());
    for (const MacroParameter &parameter : macro.parameters)
        arguments.push_back(parameter.defaultValue);

    Tokenizer tokens(line.text(), operandDelimiters);
    TokenIterator token = tokens.begin();
    std::string_view name = token.token();
    size_t count = 0;
    for (token.next(); token != tokens.end(); token.next(), ++count) {
        if (count < arguments.size()) {
            // Only "-" keeps the default; an empty token replaces it. With the defaults 1 and 2,
            // the arguments "-" and "7" give 1 and 7.
            if (token.token() != "-")
                arguments[count] = token.token();
        } else if (count > arguments.size() || !token.token().empty()) {
            // One empty token more is what a comma at the end leaves.
            log_.report(Log::ERR_PARAMETERS_MACRO(line.location(), arguments.size(), name));
            return std::nullopt;
        }
    }
    return arguments;
}

void MacroProcessor::insertExpansion(const MacroDefinition &macro,
                                     const std::vector<std::string_view> &arguments, const SourceLine &line) {
    // A uint32_t has ten digits at most, so to_chars can't run out of room.
    char digits[16];
    std::string_view count(digits, std::to_chars(digits, std::end(digits), expansionCount_).ptr - digits);

    // The first pass only measures, with one character more per line for its line break. The lines
    // behind an .exitm count too, so the size is an upper bound for the second pass.
    size_t size = 0;
    for (const MacroBodyLine &bodyLine : macro.body) {
        for (const MacroBodyLineEl &element : bodyLine)
            size += textOf(element, arguments, count).size();
        ++size;
    }
    uint64_t bytes = size + macro.body.size() * ExpansionLimits::LineCost;
    if (!preprocessor_.limits().allow(bytes, line.location()))
        return;

    TextStore &texts = preprocessor_.texts();
    char *const begin = texts.reserve(size);
    char *end = begin;
    for (const MacroBodyLine &bodyLine : macro.body) {
        char *lineBegin = end;
        for (const MacroBodyLineEl &element : bodyLine) {
            std::string_view text = textOf(element, arguments, count);
            end = std::copy(text.begin(), text.end(), end);
        }
        // Looked for after the arguments are in, so an argument can supply the .exitm as well.
        // Setting end back drops the directive itself, which the dispatcher would report as
        // unexpected.
        if (firstWord({lineBegin, end}) == ".exitm") {
            end = lineBegin;
            break;
        }
        *end++ = '\n';
    }
    texts.keep(end - begin);
    // A call that was refused above uses up no number; the first expansion has 0.
    ++expansionCount_;

    // Every line carries the place of the call, so reports point there. The deeper nesting is what
    // lets expandCall stop a macro that calls itself.
    LineRun run{.begin = begin, .end = end, .file = line.file(), .line = line.line(), .hasOneNumber = true};
    run.nesting = preprocessor_.nesting();
    ++run.nesting.macros;
    preprocessor_.source().prepend(run);
}
