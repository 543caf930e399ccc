// The labels of one source file, and how many bytes of code follow each within the reach of a branch's delay
// slots.
#pragma once

#include "assembler/text/string_map.h"

#include <cstdint>
#include <string_view>
#include <vector>

class LabelTable {
public:
    // Bundles count for a label as long as no more than this many cycles have passed.
    explicit LabelTable(int32_t window) : window_(window) {}

    bool contains(std::string_view name) const { return adjustments_.contains(name); }
    // Code for the label goes to that section.
    void add(std::string_view name, uint32_t section);
    // Tells the labels before it of a written bundle.
    void ageRecentLabels(uint32_t section, uint32_t bytes, uint32_t cycles);
    // Bytes of the bundles in a label's window, without the first; null if there is no such label.
    const int32_t *findAdjustment(std::string_view name) const;

private:
    struct RecentLabel {
        int32_t *adjustment;
        int64_t countdown; // cycles of its window still to come
        uint32_t section;
    };

    int32_t window_;
    StringMap<int32_t> adjustments_; // its nodes never move
    std::vector<RecentLabel> recent_;
};
