// A constant table of names, which the compiler lays out so that a look-up takes one hash and mostly one
// comparison.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>

template <typename Value, size_t Count>
class NameTable {
public:
    struct Entry {
        std::string_view name;
        Value value;
    };

    consteval NameTable(const Entry (&entries)[Count]) {
        for (size_t index = 0; index < Count; ++index) {
            entries_[index] = entries[index];
            maxLength_ = std::max(maxLength_, entries[index].name.size());
            size_t slot = slotOf(entries[index].name);
            while (slots_[slot])
                slot = (slot + 1) % SlotCount;
            slots_[slot] = static_cast<uint8_t>(index + 1);
        }
    }

    const Entry *find(std::string_view name) const {
        if (name.size() > maxLength_)
            return nullptr;
        for (size_t slot = slotOf(name); slots_[slot]; slot = (slot + 1) % SlotCount)
            if (entries_[slots_[slot] - 1].name == name)
                return &entries_[slots_[slot] - 1];
        return nullptr;
    }

private:
    static_assert(Count < 256);
    static constexpr size_t SlotCount = std::bit_ceil(4 * Count);

    static constexpr size_t slotOf(std::string_view name) {
        uint32_t hash = 0;
        for (char character : name)
            hash = hash * 31 + static_cast<uint8_t>(character);
        return (hash ^ hash >> 10) % SlotCount;
    }

    size_t maxLength_ = 0;
    std::array<Entry, Count> entries_{};
    std::array<uint8_t, SlotCount> slots_{}; // index in entries_ plus 1, or 0
};

template <typename Entry, size_t Count>
NameTable(const Entry (&)[Count]) -> NameTable<decltype(Entry::value), Count>;
