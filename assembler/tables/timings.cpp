/*
 * Gives access to the instruction timings, which lie in constant arrays that refer to each other
 * by index. An AnalyzerEntry holds only a number in packedEntries, and its methods follow the
 * indices from there to the texts, flags and uses. A table is a slice of sortedEntries, so the
 * spans handed out point into constant data and stay valid.
 */
#include "assembler/tables/timings.h"

#include <algorithm>

namespace tables {

namespace {

struct PackedEntry {
    uint16_t mnemonic;
    uint16_t firstUse; // in useLists
    uint8_t useCount;
    uint8_t format;
    // An index into flagWords, not the bits themselves.
    uint8_t flags;
};

struct EntryTable {
    uint16_t first; // in sortedEntries
    uint16_t count;
};

// mnemonicTexts, mnemonicStarts, formatTexts, formatStarts, flagWords, uses, useLists, packedEntries,
// sortedEntries, and entryTables: one for each TimingTableId.
#include "timings.inc"

} // namespace

std::string_view AnalyzerEntry::mnemonic() const {
    size_t text = packedEntries[number_].mnemonic;
    return {mnemonicTexts + mnemonicStarts[text],
            static_cast<size_t>(mnemonicStarts[text + 1] - mnemonicStarts[text])};
}

uint64_t AnalyzerEntry::flags() const {
    return flagWords[packedEntries[number_].flags];
}

std::string_view AnalyzerEntry::format() const {
    size_t text = packedEntries[number_].format;
    return {formatTexts + formatStarts[text],
            static_cast<size_t>(formatStarts[text + 1] - formatStarts[text])};
}

size_t AnalyzerEntry::useCount() const {
    return packedEntries[number_].useCount;
}

// The index has to be below useCount(); nothing checks it.
ResourceUse AnalyzerEntry::use(size_t index) const {
    return uses[useLists[packedEntries[number_].firstUse + index]];
}

std::span<const AnalyzerEntry> analyzerEntries(TimingTableId table) {
    const EntryTable &list = entryTables[static_cast<size_t>(table)];
    return {sortedEntries + list.first, list.count};
}

// Relies on the order by mnemonic: the binary search finds the first match, and the others follow
// it directly.
std::span<const AnalyzerEntry> findAnalyzerEntries(TimingTableId table, std::string_view mnemonic) {
    std::span<const AnalyzerEntry> all = analyzerEntries(table);
    auto first = std::ranges::lower_bound(all, mnemonic, {}, &AnalyzerEntry::mnemonic);
    auto last = first;
    while (last != all.end() && last->mnemonic() == mnemonic)
        ++last;
    return {first, last};
}

} // namespace tables
