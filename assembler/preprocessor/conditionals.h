// Conditional assembly: which lines between .if and .endif stay in the source.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/preprocessor/preprocessor_directives.h"
#include "assembler/text/source_line.h"

#include <string_view>
#include <vector>

class Preprocessor;

class ConditionalProcessor {
public:
    ConditionalProcessor(Log::LogContext &log, Preprocessor &preprocessor)
        : log_(log), preprocessor_(preprocessor) {}

    bool isInside() const { return !levels_.empty(); }
    // Whether the next line is to be assembled.
    bool isAssembling() const { return levels_.empty() || levels_.back().isAssembling(); }

    // Carries out a conditional directive. Its body begins at the location given.
    void handleDirective(PreprocessorDirective directive, const SourceLine &line, const SourceLocation &body);
    // Reports the conditionals still open at the end of the source. The file is that of the last line to be
    // assembled; empty if there is none.
    void finish(std::string_view lastFile);

private:
    // From an opening directive to its .endif.
    struct Level {
        SourceLocation body;
        bool parentActive = false; // the conditional itself is being assembled
        bool active = false;       // the current branch was chosen
        bool branchTaken = false;  // some branch was
        bool elseSeen = false;

        bool isAssembling() const { return parentActive && active; }
    };

    void handleElse(const SourceLine &line);
    void handleElseIf(const SourceLine &line);
    void handleEndIf(const SourceLine &line);

    bool test(PreprocessorDirective directive, const SourceLine &line);
    bool evaluateCondition(PreprocessorDirective directive, const SourceLine &line);
    bool testDefined(bool negate, const SourceLine &line);
    bool compareStrings(bool negate, const SourceLine &line);

    Log::LogContext &log_;
    Preprocessor &preprocessor_;
    std::vector<Level> levels_;
};
