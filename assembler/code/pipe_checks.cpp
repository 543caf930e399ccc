/*
 * Reports instructions that can't share a bundle, and swizzles that have nothing to rearrange. The
 * work is split around encoding: checkBundleCombination needs only the operations and returns the
 * swizzle to look at again, and checkSwizzleVectorInput then uses what encoding found out about
 * the operands. Both give the same warning through warnOfSwizzle.
 */
#include "assembler/code/pipe_checks.h"

#include "assembler/tables/timings.h"

#include <algorithm>
#include <array>
#include <string>

using enum tables::ClassFlags;

namespace {

// An instruction of the first class can't share a bundle with one of the second.
struct ExclusivePair {
    uint64_t first;
    uint64_t second;
};
constexpr std::array<ExclusivePair, 2> exclusivePairs = {
    {{CmuCopy, CmuSwizzle}, {VectorAddition, ScalarAddition}}};

// One common bit is enough. Returns the first match in bundle order as a pointer into the bundle,
// or null.
const ParsedInstruction *findClass(std::span<const ParsedInstruction> bundle, uint64_t flags) {
    auto found = std::ranges::find_if(bundle, [&](const ParsedInstruction &instruction) {
        return (instruction.operation->classFlags & flags) != 0;
    });
    return found == bundle.end() ? nullptr : &*found;
}

bool reportConflicts(Log::LogContext &log, std::span<const ParsedInstruction> bundle) {
    bool isConflicting = false;
    // Goes on after a conflict, so a bundle that breaks both rules gets two errors. Each stands at
    // the instruction of the second class and names the one of the first, whichever comes first in
    // the source.
    for (const ExclusivePair &pair : exclusivePairs) {
        const ParsedInstruction *first = findClass(bundle, pair.first);
        const ParsedInstruction *second = findClass(bundle, pair.second);
        if (!first || !second)
            continue;
        isConflicting = true;
        std::string reason = "\n This instruction cannot be combined with a ";
        reason += first->operation->mnemonic;
        reason += " instruction at line " + std::to_string(first->source.line());
        log.report(
            Log::ERR_INSTRUCTION_IS_CONFLICTING(second->location(), second->operation->mnemonic, reason));
    }
    return isConflicting;
}

void warnOfSwizzle(Log::LogContext &log, std::span<const ParsedInstruction> bundle,
                   const ParsedInstruction &swizzle) {
    // The location is that of the bundle's first instruction, so the bundle can't be empty. The
    // swizzled unit is used as an index and must not be FunctionalUnitCount.
    log.report(Log::WARN_INVALID_SWIZZLE_COMBO(bundle.front().location(), swizzle.operation->mnemonic,
                                               functionalUnitNames[swizzle.operation->swizzledUnit]));
}

} // namespace

const ParsedInstruction *checkBundleCombination(Log::LogContext &log,
                                                std::span<const ParsedInstruction> bundle) {
    // A NOP alone is fine, and a single instruction has nothing to conflict with. A swizzle alone
    // still goes on to the check below and gets the warning.
    if (bundle.size() > 1) {
        if (findClass(bundle, NopClass)) {
            log.report(Log::ERR_NOP_IN_PIPE(bundle.front().location()));
            return nullptr;
        }
        if (reportConflicts(log, bundle))
            return nullptr;
    }
    // Only the first swizzle of the bundle is looked at.
    auto swizzle = std::ranges::find_if(bundle, [](const ParsedInstruction &instruction) {
        return instruction.operation->swizzledUnit != FunctionalUnitCount;
    });
    if (swizzle == bundle.end())
        return nullptr;
    FunctionalUnit unit = swizzle->operation->swizzledUnit;
    if (std::ranges::any_of(bundle,
                            [&](const ParsedInstruction &other) { return other.operation->unit == unit; }))
        return &*swizzle;
    warnOfSwizzle(log, bundle, *swizzle);
    return nullptr;
}

// Call it only with an instruction that checkBundleCombination returned, and after encoding: until
// then readsVectorRegister is false everywhere and the warning would come each time. One reader in
// the swizzled unit is enough.
void checkSwizzleVectorInput(Log::LogContext &log, std::span<const ParsedInstruction> bundle,
                             const ParsedInstruction &swizzle) {
    bool isRead = std::ranges::any_of(bundle, [&](const ParsedInstruction &other) {
        return other.operation->unit == swizzle.operation->swizzledUnit && other.encoded.readsVectorRegister;
    });
    if (!isRead)
        warnOfSwizzle(log, bundle, swizzle);
}

void reportUnitUsedMore(Log::LogContext &log, const ParsedInstruction &instruction) {
    const SourceLocation location = instruction.location();
    switch (instruction.operation->unit) {
    case BRU:
        return log.report(Log::ERR_BRU_UNIT_USED_MORE(location));
    case CMU:
        return log.report(Log::ERR_CMU_UNIT_USED_MORE(location));
    case IAU:
        return log.report(Log::ERR_IAU_UNIT_USED_MORE(location));
    case LSU0:
        return log.report(Log::ERR_LSU0_UNIT_USED_MORE(location));
    case LSU1:
        return log.report(Log::ERR_LSU1_UNIT_USED_MORE(location));
    case PEU:
        return log.report(Log::ERR_PEU_UNIT_USED_MORE(location));
    case SAU:
        return log.report(Log::ERR_SAU_UNIT_USED_MORE(location));
    // Takes the VAU and whatever has no case above.
    default:
        return log.report(Log::ERR_VAU_UNIT_USED_MORE(location));
    }
}
