// The timings of one chip, with the load delay that the run asks for.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/tables/timings.h"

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

class AnalyzerTable {
public:
    // The load delay replaces that of the load-store units; the first generation has its own and keeps it.
    AnalyzerTable(const ChipVersion &chip, std::optional<int32_t> forceLoadDelay);

    // The entry of a mnemonic (upper case) with the shortest operand format; -1 if there is none.
    int32_t indexOf(std::string_view mnemonic) const;
    // All entries of the mnemonic whose first one has that index.
    std::span<const TimedVariant> variantsOf(int32_t index) const {
        const uint16_t position = positions_[static_cast<size_t>(index)];
        return position == 0 ? prepareVariants(index) : variants_[position - 1u];
    }

    const tables::AnalyzerEntry &operator[](int32_t index) const {
        return entries_[static_cast<size_t>(index)];
    }
    uint64_t flags(int32_t index) const { return (*this)[index].flags(); }

    // The cycle in which the last of an entry's uses ends; that of the slowest entry of all.
    uint32_t latency(int32_t index) const { return latencyOf((*this)[index]); }
    uint32_t maxLatency() const;

private:
    const std::vector<TimedVariant> &prepareVariants(int32_t index) const;
    tables::ResourceUse use(const tables::AnalyzerEntry &entry, size_t index) const;
    uint32_t latencyOf(const tables::AnalyzerEntry &entry) const;

    tables::TimingTableId id_;
    std::span<const tables::AnalyzerEntry> entries_;
    std::optional<int32_t> loadDelay_;
    mutable std::optional<uint32_t> maxLatency_;
    // Of the mnemonics seen so far, and where they stand, from 1, by the index of the first entry.
    mutable std::deque<std::vector<TimedVariant>> variants_;
    mutable std::vector<uint16_t> positions_;
};
