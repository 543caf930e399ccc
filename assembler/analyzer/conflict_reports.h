// What the analysis found, kept until the end of the file: it is told only if the file has no other errors.
#pragma once

#include "assembler/analyzer/analyzer_table.h"
#include "assembler/analyzer/cycle_table.h"
#include "assembler/analyzer/resource_registry.h"
#include "assembler/messages/log_context.h"
#include "assembler/text/operands.h"

#include <cstddef>
#include <span>
#include <string>
#include <vector>

class ConflictReports {
public:
    // Conflicts that may be meant are a warning, and kept only if that is shown.
    ConflictReports(const ChipVersion &chip, const AnalyzerTable &table, const ResourceRegistry &registry,
                    bool showsWarnings)
        : chip_(chip), table_(table), registry_(registry), showsWarnings_(showsWarnings) {}

    // A bundle runs in one or more passes, which find much the same. Once is enough.
    void beginBundle() { firstOfBundle_ = findings_.size(); }
    void beginPass() { firstOfPass_ = findings_.size(); }
    void add(const InstructionRecord &current, std::span<const Operand> operands, const Conflict &conflict);

    void write(Log::LogContext &log) const;

private:
    struct Finding {
        InstructionRecord current;
        Conflict conflict;
        // Of the current instruction, if the earlier one is unresolved.
        std::vector<std::string> wrongOperands;
    };

    bool mayBeMeant(const InstructionRecord &current, const Conflict &conflict) const;
    int32_t countedPieces(const Finding &finding) const;
    void reportConflict(Log::LogContext &log, const Finding &finding, const ResourceRange &piece) const;
    void reportFormat(Log::LogContext &log, const InstructionRecord &instruction) const;
    std::string describe(const InstructionRecord &earlier, const ResourceRange &piece) const;
    std::string elementName(const InstructionRecord &earlier, const ResourceRange &piece) const;

    const ChipVersion &chip_;
    const AnalyzerTable &table_;
    const ResourceRegistry &registry_;
    bool showsWarnings_;
    std::vector<Finding> findings_;
    size_t firstOfBundle_ = 0; // in findings_
    size_t firstOfPass_ = 0;
};
