#include "assembler/code/label_table.h"

void LabelTable::add(std::string_view name, uint32_t section) {
    int32_t &adjustment = adjustments_.emplace(name, 0).first->second;
    recent_.push_back({&adjustment, window_, section});
}

void LabelTable::ageRecentLabels(uint32_t section, uint32_t bytes, uint32_t cycles) {
    std::erase_if(recent_, [&](RecentLabel &label) {
        if (label.section != section)
            return true;
        if (label.countdown < window_) {
            *label.adjustment += static_cast<int32_t>(bytes);
            label.countdown -= cycles;
        } else {
            --label.countdown;
        }
        return label.countdown < 0;
    });
}

const int32_t *LabelTable::findAdjustment(std::string_view name) const {
    auto label = adjustments_.find(name);
    return label == adjustments_.end() ? nullptr : &label->second;
}
