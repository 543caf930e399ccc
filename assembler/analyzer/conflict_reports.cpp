#include "assembler/analyzer/conflict_reports.h"

#include "assembler/analyzer/vector_elements.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <string_view>

namespace {

std::string conflictText(std::string_view resource, std::string_view verb, std::string_view mnemonic,
                         uint32_t line) {
    std::string text = "\n ";
    text.append(resource).append(" is already ").append(verb).append(" at this cycle by ").append(mnemonic);
    return text + " at line " + std::to_string(line);
}

} // namespace

void ConflictReports::add(const InstructionRecord &current, std::span<const Operand> operands,
                          const Conflict &conflict) {
    // Instructions that touch different lanes don't meet.
    if ((conflict.earlier.laneMask & current.laneMask) == 0)
        return;
    const auto earlierPasses = std::span(findings_).subspan(firstOfBundle_, firstOfPass_ - firstOfBundle_);
    if (std::ranges::any_of(earlierPasses, [&](const Finding &known) {
            return known.current == current && known.conflict == conflict;
        }))
        return;
    Finding &finding = findings_.emplace_back(Finding{current, conflict, {}});
    if (!conflict.earlier.isUnresolved)
        return;
    for (const Operand &operand : operands) {
        std::string text = upperCase(operand.text());
        if (!registry_.groupOf(registry_.resourceId(text)))
            finding.wrongOperands.push_back(std::move(text));
    }
}

void ConflictReports::write(Log::LogContext &log) const {
    for (const Finding &finding : findings_)
        report(log, finding);
}

void ConflictReports::report(Log::LogContext &log, const Finding &finding) const {
    const InstructionRecord &current = finding.current;
    const InstructionRecord &earlier = finding.conflict.earlier;
    const std::string_view mnemonic = table_[current.entryIndex].mnemonic();
    const bool mayBeMeant = registry_.isConditionCode(finding.conflict.resource) ||
                            (earlier.isPredicated && current.isPredicated) ||
                            earlier.isInDelaySlots != current.isInDelaySlots;
    if (mayBeMeant)
        log.reportOnce(Log::WARN_INSTRUCTION_MAY_BE_CONFLICTING(current.location(), mnemonic,
                                                                describe(finding.conflict)));
    else if (!finding.wrongOperands.empty())
        for (const std::string &operand : finding.wrongOperands)
            log.report(Log::ERR_INVALID_REGISTER_PARAM(earlier.location(), operand,
                                                       table_[earlier.entryIndex].mnemonic()));
    else if (earlier.isUnresolved || current.isUnresolved)
        reportFormat(log, earlier.isUnresolved ? earlier : current);
    else
        log.reportOnce(
            Log::ERR_INSTRUCTION_IS_CONFLICTING(current.location(), mnemonic, describe(finding.conflict)));
}

void ConflictReports::reportFormat(Log::LogContext &log, const InstructionRecord &instruction) const {
    const tables::AnalyzerEntry &entry = table_[instruction.entryIndex];
    log.report(Log::ERR_WRONG_INSTRUCTION_FORMAT(instruction.location(), entry.mnemonic(), entry.format()));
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
