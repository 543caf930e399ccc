#include "assembler/analyzer/resource_registry.h"

#include "assembler/text/numbers.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace {

tables::ResourceFamily resourceFamilyOf(ChipFamily family) {
    switch (family) {
    case ChipFamily::KT7310:
    case ChipFamily::KT7x5x:
        return tables::ResourceFamily::First;
    case ChipFamily::KT7x8x:
    case ChipFamily::CV6130xx:
        return tables::ResourceFamily::Second;
    case ChipFamily::CV6470xx:
        return tables::ResourceFamily::Third;
    case ChipFamily::CV8120xx:
    case ChipFamily::CV9240xx:
        break;
    }
    return tables::ResourceFamily::Fourth;
}

bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}

} // namespace

ResourceRegistry::ResourceRegistry(const ChipVersion &chip)
    : names_(resourceFamilyOf(chip.family)), special_(resourceFamilyOf(chip.family)),
      ids_(tables::resourceIds(resourceFamilyOf(chip.family))), size_(names_.size()) {}

int32_t ResourceRegistry::resourceId(std::string_view text) const {
    if (text.empty() || text.front() < 'A' || text.front() > 'Z') {
        int32_t number = 0;
        parseInt32(text, number);
        const int64_t id = size_ + std::abs(static_cast<int64_t>(number));
        return static_cast<int32_t>(std::min<int64_t>(id, std::numeric_limits<int32_t>::max()));
    }
    if (auto known = known_.find(text); known != known_.end())
        return known->second;
    const int32_t id = findByName(text);
    if (id < size_) // labels are many, and each is found missing soon enough
        known_.emplace(text, id);
    return id;
}

// ".L" and ".0" are the register itself, ".H" is the half behind it, and integer registers have no parts
// here.
int32_t ResourceRegistry::findByName(std::string_view text) const {
    const bool isLow = contains(text, ".0") || contains(text, ".L");
    const bool isHigh = !isLow && contains(text, ".H");
    int32_t id = names_.find(text);
    if (isLow || isHigh || (contains(text, "I") && contains(text, ".")))
        id = std::min(id, static_cast<int32_t>(names_.find(text.substr(0, text.size() - 2))));
    return isHigh && ids_.vectorGroup.contains(id) ? id + ids_.partsPerVector / 2 : id;
}

char ResourceRegistry::letterOf(int32_t id, bool hasPart) const {
    const bool tellsParts = ids_.scalarAccumulator0 >= 0;
    if (ids_.integerGroup.contains(id))
        return hasPart && tellsParts ? 'r' : 'i';
    if (ids_.vectorGroup.contains(id))
        return hasPart && tellsParts ? 'c' : 'v';
    if (id == ids_.scalarAccumulator0)
        return 's';
    if (id == ids_.scalarAccumulator1)
        return 't';
    if (ids_.vectorAccumulator0.contains(id))
        return 'w';
    return ids_.vectorAccumulator1.contains(id) ? 'z' : 'm';
}

const ResourceRange *ResourceRegistry::groupOf(int32_t id) const {
    for (const ResourceRange *group :
         {&ids_.integerGroup, &ids_.vectorGroup, &ids_.cmuFlagGroup, &ids_.sauFlagGroup})
        if (group->contains(id))
            return group;
    return nullptr;
}

std::string ResourceRegistry::resourceName(int32_t id) const {
    if (id < 0)
        return "";
    if (id >= size_)
        return std::to_string(id - size_);
    std::string name(names_[id].name);
    if (ids_.vectorGroup.contains(id) && !contains(name, "."))
        name += ".0";
    return name;
}

bool ResourceRegistry::isWritten(int32_t id) const {
    return id < 0 || (id < size_ && names_[id].kind == tables::ResourceKind::Register);
}

std::optional<int32_t> ResourceRegistry::findNamed(std::string_view text) const {
    for (int32_t position = 0; position < special_.size(); ++position)
        if (special_[position].name == text)
            return position;
    int32_t number = 0;
    if (parseInt32(text, number) && 0 <= number && number < special_.size())
        return number;
    return std::nullopt;
}

ResourceRange ResourceRegistry::named(int32_t first, int32_t last) const {
    return {special_[first].firstId, special_[std::min(last, special_.size() - 1)].lastId};
}
