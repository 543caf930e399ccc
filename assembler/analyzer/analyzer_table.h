// The timings of one chip, with the load delay that the run asks for.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/tables/timings.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

class AnalyzerTable {
public:
    // The load delay replaces that of the load-store units; the first generation has its own and keeps it.
    explicit AnalyzerTable(const ChipVersion &chip, std::optional<int32_t> forceLoadDelay = {});

    // The entry of a mnemonic (upper case) with the shortest operand format; -1 if there is none.
    int32_t indexOf(std::string_view mnemonic) const;
    // All entries of the mnemonic that the entry at that index belongs to, which is its first.
    std::span<const tables::AnalyzerEntry> variantsOf(int32_t index) const;

    const tables::AnalyzerEntry &operator[](int32_t index) const {
        return entries_[static_cast<size_t>(index)];
    }
    uint64_t flags(int32_t index) const { return (*this)[index].flags(); }
    tables::ResourceUse use(const tables::AnalyzerEntry &entry, size_t index) const;

    // The cycle in which the last of an entry's uses ends; that of the slowest entry of all.
    uint32_t latency(int32_t index) const { return latencyOf((*this)[index]); }
    uint32_t maxLatency() const;

private:
    uint32_t latencyOf(const tables::AnalyzerEntry &entry) const;

    std::span<const tables::AnalyzerEntry> entries_;
    std::optional<int32_t> loadDelay_;
    mutable std::optional<uint32_t> maxLatency_;
};
