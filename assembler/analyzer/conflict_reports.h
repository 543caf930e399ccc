// What the analysis found, kept until the end of the file: how a conflict is told depends on whether the
// operands of its instructions fit their timings, anywhere in the file.
#pragma once

#include "assembler/analyzer/analyzer_table.h"
#include "assembler/analyzer/cycle_table.h"
#include "assembler/analyzer/resource_registry.h"
#include "assembler/messages/log_context.h"
#include "assembler/text/operands.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

class ConflictReports {
public:
    ConflictReports(const ChipVersion &chip, const AnalyzerTable &table, const ResourceRegistry &registry)
        : chip_(chip), table_(table), registry_(registry) {}

    void beginBundle() { firstOfBundle_ = findings_.size(); }
    // The instruction whose conflicts follow.
    void begin(const InstructionRecord &current, std::span<const Operand> operands);
    void addConflict(const Conflict &conflict);
    // An instruction that left a use open. If it counts as unresolved at the end of the file, it is in
    // conflict; of several, only the first one is.
    void addOpenUse(const InstructionRecord &earlier);

    // The instruction's operands fit no format of its mnemonic.
    void addUnresolved(const InstructionRecord &instruction);

    void write(Log::LogContext &log) const;

private:
    struct Current {
        explicit Current(const InstructionRecord &instruction) : instruction(instruction) {}

        InstructionRecord instruction;
        std::vector<std::string> operands; // in upper case; the source itself may be gone by then
    };
    struct Finding {
        size_t current; // in currents_
        Conflict conflict;
        bool isOpenUse;
    };

    void add(const Conflict &conflict, bool isOpenUse);

    void report(Log::LogContext &log, const Current &current, const Conflict &conflict) const;
    std::string describe(const Conflict &conflict) const;
    void reportEarlierFormat(Log::LogContext &log, const Current &current,
                             const InstructionRecord &earlier) const;
    void reportCurrentFormat(Log::LogContext &log, const InstructionRecord &current,
                             std::string_view text) const;
    bool isUnresolved(const InstructionRecord &instruction) const {
        return unresolvedMnemonics_.contains(table_[instruction.entryIndex].mnemonic());
    }

    const ChipVersion &chip_;
    const AnalyzerTable &table_;
    const ResourceRegistry &registry_;
    std::vector<Current> currents_;
    std::vector<Finding> findings_;
    size_t firstOfBundle_ = 0; // in findings_
    std::vector<InstructionRecord> unresolved_;
    std::unordered_set<std::string_view> unresolvedMnemonics_;
};
