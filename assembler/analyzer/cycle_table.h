// Who uses which resource in the cycles around the present one, and whether an instruction gets in the way of
// those before it.
//
// A bit for each resource and cycle tells at once that nothing collides, which is what nearly every
// instruction finds. Only then are the uses themselves gone through.
#pragma once

#include "assembler/analyzer/resource_registry.h"
#include "assembler/tables/timings.h"
#include "assembler/text/source_line.h"

#include <cstdint>
#include <optional>
#include <vector>

// An analyzed instruction as messages need it.
struct InstructionRecord {
    InternedString file;
    uint32_t line = 0;
    int32_t entryIndex = 0; // in the AnalyzerTable
    uint16_t laneMask = 0;
    bool isPredicated = false;
    bool isInDelaySlots = false;
    bool isUnresolved = false;  // its operands fit no format of its mnemonic
    uint8_t writtenElement = 0; // the bytes of its first operand if that is a vector element

    SourceLocation location() const { return {file, line}; }
    bool operator==(const InstructionRecord &) const = default;
};

// An instruction in its cycle. A use that its operands leave open begins with a negative resource.
struct ScheduledInstruction {
    InstructionRecord record;
    int64_t issueCycle = 0;
    int64_t lastCycle = 0; // of its uses
    std::vector<tables::ResourceUse> uses;
};

struct Conflict {
    InstructionRecord earlier; // was there first
    ResourceRange resources;

    bool operator==(const Conflict &) const = default;
};

class CycleTable {
public:
    static constexpr ResourceRange OpenResource = {-1, -1};

    // No use may last longer than the reach.
    CycleTable(const ResourceRegistry &registry, uint32_t reach);

    // So many cycles behind an instruction nothing of it is left.
    int64_t reach() const { return cycleMask_ + 1; }
    // Time never runs backwards.
    void moveTo(int64_t cycle);
    // Returns the conflicts with earlier instructions. Only an instruction without any is recorded, and
    // trades its uses for an old list.
    const std::vector<Conflict> &checkAndRecord(ScheduledInstruction &instruction);
    // An unresolved instruction with an open use in the last cycle known so far.
    std::optional<InstructionRecord> findUnresolved() const;

private:
    struct SlotEntry {
        const ScheduledInstruction *instruction;
        ResourceRange resources;
        tables::UseKind kind;
    };
    using CycleSlot = std::vector<SlotEntry>;

    uint64_t *bitsOf(int64_t cycle) {
        return &busy_[static_cast<size_t>(cycle & cycleMask_) * wordsPerCycle_];
    }
    void claim(ScheduledInstruction &instruction);
    uint64_t claimRange(uint64_t *words, const tables::ResourceUse &use) const;
    void findConflicts(const ScheduledInstruction &instruction);
    void addConflicts(const CycleSlot &slot, size_t entry, const ScheduledInstruction &instruction,
                      size_t use);
    bool canBeShared(const CycleSlot &slot, size_t entry, const ScheduledInstruction &instruction,
                     size_t use) const;
    ResourceRange operandBefore(const CycleSlot &slot, size_t entry) const;
    bool readPortShared(const CycleSlot &slot, size_t entry, const ScheduledInstruction &instruction,
                        size_t use) const;
    void fill(CycleSlot &slot, int64_t cycle) const;

    const ResourceRegistry &registry_;
    int64_t cycleMask_;
    size_t wordsPerCycle_;
    int64_t now_ = 0;
    int64_t lastBusy_ = 0;                       // cycle; all behind it are free
    std::vector<uint64_t> busy_;                 // a bit for each resource that is more than read, by cycle
    std::vector<ScheduledInstruction> recorded_; // a ring; enough for what can issue within reach
    size_t firstRecorded_ = 0;                   // counted from the beginning, as is the next one
    size_t nextRecorded_ = 0;
    // Of the instruction that is checked:
    std::vector<size_t> collidingUses_; // at first sight
    std::vector<CycleSlot> slots_;      // by offset, as far as they were looked at
    std::vector<Conflict> conflicts_;
};
