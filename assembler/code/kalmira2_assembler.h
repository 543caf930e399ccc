// Turns code lines into bundles and appends their bytes to the current section. One for each source file.
#pragma once

#include "assembler/analyzer/analyzer.h"
#include "assembler/chips/platform.h"
#include "assembler/code/aliases.h"
#include "assembler/code/bundle_writer.h"
#include "assembler/code/cycle_counters.h"
#include "assembler/code/label_definitions.h"
#include "assembler/code/operand_encoder.h"
#include "assembler/code/operation_table.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/options.h"
#include "assembler/text/line_list.h"

#include <cstdint>
#include <string_view>
#include <vector>

// What stood between two code lines.
enum class Interruption { None, Label, Directive };

class Kalmira2Assembler {
public:
    // The analyzer is null when the run has none. Everything else outlives the assembler.
    Kalmira2Assembler(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object,
                      SectionState &section, Analyzer *analyzer, const AsmOptions &options);

    // One code line or label. The lines that follow it tell whether its bundle has to end on a boundary.
    void assembleCodeLine(const SourceLine &line, const LineList &following, bool listing);
    // Closes the pending bundle and writes it. The parser does this before every directive.
    void assembleBundle();
    // Gives the current section the alignment that its contents asked for.
    void leaveSection();
    // The same at the end of the file, where what waited for labels is filled in.
    void finish();

    void addAlias(std::string_view target, std::string_view name, const SourceLine &line) {
        aliases_.add(target, name, line);
    }
    void reportUnusedAliases();

    void setInterruption(Interruption what) { interruption_ = what; }
    // A change of section, or a block directive: the delay slots of the last branch are no longer counted.
    void cancelBranchSize() { writer_.cancelBranchSize(); }
    // Whether a ".Lfunc_end" label was defined since this was last asked.
    bool takeFunctionEnd() { return labels_.takeFunctionEnd(); }

    static bool isPipeSeparator(std::string_view text) { return text.starts_with("||"); }

private:
    // The instructions that run in one cycle, as long as lines are added to them.
    struct PendingBundle {
        void add(const Operation &operation, const SourceLine &source, std::string_view operandText);
        void clear();

        std::vector<ParsedInstruction> instructions;
        uint64_t classFlags = 0; // of all of them
        uint32_t latency = 0;    // of the slowest
        int32_t repeats = 1;     // how many times the bundle runs
        bool endsOnBoundary = false;
    };

    bool splitIntoPipes(const SourceLine &line, bool listing);
    bool assembleInstruction(const SourceLine &instruction, std::string_view listedPipe, bool listing);
    void warnOf(const Operation &operation, const SourceLocation &location);
    void scanAheadForAlignment(const LineList &following);
    void defineLabel(const SourceLine &line);

    void encodeInstructions();
    void analyze(const Bundle &bundle);
    void updateLatencyCounters();
    void assembleNopBundle(const ParsedInstruction &nop);
    void emitNops(const SourceLocation &location, int64_t count);
    void emitNopRun(const SourceLocation &location, uint32_t cycles, bool isLast);
    void emitSingleNop(const SourceLocation &location, bool isLast);
    // Only the last bundle that the pending one makes can have to end on a boundary.
    void emitBundle(const Bundle &bundle, bool isLast);

    Log::LogContext &log_;
    const AsmPlatform &platform_;
    ObjectFile &object_;
    SectionState &section_;
    Analyzer *analyzer_; // null if the run has none
    const AsmOptions &options_;

    OperationTable operations_;
    OperandEncoder encoder_;
    BundleWriter writer_;
    CycleCounters counters_;
    Aliases aliases_;
    LabelDefinitions labels_;
    PendingBundle pending_;
    std::vector<std::string_view> pipes_;       // of the line that is being split
    std::vector<AnalyzedInstruction> analyzed_; // of the bundle that is being closed

    uint32_t alignment_; // what bundles in front of a label end on
    Interruption interruption_ = Interruption::None;
};
