// The preprocessor's directives that put lines into the source: .include, .rept and .irp.
#include "assembler/preprocessor/preprocessor.h"
#include "assembler/text/expressions.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

namespace {

// What the lines count towards the limit of generated text.
uint64_t sizeOf(const LineList &lines) {
    // Lines of 3 and 5 characters count 8 + 2 * LineCost.
    uint64_t size = 0;
    for (const SourceLine &line : lines)
        size += line.text().size() + ExpansionLimits::LineCost;
    return size;
}

} // namespace

void Preprocessor::include(const SourceLine &line) {
    SourceLocation location = line.location();
    std::string_view name = afterFirstWord(line.text());
    if (name.empty()) {
        log_.report(Log::ERR_INVALID_INCLUDE_FILE_NAME(location));
        return;
    }
    // A quote still in front after this has no partner. That is reported, but the name is looked
    // up all the same.
    name = unquote(name);
    if (name.starts_with('"'))
        log_.report(Log::ERR_INVALID_INCLUDE_QUOTES(location));
    Nesting nesting = nesting_;
    // Asked before the search, so that a refused include doesn't touch the file system.
    if (limits().isSpent() || !limits().allowInclude(nesting.includes + 1, location))
        return;
    std::optional<std::string> path = findIncludeFile(name, options_.includePaths, line.file());
    if (!path) {
        log_.report(Log::ERR_FILEERR_FILE_NOT_FOUND(location, name));
        // A failed search counts as well, or a missing file could be asked for again and again at
        // no cost.
        limits().allow(ExpansionLimits::fileCost(name), location);
        return;
    }
    // The lines read carry the greater depth, by which allowInclude stops a file that includes
    // itself.
    ++nesting.includes;
    LineList included = reader_.readIncluded(*path, nesting, location);
    source().prepend(included);
    object_.asmFileTable.addDebugFile(stripDotSlash(directoryOf(*path)), fileNameOf(*path));
}

// Only lines that don't begin with a point can be in a block, so blocks don't nest. Any directive
// but .endr clears the source, which ends the loop and gives the caller the same result as a
// missing .endr. Macro calls are kept as they are and expanded once the copies are processed.
std::optional<LineList> Preprocessor::takeBlock() {
    LineList body(nesting_);
    while (!source().empty()) {
        SourceLine line = source().takeFront();
        std::string_view text = line.text();
        if (!text.starts_with('.')) {
            body.append(line);
        } else if (preprocessorDirectiveIndex(directiveWord(text)) == PreprocessorDirective::EndRepeat) {
            return body;
        } else {
            source().clear();
        }
    }
    return std::nullopt;
}

void Preprocessor::repeat(const SourceLine &line) {
    SourceLocation location = line.location();
    // Taken before the count is looked at, so that a wrong count doesn't leave the body and its
    // .endr in the source.
    std::optional<LineList> body = takeBlock();
    if (!body) {
        log_.report(Log::ERR_NO_ENDR_FOR_REPEAT(location));
        return;
    }
    std::string_view countText = trimLeft(afterFirstToken(line.text(), operandDelimiters));
    if (countText.empty()) {
        log_.report(Log::ERR_INVALID_SYNTAX_SYMBOL(location));
        return;
    }
    if (!limits().allowItemsOf(countText, location))
        return;
    int32_t count = 0;
    if (!evaluateExpression(log_, countText, count, location) || count < 0) {
        log_.report(Log::ERR_INVALID_REPEAT_SPECIFIER(location));
        return;
    }
    // The first copy stands for the body itself and is free: 4 repeats of a body of size 30 count
    // 3 * 30 = 90. The test for more than 1 also keeps a count of 0 from turning into a huge
    // unsigned factor.
    if (count > 1 && !limits().allow((count - 1) * sizeOf(*body), location))
        return;
    // An empty body costs nothing above, so a huge count would get this far; the second condition
    // ends the loop at once. The copies are alike, so it doesn't matter that each goes in front of
    // the one before.
    for (; count > 0 && !body->empty(); --count)
        source().prepend(*body);
}

void Preprocessor::expandIrp(const SourceLine &line) {
    SourceLocation location = line.location();
    // As in repeat, the block leaves the source before the operands are checked.
    std::optional<LineList> body = takeBlock();
    if (!body) {
        log_.report(Log::ERR_NO_ENDR_FOR_IRP(location));
        return;
    }
    std::string_view operands = afterFirstToken(line.text(), operandDelimiters);
    std::string_view parameter = firstToken(operands, operandDelimiters);
    std::string_view values = trim(afterFirstToken(operands, operandDelimiters));
    if (parameter.empty())
        log_.report(Log::ERR_INVALID_SYNTAX_SYMBOL(location));
    else if (values.empty())
        log_.report(Log::ERR_INVALID_SYNTAX_VALUE_SYMBOL(location));
    else
        repeatIrpBody(*body, parameter, values, location);
}

// Each line of the body stands once for every value before the next line comes.
void Preprocessor::repeatIrpBody(const LineList &body, std::string_view parameter, std::string_view values,
                                 const SourceLocation &location) {
    // Searched for as plain text, whatever follows it: with the parameter x and the value 1, "\xy"
    // becomes "1y". compileBodyLine, in contrast, compares whole words.
    std::string pattern("\\");
    pattern += parameter;
    Tokenizer tokens(values, {" ,"});
    LineList expanded(nesting_);
    std::vector<std::string_view> parts; // of the line, between the uses of the parameter
    for (const SourceLine &line : body) {
        parts.clear();
        size_t position = 0;
        for (size_t found; (found = line.text().find(pattern, position)) != std::string_view::npos;
             position = found + pattern.size())
            parts.push_back(line.text().substr(position, found - position));
        const std::string_view last = line.text().substr(position);
        // Gives the exact length of a line before it is built. "mov \x, \x" has 10 characters and
        // two uses of 2, which leaves 6; with the value r10 the line takes 6 + 2 * 3 = 12.
        const size_t sizeOfParts = line.text().size() - parts.size() * pattern.size();
        for (TokenIterator value = tokens.begin(); value != tokens.end(); value.next()) {
            const size_t size = sizeOfParts + parts.size() * value.token().size();
            // Asked for each line before its text is made. On refusal the lines made so far are
            // dropped, and none gets into the source.
            if (!limits().allow(size + ExpansionLimits::LineCost, location))
                return;
            std::string text;
            text.reserve(size);
            // Each part ends where a use of the parameter was, so the value follows each of them,
            // and last closes the line.
            for (std::string_view part : parts)
                text.append(part).append(value.token());
            expanded.append(line.withText(texts().addLine(text.append(last))));
        }
    }
    // Put in as one list at the end, which keeps the order: "a \x" and "b \x" with 1 and 2 give a
    // 1, a 2, b 1, b 2.
    source().prepend(expanded);
}
