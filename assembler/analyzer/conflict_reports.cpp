/*
 * Collects conflicts during the analysis and turns them into messages afterwards. The caller marks
 * a bundle with beginBundle() and then each of its passes with beginPass(); add() relies on that
 * order to recognize what an earlier pass has found. Later write() cuts the resources of each
 * finding into pieces, and reportConflict() picks the message for a piece. Findings hold copies of
 * the instruction records, so they don't depend on what the cycle table still remembers.
 */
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
    if (!showsWarnings_ && mayBeMeant(current, conflict))
        return;
    // The span runs from the first finding of the bundle to the first of this pass, so equal
    // conflicts within one pass are both kept. If firstOfPass_ were below firstOfBundle_, the
    // length would wrap around to a huge number.
    const auto earlierPasses = std::span(findings_).subspan(firstOfBundle_, firstOfPass_ - firstOfBundle_);
    if (std::ranges::any_of(earlierPasses, [&](const Finding &known) {
            return known.current == current && known.conflict == conflict;
        }))
        return;
    Finding &finding = findings_.emplace_back(Finding{current, conflict, {}});
    if (!conflict.earlier.isUnresolved)
        return;
    // Operands that belong to no register group are noted. Their texts are copied, because the
    // span is the caller's and the messages are written later.
    for (const Operand &operand : operands) {
        std::string text = upperCase(operand.text());
        if (!registry_.groupOf(registry_.resourceId(text)))
            finding.wrongOperands.push_back(std::move(text));
    }
}

void ConflictReports::write(Log::LogContext &log) const {
    for (const Finding &finding : findings_) {
        // Whole vector registers are told in 16 pieces: one for each byte or word.
        const ResourceRange &resources = finding.conflict.resources;
        const bool isVector = registry_.ids().vectorGroup.contains(resources.lo);
        // With 64 parts in a register a piece has 4 of them. Below 16 parts the division gives 0,
        // and the lower limit of 1 keeps the loop moving.
        const int32_t piece = isVector ? std::max(registry_.ids().partsPerVector / 16, 1) : 1;
        // With 32 parts in a register a piece has 2, so 4 counted pieces from resource 100 on end
        // at 107. For less than a whole register the count is the full width of the range, and hi
        // sets the end.
        const int32_t last = std::min(resources.hi, resources.lo + piece * countedPieces(finding) - 1);
        for (int32_t id = resources.lo; id <= last; id += piece)
            reportConflict(log, finding, {id, std::min(id + piece - 1, last)});
    }
}

// Timings can count less of a whole vector register than is written. Then only that much is told.
int32_t ConflictReports::countedPieces(const Finding &finding) const {
    const ResourceRange &resources = finding.conflict.resources;
    const bool isWholeRegister = registry_.ids().vectorGroup.contains(resources.lo) &&
                                 resources.hi - resources.lo + 1 >= registry_.ids().partsPerVector;
    if (!isWholeRegister || registry_.ids().timingsCountParts)
        return resources.hi - resources.lo + 1;
    // This asks the entry in the table, not the uses bound to registers. Its last part counts from
    // 0, hence the 1 added. If one entry ends at 15 and the other at 3, 4 pieces are told.
    const auto counted = [&](const InstructionRecord &record) {
        return table_[record.entryIndex].use(0).last + 1;
    };
    return std::min(counted(finding.current), counted(finding.conflict.earlier));
}

bool ConflictReports::mayBeMeant(const InstructionRecord &current, const Conflict &conflict) const {
    // add() asks this to drop findings when warnings are off, and reportConflict() asks it again
    // to choose between warning and error, so a new case here changes both. Of the resources only
    // the first is looked at.
    const InstructionRecord &earlier = conflict.earlier;
    return registry_.isConditionCode(conflict.resources.lo) ||
           (earlier.isPredicated && current.isPredicated) || earlier.isInDelaySlots != current.isInDelaySlots;
}

void ConflictReports::reportConflict(Log::LogContext &log, const Finding &finding,
                                     const ResourceRange &piece) const {
    const InstructionRecord &current = finding.current;
    const InstructionRecord &earlier = finding.conflict.earlier;
    const std::string_view mnemonic = table_[current.entryIndex].mnemonic();
    // The order of the cases matters. What may be meant stays a warning even if an instruction is
    // unresolved. After that, wrong operands go before a wrong format, and a conflict is an error
    // only when both instructions are resolved.
    if (mayBeMeant(current, finding.conflict))
        log.reportOnce(
            Log::WARN_INSTRUCTION_MAY_BE_CONFLICTING(current.location(), mnemonic, describe(earlier, piece)));
    else if (!finding.wrongOperands.empty())
        for (const std::string &operand : finding.wrongOperands)
            log.report(Log::ERR_INVALID_REGISTER_PARAM(earlier.location(), operand,
                                                       table_[earlier.entryIndex].mnemonic()));
    else if (earlier.isUnresolved || current.isUnresolved)
        reportFormat(log, earlier.isUnresolved ? earlier : current);
    else
        log.reportOnce(
            Log::ERR_INSTRUCTION_IS_CONFLICTING(current.location(), mnemonic, describe(earlier, piece)));
}

void ConflictReports::reportFormat(Log::LogContext &log, const InstructionRecord &instruction) const {
    const tables::AnalyzerEntry &entry = table_[instruction.entryIndex];
    log.report(Log::ERR_WRONG_INSTRUCTION_FORMAT(instruction.location(), entry.mnemonic(), entry.format()));
}

std::string ConflictReports::describe(const InstructionRecord &earlier, const ResourceRange &piece) const {
    const std::string_view mnemonic = table_[earlier.entryIndex].mnemonic();
    // This comes before the lookup of names, so a shared resource is told without one.
    if (registry_.ids().shared.contains(piece.lo))
        return conflictText("A shared resource", "used", mnemonic, earlier.line);
    const std::string resource = registry_.ids().vectorGroup.contains(piece.lo) && !chip_.isFirstGeneration()
                                     ? elementName(earlier, piece)
                                     : registry_.resourceName(piece.lo);
    return conflictText(resource, registry_.isWritten(piece.lo) ? "written" : "used", mnemonic, earlier.line);
}

// As the earlier instruction counts the elements.
std::string ConflictReports::elementName(const InstructionRecord &earlier, const ResourceRange &piece) const {
    const int32_t part = piece.lo - registry_.ids().vectorGroup.lo;
    const int32_t partsPerVector = registry_.ids().partsPerVector;
    // The divisor is at least 1, since a piece has at least one part. With 32 parts in a register
    // and elements of 2, part 70 becomes V2.3: 70 / 32 is 2, and the remaining 6 / 2 is 3.
    const int32_t element =
        earlier.writtenElement > 0
            ? earlier.writtenElement
            : std::max(elementBytes(table_[earlier.entryIndex].mnemonic()), piece.hi - piece.lo + 1);
    return "V" + std::to_string(part / partsPerVector) + "." +
           std::to_string(part % partsPerVector / element);
}
