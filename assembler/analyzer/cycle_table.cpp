/*
 * Keeps a moving window of cycles and finds the resources that a new instruction would take from
 * recorded ones. moveTo() frees what has passed, then checkAndRecord() lets claim() set the bits
 * of the instruction. If one was taken, findConflicts() has fill() list who is active in the
 * cycles concerned, and addConflicts() decides what counts. The bits may object too often, since
 * writes of two halves and shared read ports collide there too; the closer look lets those go.
 * Bits, instructions and slots are sized for the same window, so the reach given at construction
 * has to cover the longest use.
 */
#include "assembler/analyzer/cycle_table.h"

#include <algorithm>
#include <bit>

using tables::ResourceUse;
using tables::UseKind;

namespace {

// The first resources of every chip are its units, and as many instructions issue in a cycle.
constexpr size_t unitCount = 8;

// An open use begins below 0 and so is never taken for a unit.
bool isUnit(const ResourceUse &use) {
    return 0 <= use.first && use.first < static_cast<int32_t>(unitCount);
}

// Both ends count: issued in cycle 10, a use from 2 to 4 is active in 12, 13 and 14.
bool isActive(const ScheduledInstruction &instruction, const ResourceUse &use, int64_t cycle) {
    return instruction.issueCycle + use.fromCycle <= cycle && cycle <= instruction.issueCycle + use.toCycle;
}

bool mayOverlap(UseKind left, UseKind right) {
    return left == UseKind::Read || right == UseKind::Read ||
           (left == UseKind::WriteLow && right == UseKind::WriteHigh) ||
           (left == UseKind::WriteHigh && right == UseKind::WriteLow);
}

// Returns what was taken already.
uint64_t claimBits(uint64_t &word, uint64_t bits) {
    const uint64_t taken = word & bits;
    word |= bits;
    return taken;
}

// The uses of operands stand in front of the unit, those of the register ports that serve them behind it.
// Recorded are an operand and its port in turn, then the unit and the rest.
template <typename Visit>
void visitInOrder(const std::vector<ResourceUse> &uses, Visit visit) {
    // With uses a, b, unit, pa, pb, rest, the unit is at 2 and the order becomes a, pa, b, pb,
    // unit, rest. operandBefore() needs this, as it looks for an operand right in front of its
    // port. Without a unit the index equals the size, and the uses are visited as they stand.
    const auto unit = static_cast<size_t>(std::ranges::find_if(uses, isUnit) - uses.begin());
    for (size_t i = 0; i < unit; ++i) {
        visit(uses[i]);
        if (unit + 1 + i < uses.size())
            visit(uses[unit + 1 + i]);
    }
    if (unit < uses.size())
        visit(uses[unit]);
    for (size_t i = 2 * unit + 1; i < uses.size(); ++i)
        visit(uses[i]);
}

} // namespace

// The number of cycles is a power of two, so that a mask can replace the modulo: a reach of 10
// gives 16 cycles and the mask 15. The additional word per cycle leaves a bit even for the id that
// equals the size of the registry.
CycleTable::CycleTable(const ResourceRegistry &registry, uint32_t reach)
    : registry_(registry), cycleMask_(std::bit_ceil(reach + 2) - 1),
      wordsPerCycle_(static_cast<size_t>(registry.size()) / 64 + 1),
      busy_(static_cast<size_t>(cycleMask_ + 1) * wordsPerCycle_),
      recorded_(static_cast<size_t>(cycleMask_ + 1) * unitCount),
      slots_(static_cast<size_t>(cycleMask_ + 1)) {}

void CycleTable::moveTo(int64_t cycle) {
    // The bits of a passed cycle must be cleared, because a later cycle uses the same place in the
    // ring. Nothing is set behind lastBusy_, so a long jump ends there.
    for (int64_t passed = now_; passed < cycle && passed <= lastBusy_; ++passed)
        std::fill_n(bitsOf(passed), wordsPerCycle_, 0);
    now_ = cycle;
    // This stops at the first instruction that is still active. Finished ones behind it stay for
    // now, and fill() skips them.
    while (firstRecorded_ < nextRecorded_ && recorded_[firstRecorded_ % recorded_.size()].lastCycle < cycle)
        ++firstRecorded_;
}

const std::vector<Conflict> &CycleTable::checkAndRecord(ScheduledInstruction &instruction) {
    conflicts_.clear();
    claim(instruction);
    if (!collidingUses_.empty())
        findConflicts(instruction);
    // After the swap the caller's instruction holds whatever the ring had in that place, so its
    // record is no longer the one that was checked. With conflicts it remains untouched by the
    // ring.
    if (conflicts_.empty())
        std::swap(recorded_[nextRecorded_++ % recorded_.size()], instruction);
    return conflicts_;
}

// Notes the uses whose resources weren't all free. Reads never collide, nor does the memory. The claims of an
// instruction that isn't recorded remain, which costs a closer look at others and no more.
void CycleTable::claim(ScheduledInstruction &instruction) {
    const int32_t memory = registry_.ids().memory;
    int32_t lastOffset = 0;
    collidingUses_.clear();
    for (const ResourceUse &use : instruction.uses) {
        uint64_t taken = 0;
        // Reads count for the last cycle too, since the instruction must stay recorded as long as
        // fill() may need what it reads.
        lastOffset = std::max(lastOffset, use.toCycle);
        if (use.kind == UseKind::Read || use.first == memory)
            continue;
        for (int32_t offset = use.fromCycle; offset <= use.toCycle; ++offset) {
            uint64_t *words = bitsOf(instruction.issueCycle + offset);
            // The shift finds the word and the mask the bit: resource 130 is bit 2 of word 2.
            if (use.first == use.last)
                taken |= claimBits(words[use.first >> 6], uint64_t{1} << (use.first & 63));
            else
                taken |= claimRange(words, use);
        }
        // Two uses of this same instruction can also collide here. That leads to no conflict,
        // because findConflicts() only sees recorded instructions and this one isn't yet.
        if (taken)
            collidingUses_.push_back(static_cast<size_t>(&use - instruction.uses.data()));
    }
    instruction.lastCycle = instruction.issueCycle + lastOffset;
    lastBusy_ = std::max(lastBusy_, instruction.lastCycle);
}

uint64_t CycleTable::claimRange(uint64_t *words, const ResourceUse &use) const {
    uint64_t taken = 0;
    const auto claim = [&](int32_t first, int32_t last) {
        while (first <= last) {
            // A range is claimed word by word. From 60 to 70, the first round takes 4 bits from
            // bit 60 on, the second 7 bits from the start of the next word.
            const int32_t end = std::min(first | 63, last); // of the word
            taken |= claimBits(words[first >> 6], ~uint64_t{0} >> (63 - (end - first)) << (first & 63));
            first = end + 1;
        }
    };
    if (use.first <= use.last) {
        // An open use begins below 0, where there are no bits, so its claim starts at 0.
        claim(std::max(use.first, 0), use.last);
    } else if (const ResourceRange *group = registry_.groupOf(use.first)) {
        // In a group from 100 to 131, a use from 130 to 101 claims 100 to 101 and 130 to 131.
        claim(group->lo, use.last); // runs on from the first register
        claim(use.first, group->hi);
    }
    return taken;
}

void CycleTable::findConflicts(const ScheduledInstruction &instruction) {
    // The slots still hold pointers from an earlier check, whose places in the ring may have been
    // given to other instructions. All offsets that this instruction can reach are emptied first.
    for (int64_t offset = 0; offset <= instruction.lastCycle - instruction.issueCycle; ++offset)
        slots_[static_cast<size_t>(offset)].clear();
    for (size_t i : collidingUses_) {
        const ResourceUse &use = instruction.uses[i];
        for (int32_t offset = use.fromCycle; offset <= use.toCycle; ++offset) {
            CycleSlot &slot = slots_[static_cast<size_t>(offset)];
            // A slot is filled when the first colliding use gets to its cycle, and further uses of
            // the instruction share it.
            if (slot.empty())
                fill(slot, instruction.issueCycle + offset);
            for (size_t k = 0; k < slot.size(); ++k)
                if (use.first <= slot[k].resources.hi && slot[k].resources.lo <= use.last &&
                    !mayOverlap(slot[k].kind, use.kind))
                    addConflicts(slot, k, instruction, i);
        }
    }
}

// Registers are told together, all else one by one.
void CycleTable::addConflicts(const CycleSlot &slot, size_t entry, const ScheduledInstruction &instruction,
                              size_t use) {
    const ResourceRange &earlier = slot[entry].resources;
    // A use of 40 to 47 against an earlier one of 44 to 60 leaves 44 to 47. If these are all
    // registers of one group, they make a single conflict.
    const ResourceRange common = {std::max(instruction.uses[use].first, earlier.lo),
                                  std::min(instruction.uses[use].last, earlier.hi)};
    const ResourceRange *registers = registry_.groupOf(instruction.uses[use].first);
    if (registers && registers->contains(common)) {
        conflicts_.push_back({slot[entry].instruction->record, common});
        return;
    }
    // Sharing excuses only what isn't a register; registers in the common range are still told.
    const bool isShared = canBeShared(slot, entry, instruction, use);
    for (int32_t id = common.lo; id <= common.hi; ++id)
        if (!isShared || (registers && registers->contains(id)))
            conflicts_.push_back({slot[entry].instruction->record, {id, id}});
}

// Registers can't be; of the rest some can.
bool CycleTable::canBeShared(const CycleSlot &slot, size_t entry, const ScheduledInstruction &instruction,
                             size_t use) const {
    // A single open use in the cycle, whichever instruction it belongs to, is enough to let all
    // but the registers go.
    return readPortShared(slot, entry, instruction, use) ||
           std::ranges::any_of(slot, [](const SlotEntry &other) { return other.resources.lo < 0; });
}

// Two instructions can read through one port if one of them reads what the other reads, or a part of it.
bool CycleTable::readPortShared(const CycleSlot &slot, size_t entry, const ScheduledInstruction &instruction,
                                size_t use) const {
    // The first entry has nothing in front of it, and operandBefore() would read before the start
    // of the slot.
    if (slot[entry].kind != UseKind::Occupy || !registry_.isReadPort(slot[entry].resources.lo) || entry == 0)
        return false;
    ResourceRange current = OpenResource;
    // Ports follow the unit in the order of the operands before it. With uses a, b, unit, pa, pb,
    // the port at 4 and the unit at 2 lead to operand 1, which is b.
    for (size_t unit = use; unit-- > 0;) {
        if (isUnit(instruction.uses[unit])) {
            const ResourceUse &operand = instruction.uses[use - unit - 1];
            current = {operand.first, operand.last};
            break;
        }
    }
    const ResourceRange earlier = operandBefore(slot, entry);
    return earlier.contains(current) || current.contains(earlier);
}

// What was read through the port of an entry: the registers right before it. The very first resource of a
// slot isn't counted among several.
ResourceRange CycleTable::operandBefore(const CycleSlot &slot, size_t entry) const {
    const int32_t last = slot[entry - 1].resources.hi;
    ResourceRange operand = {last, last};
    for (size_t i = entry; i-- > 0;) {
        const ResourceRange &resources = slot[i].resources;
        // With registers 100 to 103 and 104 to 107 in front of a port at entry 2, the walk sets
        // the start to 104 and then to 101. A single register at entry 0 gives an empty range
        // here, so the operand keeps the start it had.
        const int32_t first = i == 0 ? resources.lo + 1 : resources.lo;
        if (registry_.groupOf(resources.hi) && first <= resources.hi)
            operand.lo = first;
        else if (i != entry - 1 || resources.lo != resources.hi)
            break;
    }
    return operand;
}

void CycleTable::fill(CycleSlot &slot, int64_t cycle) const {
    for (size_t i = firstRecorded_; i < nextRecorded_; ++i) {
        const ScheduledInstruction &instruction = recorded_[i % recorded_.size()];
        // Cycles can be asked for that lie behind the end of some recorded instructions, and
        // moveTo() drops finished ones only from the front.
        if (instruction.lastCycle < cycle)
            continue;
        visitInOrder(instruction.uses, [&](const ResourceUse &use) {
            if (!isActive(instruction, use, cycle))
                return;
            // A use that runs on from the first register becomes two entries, so that each entry
            // is a plain ascending range.
            if (use.first <= use.last) {
                slot.push_back({&instruction, {use.first, use.last}, use.kind});
            } else if (const ResourceRange *group = registry_.groupOf(use.first)) {
                slot.push_back({&instruction, {group->lo, use.last}, use.kind});
                slot.push_back({&instruction, {use.first, group->hi}, use.kind});
            }
        });
    }
}

std::optional<InstructionRecord> CycleTable::findUnresolved() const {
    // Only the latest cycle of all recorded instructions is looked at, so an open use that ends
    // earlier isn't found. With nothing recorded the slot stays empty and there is no result.
    int64_t lastCycle = now_;
    for (size_t i = firstRecorded_; i < nextRecorded_; ++i)
        lastCycle = std::max(lastCycle, recorded_[i % recorded_.size()].lastCycle);
    CycleSlot slot;
    fill(slot, lastCycle);
    for (const SlotEntry &entry : slot)
        if (entry.resources.lo < 0 && entry.instruction->record.isUnresolved)
            return entry.instruction->record;
    return std::nullopt;
}
