/*
 * Takes lines off the front of the reader's list, carries out directives and macro calls, and
 * gathers what is left for the parser in output_, which run() finally hands back to the reader.
 * Includes, repeats and expansions put their lines at the front of the same list, so one loop
 * handles them all. Symbols are replaced only when a line is passed on. The reader's limits are
 * shared by all steps, and once they are spent the run ends without output.
 */
#include "assembler/preprocessor/preprocessor.h"

#include "assembler/text/tokens.h"

#include <algorithm>

using enum PreprocessorDirective;

// macros_ and conditionals_ get this object before it is complete; their constructors only store
// the reference and mustn't use it.
Preprocessor::Preprocessor(Log::LogContext &log, SourceReader &reader, const AsmPlatform &platform,
                           ObjectFile &object, const AsmOptions &options)
    : log_(log), reader_(reader), platform_(platform), object_(object), options_(options),
      macros_(log, *this), conditionals_(log, *this) {}

void Preprocessor::addDefinitions(const std::vector<SymbolDefinition> &definitions) {
    for (const SymbolDefinition &definition : definitions) {
        if (definition.name.empty())
            continue;
        // A value becomes part of lines, so it can't hold the end of one.
        std::string value = definition.value;
        std::replace(value.begin(), value.end(), '\n', ' ');
        definitions_.add(definition.name, texts().addLine(value));
    }
}

void Preprocessor::run() {
    processLines();
    // With the limits spent, output_ is incomplete. It isn't handed over, and clearing the source
    // leaves the parser no lines at all.
    if (limits().isSpent()) {
        source().clear();
        return;
    }
    // This comes before the scope declarations are put in, as they would give an empty output a
    // last file.
    if (conditionals_.isInside())
        conditionals_.finish(output_.empty() ? InternedString() : output_.lastFile());
    putScopeDeclarations();
    reader_.lines = std::move(output_);
}

void Preprocessor::processLines() {
    while (!source().empty() && !limits().isSpent()) {
        // A shortcut past line-by-line work. It is decided anew each time round, since any
        // directive may open a conditional or define a macro or symbol. It may empty the source,
        // hence the second test.
        if (leavesCodeAlone())
            source().moveCodeTo(output_);
        if (source().empty())
            continue;
        // Read before the line is taken, as afterwards another run may be in front.
        nesting_ = source().frontRun().nesting;
        const SourceLine line = source().takeFront();
        processLine(line);
    }
}

// Whether lines that aren't directives go on to the parser as they are.
bool Preprocessor::leavesCodeAlone() const {
    return !conditionals_.isInside() && !macros_.hasDefinitions() && definitions_.empty();
}

void Preprocessor::processLine(const SourceLine &line) {
    std::string_view text = line.text();
    if (conditionals_.isInside()) {
        // Conditional directives are heeded even in a branch left out, or a nested .endif would
        // close the wrong level. Other lines there are dropped unread, a .macro or .include among
        // them.
        PreprocessorDirective directive = preprocessorDirectiveIndex(directiveWord(text));
        if (isConditionalDirective(directive))
            return dispatchDirective(directive, line);
        if (!conditionals_.isAssembling())
            return;
    }
    if (isDirective(text))
        dispatchDirective(preprocessorDirectiveIndex(directiveWord(text)), line);
    else if (macros_.isMacroCall(line))
        macros_.expandCall(line);
    else
        passOn(line);
}

// An .endr, .endm or .exitm that belongs to a block or macro is taken out by takeBlock, takeBody
// or insertExpansion, so one that arrives here is reported.
void Preprocessor::dispatchDirective(PreprocessorDirective directive, const SourceLine &line) {
    switch (directive) {
    case End:
        // Drops all lines to come, those of the including files too; the output so far stays.
        source().clear();
        break;
    case EndRepeat:
        log_.report(Log::ERR_UNEXPECTED_ENDR(line.location()));
        break;
    case EndMacro:
        log_.report(Log::ERR_UNEXPECTED_ENDM(line.location()));
        break;
    case ExitMacro:
        log_.report(Log::ERR_UNEXPECTED_EXITM(line.location()));
        break;
    case Set:
        defineSymbol(line);
        break;
    case Unset:
        unsetSymbol(line);
        break;
    case UnsetAll:
        definitions_.clear();
        break;
    case Include:
        include(line);
        break;
    case Repeat:
        repeat(line);
        break;
    case Irp:
        expandIrp(line);
        break;
    case Macro:
        macros_.defineMacro(line);
        break;
    case PurgeMacro:
        macros_.purgeMacro(line);
        break;
    case Global:
        declareScope("global", line);
        break;
    case Local:
        declareScope("local", line);
        break;
    case Print:
        printSymbol(line);
        break;
    case Ignored:
        break;
    case None:
        if (line.text() == ".")
            log_.report(Log::ERR_INVALID_PREPREOCESSOR_DIRECTIVE(line.location()));
        else
            passOn(line);
        break;
    // Only the conditional directives are left for this case. A level begins at the next line, or
    // at the directive itself if nothing follows.
    default: {
        SourceLocation body = source().empty() ? line.location() : (*source().begin()).location();
        conditionals_.handleDirective(directive, line, body);
        break;
    }
    }
}

void Preprocessor::passOn(const SourceLine &line) {
    std::optional<std::string_view> text = substituteSymbols(line.text(), line.location());
    if (!text)
        return;
    // The same address means that nothing was replaced, and the line goes on without a copy.
    // Otherwise the text lies in a buffer that the next substitution overwrites, so it has to be
    // stored.
    if (text->data() == line.text().data())
        output_.append(line);
    else
        output_.append(line.withText(texts().addLine(*text)));
}

std::optional<std::string_view> Preprocessor::substituteSymbols(std::string_view text,
                                                                const SourceLocation &location) {
    // A big source may use symbols as often as it likes: only what goes beyond its own text counts.
    SymbolDefinitions::Effort effort{limits().left()};
    std::optional<std::string_view> result = definitions_.substitute(text, substituted_, effort);
    // The effort is known only afterwards. Lines that spent nothing leave the limits untouched.
    if (effort.spent != 0 && !limits().allow(effort.spent, location)) {
        substituted_ = {}; // it may be huge
        return std::nullopt;
    }
    return result;
}
