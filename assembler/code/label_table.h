// The labels of one source file, and how many bytes of code follow each within the reach of a branch's delay
// slots.
#pragma once

#include "assembler/text/hash_index.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class LabelTable {
public:
    // Bundles count for a label as long as no more than this many cycles have passed.
    explicit LabelTable(int32_t window) : window_(window) {}

    bool contains(std::string_view name) const { return find(name) != HashIndex::None; }
    // A new label; the code behind it goes to that section.
    void add(std::string_view name, uint32_t section);
    bool hasRecentLabels() const { return !recent_.empty(); }
    // Tells the labels before it of a written bundle.
    void ageRecentLabels(uint32_t section, uint32_t bytes, uint32_t cycles) {
        if (!recent_.empty())
            countFor(section, bytes, cycles);
    }
    // Bytes of the bundles in a label's window, without the first; none if there is no such label.
    std::optional<int32_t> findAdjustment(std::string_view name) const;

private:
    struct LabelRecord {
        uint32_t nameEnd; // in names_, where the next one's begins
        int32_t adjustment;
    };
    struct RecentLabel {
        uint32_t label;
        uint32_t section;
        int64_t countdown; // cycles of its window still to come
    };

    uint32_t find(std::string_view name) const;
    std::string_view nameOf(uint32_t label) const;
    void countFor(uint32_t section, uint32_t bytes, uint32_t cycles);

    int32_t window_;
    std::string names_;
    std::vector<LabelRecord> labels_;
    HashIndex index_;
    std::vector<RecentLabel> recent_;
};
