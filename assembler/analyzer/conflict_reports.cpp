#include "assembler/analyzer/conflict_reports.h"

#include "assembler/analyzer/vector_elements.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

std::string conflictText(std::string_view resource, std::string_view verb, std::string_view mnemonic,
                         uint32_t line) {
    std::string text = "\n ";
    text.append(resource).append(" is already ").append(verb).append(" at this cycle by ").append(mnemonic);
    return text + " at line " + std::to_string(line);
}

bool isSamePlace(const InstructionRecord &left, const InstructionRecord &right) {
    return left.line == right.line && left.file == right.file;
}

} // namespace

void ConflictReports::begin(const InstructionRecord &current, std::span<const Operand> operands) {
    std::vector<std::string> &texts = currents_.emplace_back(current).operands;
    for (const Operand &operand : operands) {
        std::string &text = texts.emplace_back(operand.text());
        std::ranges::transform(text, text.begin(), toUpper);
    }
}

void ConflictReports::addConflict(const Conflict &conflict) {
    // Instructions that touch different lanes don't meet.
    if (conflict.earlier.laneMask & currents_.back().instruction.laneMask)
        add(conflict, false);
}

void ConflictReports::addOpenUse(const InstructionRecord &earlier) {
    add({earlier, CycleTable::OpenResource}, true);
}

// A repeated bundle finds the same in each pass. Once is enough.
void ConflictReports::add(const Conflict &conflict, bool isOpenUse) {
    const size_t current = currents_.size() - 1;
    for (size_t i = firstOfBundle_; i < findings_.size(); ++i) {
        const Finding &known = findings_[i];
        if (known.current != current && known.conflict == conflict && known.isOpenUse == isOpenUse &&
            currents_[known.current].instruction == currents_[current].instruction)
            return;
    }
    findings_.push_back({current, conflict, isOpenUse});
}

void ConflictReports::addUnresolved(const InstructionRecord &instruction) {
    unresolved_.push_back(instruction);
    unresolvedMnemonics_.insert(table_[instruction.entryIndex].mnemonic());
}

void ConflictReports::write(Log::LogContext &log) const {
    size_t reportedOpenUse = currents_.size();
    for (const Finding &finding : findings_) {
        const Current &current = currents_[finding.current];
        if (finding.isOpenUse) {
            if (finding.current == reportedOpenUse || !isUnresolved(finding.conflict.earlier))
                continue;
            reportedOpenUse = finding.current;
            if ((finding.conflict.earlier.laneMask & current.instruction.laneMask) == 0)
                continue;
        }
        report(log, current, finding.conflict);
    }
}

void ConflictReports::report(Log::LogContext &log, const Current &current, const Conflict &conflict) const {
    const InstructionRecord &instruction = current.instruction;
    const InstructionRecord &earlier = conflict.earlier;
    const std::string text = describe(conflict);
    const SourceLocation location = instruction.location();
    const std::string_view mnemonic = table_[instruction.entryIndex].mnemonic();
    const bool mayBeMeant = registry_.isConditionCode(conflict.resource) ||
                            (earlier.isPredicated && instruction.isPredicated) ||
                            earlier.isInDelaySlots != instruction.isInDelaySlots;
    if (mayBeMeant)
        log.reportOnce(Log::WARN_INSTRUCTION_MAY_BE_CONFLICTING(location, mnemonic, text));
    else if (isUnresolved(earlier))
        reportEarlierFormat(log, current, earlier);
    else if (isUnresolved(instruction))
        reportCurrentFormat(log, instruction, text);
    else
        log.reportOnce(Log::ERR_INSTRUCTION_IS_CONFLICTING(location, mnemonic, text));
}

std::string ConflictReports::describe(const Conflict &conflict) const {
    const std::string_view mnemonic = table_[conflict.earlier.entryIndex].mnemonic();
    const uint32_t line = conflict.earlier.line;
    if (registry_.ids().shared.contains(conflict.resource))
        return conflictText("A shared resource", "used", mnemonic, line);
    std::string resource = registry_.resourceName(conflict.resource);
    if (resource.starts_with('V') && !chip_.isFirstGeneration())
        resource = VectorElements(mnemonic, registry_.ids().bytesPerPart).toElementIndex(std::move(resource));
    return conflictText(resource, registry_.isWritten(conflict.resource) ? "written" : "used", mnemonic,
                        line);
}

// The earlier instruction is the one whose operands don't fit.
void ConflictReports::reportEarlierFormat(Log::LogContext &log, const Current &current,
                                          const InstructionRecord &earlier) const {
    const SourceLocation location = earlier.location();
    const std::string_view mnemonic = table_[earlier.entryIndex].mnemonic();
    for (const InstructionRecord &entry : unresolved_) {
        if (!isSamePlace(entry, earlier) || table_[entry.entryIndex].mnemonic() != mnemonic)
            continue;
        bool areRegisters = true;
        for (const std::string &operand : current.operands) {
            if (registry_.groupOf(registry_.resourceId(operand)))
                continue;
            areRegisters = false;
            log.report(Log::ERR_INVALID_REGISTER_PARAM(location, operand, mnemonic));
        }
        if (areRegisters)
            log.report(
                Log::ERR_WRONG_INSTRUCTION_FORMAT(location, mnemonic, table_[entry.entryIndex].format()));
    }
}

void ConflictReports::reportCurrentFormat(Log::LogContext &log, const InstructionRecord &current,
                                          std::string_view text) const {
    const SourceLocation location = current.location();
    const std::string_view mnemonic = table_[current.entryIndex].mnemonic();
    for (const InstructionRecord &entry : unresolved_) {
        if (isSamePlace(entry, current) && table_[entry.entryIndex].mnemonic() == mnemonic)
            log.report(
                Log::ERR_WRONG_INSTRUCTION_FORMAT(location, mnemonic, table_[entry.entryIndex].format()));
        else
            log.reportOnce(Log::ERR_INSTRUCTION_IS_CONFLICTING(location, mnemonic, text));
    }
}
