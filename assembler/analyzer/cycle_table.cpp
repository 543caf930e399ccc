#include "assembler/analyzer/cycle_table.h"

#include <algorithm>
#include <bit>

using tables::ResourceUse;
using tables::UseKind;

namespace {

constexpr size_t unitCount = 8; // as many instructions issue in a cycle

bool isUnit(const ResourceUse &use) {
    return 0 <= use.first && use.first < static_cast<int32_t>(unitCount);
}

bool isOpen(const ResourceUse &use) {
    return use.first < 0;
}

bool isActive(const ScheduledInstruction &instruction, const ResourceUse &use, int64_t cycle) {
    return instruction.issueCycle + use.fromCycle <= cycle && cycle <= instruction.issueCycle + use.toCycle;
}

bool mayOverlap(UseKind left, UseKind right) {
    return left == UseKind::Read || right == UseKind::Read ||
           (left == UseKind::WriteLow && right == UseKind::WriteHigh) ||
           (left == UseKind::WriteHigh && right == UseKind::WriteLow);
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
      wordsPerCycle_(std::bit_ceil(static_cast<size_t>(registry.size()) / 64 + 1)),
      busy_(static_cast<size_t>(cycleMask_ + 1) * wordsPerCycle_),
      recorded_(static_cast<size_t>(cycleMask_ + 1) * unitCount) {}

void CycleTable::moveTo(int64_t cycle) {
    const int64_t passed = std::min(cycle - now_, cycleMask_ + 1);
    for (int64_t i = 0; i < passed; ++i)
        std::fill_n(bitsOf(now_ + i), wordsPerCycle_, 0);
    now_ = cycle;
    while (firstRecorded_ < nextRecorded_ &&
           recorded_[firstRecorded_ % recorded_.size()].issueCycle + cycleMask_ < cycle)
        ++firstRecorded_;
}

const std::vector<Conflict> &CycleTable::checkAndRecord(ScheduledInstruction &instruction) {
    conflicts_.clear();
    if (!collectClaims(instruction))
        findConflicts(instruction);
    if (conflicts_.empty()) {
        for (const Claim &claim : claims_)
            *claim.word |= claim.bits;
        std::swap(recorded_[nextRecorded_++ % recorded_.size()], instruction);
    }
    return conflicts_;
}

// Returns whether all that the instruction needs is free. Reads never collide, nor does the memory.
bool CycleTable::collectClaims(const ScheduledInstruction &instruction) {
    claims_.clear();
    uint64_t taken = 0;
    for (const ResourceUse &use : instruction.uses) {
        if (use.kind == UseKind::Read || use.first == registry_.ids().memory)
            continue;
        for (int32_t cycle = use.fromCycle; cycle <= use.toCycle; ++cycle) {
            uint64_t *words = bitsOf(instruction.issueCycle + cycle);
            if (use.first == use.last && use.first >= 0) {
                Claim claim = {words + use.first / 64, uint64_t{1} << use.first % 64};
                taken |= *claim.word & claim.bits;
                claims_.push_back(claim);
            } else {
                taken |= claimRange(words, use);
            }
        }
    }
    return taken == 0 && std::ranges::none_of(instruction.uses, isOpen);
}

uint64_t CycleTable::claimRange(uint64_t *words, const ResourceUse &use) {
    uint64_t taken = 0;
    auto claim = [&](int32_t first, int32_t last) {
        for (int32_t word = first / 64; word <= last / 64; ++word) {
            uint64_t bits = ~uint64_t{0};
            if (word == first / 64)
                bits &= ~uint64_t{0} << first % 64;
            if (word == last / 64)
                bits &= ~uint64_t{0} >> (63 - last % 64);
            taken |= words[word] & bits;
            claims_.push_back({words + word, bits});
        }
    };
    if (use.last < 0)
        return 0;
    if (use.first <= use.last) {
        claim(std::max(use.first, 0), use.last);
    } else if (const ResourceRange *group = registry_.groupOf(use.first)) {
        claim(group->lo, use.last); // runs on from the first register
        claim(use.first, group->hi);
    }
    return taken;
}

void CycleTable::findConflicts(const ScheduledInstruction &instruction) {
    for (size_t i = 0; i < instruction.uses.size(); ++i) {
        const ResourceUse &use = instruction.uses[i];
        for (int32_t offset = use.fromCycle; offset <= use.toCycle; ++offset) {
            const Slot slot = slotAt(instruction.issueCycle + offset);
            const bool hasOpen = std::ranges::find(slot, OpenResource, &SlotEntry::resource) != slot.end();
            for (size_t k = 0; k < slot.size(); ++k) {
                const SlotEntry &entry = slot[k];
                if (entry.resource < use.first || entry.resource > use.last ||
                    mayOverlap(entry.kind, use.kind))
                    continue;
                const ResourceRange *group = registry_.groupOf(entry.resource);
                const bool isRegister = group && group == registry_.groupOf(use.first);
                if (!isRegister && (entry.resource == registry_.ids().memory || hasOpen ||
                                    readPortShared(slot, k, instruction, i)))
                    continue;
                conflicts_.push_back({entry.instruction->record, entry.resource});
            }
        }
    }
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

CycleTable::Slot CycleTable::slotAt(int64_t cycle) const {
    Slot slot;
    for (size_t i = firstRecorded_; i < nextRecorded_; ++i) {
        const ScheduledInstruction &instruction = recorded_[i % recorded_.size()];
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
    return slot;
}

std::vector<InstructionRecord> CycleTable::openInLastCycle() const {
    int64_t lastCycle = now_;
    for (size_t i = firstRecorded_; i < nextRecorded_; ++i) {
        const ScheduledInstruction &instruction = recorded_[i % recorded_.size()];
        for (const ResourceUse &use : instruction.uses)
            lastCycle = std::max(lastCycle, instruction.issueCycle + use.toCycle);
    }
    std::vector<InstructionRecord> instructions;
    for (const SlotEntry &entry : slotAt(lastCycle))
        if (entry.resource == OpenResource)
            instructions.push_back(entry.instruction->record);
    return instructions;
}
