#include "assembler/analyzer/cycle_table.h"

#include <algorithm>
#include <bit>

using tables::ResourceUse;
using tables::UseKind;

namespace {

// The first resources of every chip are its units, and as many instructions issue in a cycle.
constexpr size_t unitCount = 8;

bool isUnit(const ResourceUse &use) {
    return 0 <= use.first && use.first < static_cast<int32_t>(unitCount);
}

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

CycleTable::CycleTable(const ResourceRegistry &registry, uint32_t reach)
    : registry_(registry), cycleMask_(std::bit_ceil(reach + 2) - 1),
      wordsPerCycle_(static_cast<size_t>(registry.size()) / 64 + 1),
      busy_(static_cast<size_t>(cycleMask_ + 1) * wordsPerCycle_),
      recorded_(static_cast<size_t>(cycleMask_ + 1) * unitCount),
      slots_(static_cast<size_t>(cycleMask_ + 1)) {}

void CycleTable::moveTo(int64_t cycle) {
    for (int64_t passed = now_; passed < cycle && passed <= lastBusy_; ++passed)
        std::fill_n(bitsOf(passed), wordsPerCycle_, 0);
    now_ = cycle;
    while (firstRecorded_ < nextRecorded_ && recorded_[firstRecorded_ % recorded_.size()].lastCycle < cycle)
        ++firstRecorded_;
}

const std::vector<Conflict> &CycleTable::checkAndRecord(ScheduledInstruction &instruction) {
    conflicts_.clear();
    claim(instruction);
    if (!collidingUses_.empty())
        findConflicts(instruction);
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
        lastOffset = std::max(lastOffset, use.toCycle);
        if (use.kind == UseKind::Read || use.first == memory)
            continue;
        for (int32_t offset = use.fromCycle; offset <= use.toCycle; ++offset) {
            uint64_t *words = bitsOf(instruction.issueCycle + offset);
            if (use.first == use.last)
                taken |= claimBits(words[use.first >> 6], uint64_t{1} << (use.first & 63));
            else
                taken |= claimRange(words, use);
        }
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
            const int32_t end = std::min(first | 63, last); // of the word
            taken |= claimBits(words[first >> 6], ~uint64_t{0} >> (63 - (end - first)) << (first & 63));
            first = end + 1;
        }
    };
    if (use.first <= use.last) {
        claim(std::max(use.first, 0), use.last);
    } else if (const ResourceRange *group = registry_.groupOf(use.first)) {
        claim(group->lo, use.last); // runs on from the first register
        claim(use.first, group->hi);
    }
    return taken;
}

void CycleTable::findConflicts(const ScheduledInstruction &instruction) {
    for (int64_t offset = 0; offset <= instruction.lastCycle - instruction.issueCycle; ++offset)
        slots_[static_cast<size_t>(offset)].clear();
    for (size_t i : collidingUses_) {
        const ResourceUse &use = instruction.uses[i];
        const ResourceRange *registers = registry_.groupOf(use.first);
        for (int32_t offset = use.fromCycle; offset <= use.toCycle; ++offset) {
            Slot &slot = slots_[static_cast<size_t>(offset)];
            if (slot.empty())
                fill(slot, instruction.issueCycle + offset);
            for (size_t k = 0; k < slot.size(); ++k) {
                const SlotEntry &entry = slot[k];
                if (use.first <= entry.resource && entry.resource <= use.last &&
                    !mayOverlap(entry.kind, use.kind) &&
                    ((registers && registers->contains(entry.resource)) ||
                     !canBeShared(slot, k, instruction, i)))
                    conflicts_.push_back({entry.instruction->record, entry.resource});
            }
        }
    }
}

// Registers can't be; of the rest some can.
bool CycleTable::canBeShared(const Slot &slot, size_t entry, const ScheduledInstruction &instruction,
                             size_t use) const {
    return readPortShared(slot, entry, instruction, use) ||
           std::ranges::find(slot, OpenResource, &SlotEntry::resource) != slot.end();
}

// Two instructions can read through one port if one of them reads what the other reads, or a part of it.
bool CycleTable::readPortShared(const Slot &slot, size_t entry, const ScheduledInstruction &instruction,
                                size_t use) const {
    if (slot[entry].kind != UseKind::Occupy || !registry_.isReadPort(slot[entry].resource) || entry == 0)
        return false;
    ResourceRange current = {OpenResource, OpenResource};
    for (size_t unit = use; unit-- > 0;) {
        if (isUnit(instruction.uses[unit])) {
            const ResourceUse &operand = instruction.uses[use - unit - 1];
            current = {operand.first, operand.last};
            break;
        }
    }
    ResourceRange earlier = {slot[entry - 1].resource, slot[entry - 1].resource};
    for (size_t i = entry - 1; i-- > 1 && registry_.groupOf(slot[i].resource);)
        earlier.lo = slot[i].resource;
    return (current.lo >= earlier.lo && current.hi <= earlier.hi) ||
           (current.lo <= earlier.lo && current.hi >= earlier.hi);
}

void CycleTable::fill(Slot &slot, int64_t cycle) const {
    for (size_t i = firstRecorded_; i < nextRecorded_; ++i) {
        const ScheduledInstruction &instruction = recorded_[i % recorded_.size()];
        if (instruction.lastCycle < cycle)
            continue;
        visitInOrder(instruction.uses, [&](const ResourceUse &use) {
            if (!isActive(instruction, use, cycle))
                return;
            auto add = [&](int32_t first, int32_t last) {
                for (int32_t resource = first; resource <= last; ++resource)
                    slot.push_back({&instruction, resource, use.kind});
            };
            if (use.first <= use.last) {
                add(use.first, use.last);
            } else if (const ResourceRange *group = registry_.groupOf(use.first)) {
                add(group->lo, use.last);
                add(use.first, group->hi);
            }
        });
    }
}

std::optional<InstructionRecord> CycleTable::findUnresolved() const {
    int64_t lastCycle = now_;
    for (size_t i = firstRecorded_; i < nextRecorded_; ++i)
        lastCycle = std::max(lastCycle, recorded_[i % recorded_.size()].lastCycle);
    Slot slot;
    fill(slot, lastCycle);
    for (const SlotEntry &entry : slot)
        if (entry.resource == OpenResource && entry.instruction->record.isUnresolved)
            return entry.instruction->record;
    return std::nullopt;
}
