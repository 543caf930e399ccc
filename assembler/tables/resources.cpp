#include "assembler/tables/resources.h"

#include <algorithm>

namespace tables {

namespace {

struct PackedName {
    uint16_t text;
    ResourceKind kind;
};

struct PackedRange {
    uint16_t text;
    uint16_t firstId;
    uint16_t lastId;
};

struct Family {
    uint16_t firstName; // in resourceNames
    uint16_t nameCount;
    uint16_t firstRange; // in trfRanges
    uint16_t rangeCount;
};

// resourceTexts and resourceStarts (in the order of the texts), resourceNames, trfRanges, families.
#include "resources.inc"

std::string_view text(size_t number) {
    return {resourceTexts + resourceStarts[number],
            static_cast<size_t>(resourceStarts[number + 1] - resourceStarts[number])};
}

const Family &get(ResourceFamily family) {
    return families[static_cast<size_t>(family)];
}

} // namespace

int ResourceNameTable::size() const {
    return get(family_).nameCount;
}

ResourceName ResourceNameTable::operator[](int id) const {
    const PackedName &entry = resourceNames[get(family_).firstName + id];
    return {text(entry.text), entry.kind};
}

int ResourceNameTable::find(std::string_view name) const {
    size_t low = 0;
    size_t high = std::size(resourceStarts) - 1;
    while (low < high) {
        size_t middle = (low + high) / 2;
        if (text(middle) < name)
            low = middle + 1;
        else
            high = middle;
    }
    const PackedName *first = resourceNames + get(family_).firstName;
    const PackedName *last = first + size();
    if (low == std::size(resourceStarts) - 1 || text(low) != name)
        return size();
    return static_cast<int>(std::find_if(first, last, [&](const PackedName &n) { return n.text == low; }) -
                            first);
}

int TrfResourceMap::size() const {
    return get(family_).rangeCount;
}

TrfResourceRange TrfResourceMap::operator[](int position) const {
    const PackedRange &range = trfRanges[get(family_).firstRange + position];
    return {text(range.text), range.firstId, range.lastId};
}

} // namespace tables
