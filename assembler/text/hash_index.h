// Finds records of a vector by their names' hash. It keeps positions only, eight bytes each: names stay where
// they are, and the caller compares them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

class HashIndex {
public:
    static constexpr uint32_t None = UINT32_MAX;

    // The position of the record with this hash that matches(position) accepts.
    template <typename Matches>
    uint32_t find(size_t hash, Matches matches) const {
        if (slots_.empty())
            return None;
        for (size_t slot = hash & mask();; slot = (slot + 1) & mask()) {
            const Slot &candidate = slots_[slot];
            if (candidate.position == None)
                return None;
            if (candidate.hash == static_cast<uint32_t>(hash) && matches(candidate.position))
                return candidate.position;
        }
    }

    // Adds a record that find doesn't know yet.
    void add(size_t hash, uint32_t position) {
        if (4 * (count_ + 1) > 3 * slots_.size())
            grow();
        insert({static_cast<uint32_t>(hash), position});
        ++count_;
    }

private:
    struct Slot {
        uint32_t hash = 0;
        uint32_t position = None;
    };

    size_t mask() const { return slots_.size() - 1; }
    void insert(Slot added) {
        size_t slot = added.hash & mask();
        while (slots_[slot].position != None)
            slot = (slot + 1) & mask();
        slots_[slot] = added;
    }
    // Fourfold: entering all positions anew is what takes the time.
    void grow() {
        const std::vector<Slot> old = std::move(slots_);
        slots_.assign(old.empty() ? 16 : 4 * old.size(), {});
        for (const Slot &slot : old)
            if (slot.position != None)
                insert(slot);
    }

    std::vector<Slot> slots_; // a power of two, never full
    size_t count_ = 0;
};
