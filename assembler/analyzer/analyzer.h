// Checks the code of one source file cycle by cycle: whether instructions need the same resource at the same
// time, or write the same register. The code is followed while it is assembled.
#pragma once

#include "assembler/analyzer/analyzer_table.h"
#include "assembler/analyzer/conflict_reports.h"
#include "assembler/analyzer/cycle_table.h"
#include "assembler/analyzer/instruction_resolver.h"
#include "assembler/analyzer/resource_registry.h"
#include "assembler/messages/log_context.h"
#include "assembler/text/operands.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

struct AnalyzedInstruction {
    SourceLine source;
    int32_t entryIndex; // of its mnemonic in the AnalyzerTable; -1 if that has none
    bool isForVectorUnit;
    std::span<const Operand> operands;
};

struct AnalyzedBundle {
    std::span<const AnalyzedInstruction> instructions;
    uint64_t classFlags;  // of all of them
    uint16_t laneMask;    // what their operands leave of the lanes
    int32_t repeats;      // how many times it runs
    int32_t inDelaySlots; // how many of these, from the first on, are in the delay slots of a branch
};

class Analyzer {
public:
    // The chip and the file's log must outlive the analyzer. The log tells what is worth finding: nothing
    // once it has an error, and no warnings that its switches hide.
    Analyzer(const ChipVersion &chip, std::optional<int32_t> forceLoadDelay, const Log::LogContext &log);

    const AnalyzerTable &table() const { return table_; }

    void addBundle(const AnalyzedBundle &bundle);
    void addNops(int64_t cycles);

    // Reports what was found; for files without errors.
    void run(Log::LogContext &log) const;

private:
    uint8_t runBundle(const AnalyzedBundle &bundle, bool isInDelaySlots);
    int32_t findPeriod() const;
    // Returns whether the instruction is in nobody's way.
    bool addInstruction(const AnalyzedInstruction &instruction, const InstructionRecord &record);
    void startCycle(int64_t cycle);

    const ChipVersion &chip_;
    const Log::LogContext &log_;
    AnalyzerTable table_;
    ResourceRegistry registry_;
    InstructionResolver resolver_;
    CycleTable cycles_;
    ConflictReports reports_;
    bool isOff_ = false; // for the rest of the file, and nothing is reported
    int64_t cycle_ = 0;
    bool accumulatesNow_ = false;    // an instruction in this cycle writes an accumulator
    bool accumulatedBefore_ = false; // one in the cycle before did
    std::vector<uint8_t> passes_;    // of the bundle that is repeated: what was in conflict
    ResolvedInstruction resolved_;
    ScheduledInstruction scheduled_;
};
