// The timings of one chip, with the load delay that the run asks for.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/tables/forms.h"
#include "assembler/tables/timings.h"
#include "assembler/text/operands.h"

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

// An entry made ready for checking many instructions.
struct TimedVariant {
    int32_t index;   // of the entry
    uint64_t format; // a letter for each operand, the first one in the lowest byte
    uint64_t flags;
    std::vector<tables::ResourceUse> uses;
    bool readsAndWrites; // in one of them
};

// All entries of a mnemonic.
struct TimedMnemonic {
    std::vector<TimedVariant> variants;
    // Of the vector elements that the operands name; 0 where none is named, and in the first generation.
    std::array<uint8_t, Operands::Capacity> elementBytes{};
};

class AnalyzerTable {
public:
    // The load delay replaces that of the load-store units; the first generation has its own and keeps it.
    AnalyzerTable(const ChipVersion &chip, std::optional<int32_t> forceLoadDelay);

    // The entry of a mnemonic (upper case) with the shortest operand format; -1 if there is none.
    int32_t indexOf(std::string_view mnemonic) const;
    // The mnemonic whose first entry has that index.
    const TimedMnemonic &timed(int32_t index) const {
        const uint16_t position = positions_[static_cast<size_t>(index)];
        return position == 0 ? prepare(index) : mnemonics_[position - 1u];
    }

    const tables::AnalyzerEntry &operator[](int32_t index) const {
        return entries_[static_cast<size_t>(index)];
    }
    uint64_t flags(int32_t index) const { return (*this)[index].flags(); }

    // The cycle in which the last of an entry's uses ends; that of the slowest entry of all.
    uint32_t latency(int32_t index) const { return latencyOf((*this)[index]); }
    uint32_t maxLatency() const;

private:
    const TimedMnemonic &prepare(int32_t index) const;
    tables::ResourceUse use(const tables::AnalyzerEntry &entry, size_t index) const;
    uint32_t latencyOf(const tables::AnalyzerEntry &entry) const;

    tables::TimingTableId id_;
    std::span<const tables::AnalyzerEntry> entries_;
    tables::FormTableId forms_;
    int32_t vectorBytes_;
    std::optional<int32_t> loadDelay_;
    mutable std::optional<uint32_t> maxLatency_;
    // The mnemonics seen so far, and where they stand, from 1, by the index of the first entry.
    mutable std::deque<TimedMnemonic> mnemonics_;
    mutable std::vector<uint16_t> positions_;
};
