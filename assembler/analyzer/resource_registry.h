// Which resource an operand names, and what belongs together among the resources of a chip.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/tables/resources.h"
#include "assembler/text/string_map.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

using tables::ResourceIds;
using tables::ResourceRange;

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
