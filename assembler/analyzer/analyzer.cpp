/*
 * Keeps a clock of cycles while the code is assembled and collects the conflicts between
 * instructions. Each pass of a bundle takes one cycle: the resolver turns an instruction into its
 * uses of resources, the cycle table checks these against what it has recorded, and the conflicts
 * go to the reports, which run() writes at the end. Instructions have to arrive in program order,
 * since the clock only moves on. Once the analysis is switched off, it stays off for the file.
 */
#include "assembler/analyzer/analyzer.h"

#include <algorithm>

using enum tables::ClassFlags;

namespace {

// These apply their lanes to the whole bundle, and a LaneSet to the vector unit.
constexpr uint64_t bundleLanes = LaneNumber | LanePattern | RepeatedBlock;
constexpr uint16_t allLanes = 0xFFFF;

// No timing lasts longer, and an accumulator can be so much later.
constexpr int32_t longestUse = 14;
constexpr int32_t longestDelay = 5;

// Without a forced load delay this is max(14, 1) + 5 = 19 cycles; a forced delay of 20 gives 21 +
// 5 = 26. Delays up to 13 change nothing.
uint32_t reachOf(std::optional<int32_t> loadDelay) {
    return static_cast<uint32_t>(std::max(longestUse, loadDelay.value_or(0) + 1) + longestDelay);
}

bool hasAccumulatorDelay(const ChipVersion &chip) {
    return chip.isFirstGeneration() || chip.family == ChipFamily::CV9240xx;
}

} // namespace

// The table and the registry are declared before the members that are built from them. The warning
// is made with empty arguments just to ask the log whether its switches show it.
Analyzer::Analyzer(const ChipVersion &chip, std::optional<int32_t> forceLoadDelay, const Log::LogContext &log)
    : chip_(chip), log_(log), table_(chip, forceLoadDelay), registry_(chip),
      resolver_(chip, table_, registry_), cycles_(registry_, reachOf(forceLoadDelay)),
      reports_(chip, table_, registry_, log.isShown(Log::WARN_INSTRUCTION_MAY_BE_CONFLICTING({}, {}, {}))) {}

void Analyzer::run(Log::LogContext &log) const {
    if (!isOff_)
        reports_.write(log);
}

// A NOP needs its unit in its own cycle only, where it is alone.
void Analyzer::addNops(int64_t cycles) {
    startCycle(cycle_ + cycles);
}

void Analyzer::addBundle(const AnalyzedBundle &bundle) {
    isOff_ = isOff_ || log_.errorCount() > 0;
    passes_.clear();
    reports_.beginBundle();
    for (int32_t left = bundle.repeats; left > 0 && !isOff_;) {
        reports_.beginPass();
        // The number of passes so far is the index of this one: with two in delay slots, passes 0
        // and 1 count as such.
        passes_.push_back(runBundle(bundle, std::ssize(passes_) < bundle.inDelaySlots));
        startCycle(cycle_ + 1);
        --left;
        // With 1000 repeats and a reach of 19, the first search comes after 38 passes, when 962
        // are left. A period of 4 cuts these to 2, a period of 1 to none. The clock isn't moved
        // for passes left out.
        if (const int32_t period = findPeriod())
            left %= period;
    }
}

// What happens in a pass depends on what was recorded within reach. Once that comes back, so does all that
// follows, and whole periods can be left out. 0 if it hasn't.
int32_t Analyzer::findPeriod() const {
    const auto reach = static_cast<size_t>(cycles_.reach());
    // With a reach of 19 this lets the search run after 38, 57 and 76 passes, not after each one.
    if (passes_.size() < 2 * reach || passes_.size() % reach != 0)
        return 0;
    const auto last = passes_.end() - cycles_.reach();
    // Looks for the latest earlier run equal to the last passes. The range stops one short of the
    // end, so that the run can't find itself, though it may overlap the match; that same end means
    // not found. If all passes are equal, the match starts one earlier and the period is 1.
    const auto before = std::find_end(passes_.begin(), passes_.end() - 1, last, passes_.end());
    return before == passes_.end() - 1 ? 0 : static_cast<int32_t>(last - before);
}

// Returns a bit for each instruction that was in conflict.
uint8_t Analyzer::runBundle(const AnalyzedBundle &bundle, bool isInDelaySlots) {
    uint8_t conflicts = 0;
    for (const AnalyzedInstruction &instruction : bundle.instructions) {
        // Without a table entry the instruction's uses are unknown, so the rest of the file can't
        // be followed.
        if (instruction.entryIndex < 0)
            isOff_ = true;
        if (isOff_)
            break;
        const bool hasLanes = (bundle.classFlags & bundleLanes) ||
                              (instruction.isForVectorUnit && (bundle.classFlags & LaneSet));
        const bool isRecorded =
            addInstruction(instruction, {.file = instruction.source.file(),
                                         .line = instruction.source.line(),
                                         .entryIndex = instruction.entryIndex,
                                         .laneMask = hasLanes ? bundle.laneMask : allLanes,
                                         .isPredicated = (bundle.classFlags & Predicate) != 0,
                                         .isInDelaySlots = isInDelaySlots});
        // The first instruction ends up in the highest bit: of three with a conflict in the first
        // alone, the result is binary 100.
        conflicts = static_cast<uint8_t>(conflicts << 1 | !isRecorded);
    }
    return conflicts;
}

bool Analyzer::addInstruction(const AnalyzedInstruction &instruction, const InstructionRecord &record) {
    resolver_.resolve(record.entryIndex, instruction.operands, accumulatedBefore_, resolved_);
    if (resolved_.changesTheLoop) {
        isOff_ = true;
        return false;
    }
    scheduled_.record = record;
    // The resolver may settle on another entry than the mnemonic's, so its answer replaces the one
    // in the record.
    scheduled_.record.entryIndex = resolved_.entryIndex;
    scheduled_.record.isUnresolved = resolved_.isUnresolved;
    scheduled_.record.writtenElement = resolved_.writtenElement;
    scheduled_.issueCycle = cycle_;
    std::swap(scheduled_.uses, resolved_.uses);
    // Gathered over the whole bundle and looked at in the next cycle, so instructions side by side
    // don't see each other's accumulator writes.
    accumulatesNow_ |= (resolved_.flags & Accumulates) != 0;

    const InstructionRecord current = scheduled_.record;
    const std::vector<Conflict> &conflicts = cycles_.checkAndRecord(scheduled_);
    for (const Conflict &conflict : conflicts)
        reports_.add(current, instruction.operands, conflict);
    // An open use is worth a report only when no definite conflict was found. It doesn't change
    // the result: the instruction still counts as free of conflict.
    if (conflicts.empty() && resolved_.hasOpenUse)
        if (const std::optional<InstructionRecord> unresolved = cycles_.findUnresolved())
            reports_.add(current, instruction.operands, {*unresolved, CycleTable::OpenResource});
    return conflicts.empty();
}

void Analyzer::startCycle(int64_t cycle) {
    // Has to be taken before the flag is cleared for the new cycle. On chips without the delay it
    // stays false.
    accumulatedBefore_ = accumulatesNow_ && hasAccumulatorDelay(chip_);
    accumulatesNow_ = false;
    cycle_ = cycle;
    cycles_.moveTo(cycle);
}
