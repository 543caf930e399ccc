// The text stage before parsing: carries out includes, conditionals, macros, repeats and symbol definitions,
// and leaves the lines that the parser is to see.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/options.h"
#include "assembler/preprocessor/conditionals.h"
#include "assembler/preprocessor/macros.h"
#include "assembler/preprocessor/preprocessor_directives.h"
#include "assembler/preprocessor/symbol_definitions.h"
#include "assembler/reader/expansion_limits.h"
#include "assembler/reader/source_reader.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a text means already, and so whether a symbol or macro can have it as its name.
enum class SymbolTextClass { Free, Symbol, Macro, Register, Keyword };

class Preprocessor {
public:
    // Everything outlives the preprocessor.
    Preprocessor(Log::LogContext &log, SourceReader &reader, const AsmPlatform &platform, ObjectFile &object,
                 const AsmOptions &options);

    // The definitions of the command line; they aren't checked.
    void addDefinitions(const std::vector<SymbolDefinition> &definitions);
    // Leaves to the reader the lines for the parser.
    void run();
    // The definitions in force; after the run those of the source's end.
    const SymbolDefinitions &symbols() const { return definitions_; }

    // For the parts of the preprocessor. The lines still to come; what is put before them comes next.
    LineList &source() { return reader_.lines; }
    TextStore &texts() { return reader_.texts; }
    ExpansionLimits &limits() { return reader_.limits; }
    // Of the line being processed.
    Nesting nesting() const { return nesting_; }

    // The text with defined names replaced, good until the next call. Nothing, with a report, if it gets too
    // long.
    std::optional<std::string_view> substituteSymbols(std::string_view text, const SourceLocation &location);
    SymbolTextClass classifySymbolText(std::string_view text);

private:
    struct ScopeDeclaration {
        std::string_view name;
        std::string_view kind;
        SourceLine place;
    };

    void processLines();
    bool leavesCodeAlone() const;
    void processLine(const SourceLine &line);
    void dispatchDirective(PreprocessorDirective directive, const SourceLine &line);
    // Passes the line on to the parser, with its symbols replaced.
    void passOn(const SourceLine &line);

    void include(const SourceLine &line);
    void repeat(const SourceLine &line);
    void expandIrp(const SourceLine &line);
    // Takes the lines up to .endr. Without one the rest of the source is gone, and there is no block.
    std::optional<LineList> takeBlock();
    void repeatIrpBody(const LineList &body, std::string_view parameter, std::string_view values,
                       const SourceLocation &location);

    void defineSymbol(const SourceLine &line);
    void unsetSymbol(const SourceLine &line);
    bool checkSymbolText(std::string_view kindLabel, std::string_view text, const SourceLine &line,
                         bool isName);
    void declareScope(std::string_view kind, const SourceLine &line);
    void putScopeDeclarations();
    void printSymbol(const SourceLine &line);

    Log::LogContext &log_;
    SourceReader &reader_;
    const AsmPlatform &platform_;
    ObjectFile &object_;
    const AsmOptions &options_;

    LineList output_;
    Nesting nesting_;
    SymbolDefinitions definitions_;
    std::string substituted_;
    std::vector<ScopeDeclaration> scopeDeclarations_;
    MacroProcessor macros_;
    ConditionalProcessor conditionals_;
};
