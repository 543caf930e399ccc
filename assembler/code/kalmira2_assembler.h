// Turns code lines into bundles and appends their bytes to the current section. One for each source file.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/options.h"
#include "assembler/text/line_list.h"

#include <memory>

class Analyzer;

// Alignment and kind of the current section, shared by the parser and the assembler.
struct SectionState {
    uint32_t alignment = 0; // in bytes
    uint32_t kind = NoSection;
};

// What stood between two code lines.
enum class Interruption { None, Label, Directive };

class Kalmira2Assembler {
public:
    // The analyzer is null when the run has none. Everything else outlives the assembler.
    Kalmira2Assembler(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object,
                      SectionState &section, Analyzer *analyzer, const AsmOptions &options);
    ~Kalmira2Assembler();

    // One code line or label. The lines that follow it tell whether its bundle has to end on a boundary.
    void assembleCodeLine(const SourceLine &line, const LineList &following, bool listing);
    // Closes the pending bundle and writes it. The parser does this before every directive.
    void assembleBundle();
    // Gives the current section the alignment that its contents asked for.
    void leaveSection();
    // The same at the end of the file, where what waited for labels is filled in.
    void finish();

    void addAlias(std::string_view target, std::string_view name, const SourceLine &line);
    void reportUnusedAliases();

    void setInterruption(Interruption what);
    // A change of section, or a block directive: the delay slots of the last branch are no longer counted.
    void cancelBranchSize();
    // Whether a ".Lfunc_end" label was defined since this was last asked.
    bool takeFunctionEnd();

    static bool isPipeSeparator(std::string_view text) { return text.starts_with("||"); }

private:
    struct State;
    std::unique_ptr<State> state_;
};
