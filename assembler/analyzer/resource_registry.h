// Which resource an operand names, and what belongs together among the resources of a chip.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/tables/resources.h"
#include "assembler/text/string_map.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct ResourceRange {
    int32_t lo;
    int32_t hi;

    bool contains(int32_t id) const { return lo <= id && id <= hi; }
    bool contains(const ResourceRange &other) const { return lo <= other.lo && other.hi <= hi; }
    bool operator==(const ResourceRange &) const = default;
};

// The ids of what the analyzer treats in a way of its own.
struct ResourceIds {
    int32_t partsPerVector; // bytes, and words in the first generation
    // Whether the timings count vector registers in these parts. Else they count elements, words or
    // registers, and only the encoding tells how much an operand covers.
    bool timingsCountParts;
    ResourceRange integerGroup;
    ResourceRange vectorGroup;
    ResourceRange cmuFlagGroup;
    ResourceRange sauFlagGroup;
    // The accumulators, which have letters of their own in operand formats; none in the first generation.
    ResourceRange vectorAccumulator0;
    ResourceRange vectorAccumulator1;
    int32_t scalarAccumulator0;
    int32_t scalarAccumulator1;
    ResourceRange shared;
    ResourceRange integerReadPorts;
    ResourceRange vectorReadPorts;
    int32_t memory;
    ResourceRange loopControl; // from B_LBEG on
    int32_t loopEnd;           // B_LEND
    int32_t loopRepeats;       // B_SREPS
};

class ResourceRegistry {
public:
    explicit ResourceRegistry(const ChipVersion &chip);

    // Ids from this on are no resources: numbers, by their magnitude, and at once behind the list unknown
    // names.
    int32_t size() const { return size_; }
    const ResourceIds &ids() const { return ids_; }

    // The resource that an operand in upper case names.
    int32_t resourceId(std::string_view text) const;
    int32_t vectorPart(int32_t vector, int32_t part) const {
        return ids_.vectorGroup.lo + vector * ids_.partsPerVector + part;
    }
    // The letter that stands for the resource in operand formats.
    char letterOf(int32_t id, bool hasPart) const;
    // The registers among which ranges wrap and conflicts are looked for; null if the resource is none of
    // them.
    const ResourceRange *groupOf(int32_t id) const;

    // As messages write it: the first part of a vector register gets a ".0".
    std::string resourceName(int32_t id) const;
    bool isWritten(int32_t id) const; // not only used

    // The position of a special register among all of them, by its name or that position.
    std::optional<int32_t> findNamed(std::string_view text) const;
    // The resources behind the special registers between two positions.
    ResourceRange named(int32_t first, int32_t last) const;

    bool isLoopControl(int32_t id) const { return ids_.loopControl.contains(id) || id == ids_.loopRepeats; }
    bool isConditionCode(int32_t id) const {
        return ids_.sauFlagGroup.lo <= id && id <= ids_.cmuFlagGroup.hi;
    }
    bool isReadPort(int32_t id) const {
        return ids_.integerReadPorts.contains(id) || ids_.vectorReadPorts.contains(id);
    }

private:
    int32_t findByName(std::string_view text) const;

    tables::ResourceNameTable names_;
    tables::TrfResourceMap special_;
    const ResourceIds &ids_;
    int32_t size_;
    mutable StringMap<int32_t> known_; // names looked up so far
};
