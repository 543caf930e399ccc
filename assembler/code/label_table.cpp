/*
 * Stores the label names end to end in one string, finds them by hash, and adds up the bytes of
 * the bundles written soon after each label.
 */
#include "assembler/code/label_table.h"

#include "assembler/text/string_map.h"

void LabelTable::add(std::string_view name, uint32_t section) {
    const auto label = static_cast<uint32_t>(labels_.size());
    names_ += name;
    labels_.push_back({static_cast<uint32_t>(names_.size()), 0});
    index_.add(StringHash()(name), label);
    recent_.push_back({label, section, window_});
}

uint32_t LabelTable::find(std::string_view name) const {
    return index_.find(StringHash()(name), [&](uint32_t label) { return nameOf(label) == name; });
}

// The view points into names_, so it holds only until the next add.
std::string_view LabelTable::nameOf(uint32_t label) const {
    const uint32_t begin = label == 0 ? 0 : labels_[label - 1].nameEnd;
    return {names_.data() + begin, labels_[label].nameEnd - begin};
}

void LabelTable::countFor(uint32_t section, uint32_t bytes, uint32_t cycles) {
    std::erase_if(recent_, [&](RecentLabel &recent) {
        if (recent.section != section)
            return true;
        // A full countdown means that the label's first bundle is still to come; it takes one step
        // and adds no bytes. With a window of 5, one-cycle bundles lead to 4, 3, 2, 1, 0 and -1,
        // so the second to the sixth count.
        if (recent.countdown < window_) {
            labels_[recent.label].adjustment += static_cast<int32_t>(bytes);
            recent.countdown -= cycles;
        } else {
            --recent.countdown;
        }
        return recent.countdown < 0;
    });
}

std::optional<int32_t> LabelTable::findAdjustment(std::string_view name) const {
    const uint32_t label = find(name);
    return label == HashIndex::None ? std::nullopt : std::optional(labels_[label].adjustment);
}
