/*
 * Answers questions about resource names and ids from constant tables that all families share. A
 * family is a pair of slices, one of resourceNames and one of trfRanges, and an id or position
 * counts from the start of its slice. Texts are stored once and referred to by number, so a name
 * is first searched among all texts and then, by that number, in the slice. The ids that
 * resourceIds hands out come from the same search, run by the compiler through Ids.
 */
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

// A text ends where the next one starts, so resourceStarts holds one element more than there are
// texts.
constexpr std::string_view text(size_t number) {
    return {resourceTexts + resourceStarts[number],
            static_cast<size_t>(resourceStarts[number + 1] - resourceStarts[number])};
}

constexpr const Family &get(ResourceFamily family) {
    return families[static_cast<size_t>(family)];
}

// A binary search for the first text that isn't less than the name, which needs the texts sorted,
// then a linear one through the family that compares only numbers. The result is nameCount both
// for a text that no family uses and for one that only other families have.
constexpr int find(const Family &family, std::string_view name) {
    size_t low = 0;
    size_t high = std::size(resourceStarts) - 1;
    while (low < high) {
        size_t middle = (low + high) / 2;
        if (text(middle) < name)
            low = middle + 1;
        else
            high = middle;
    }
    // The first test keeps text() from reading behind resourceStarts when the name sorts after all
    // texts.
    if (low == std::size(resourceStarts) - 1 || text(low) != name)
        return family.nameCount;
    const PackedName *first = resourceNames + family.firstName;
    const PackedName *last = first + family.nameCount;
    return static_cast<int>(std::find_if(first, last, [&](const PackedName &n) { return n.text == low; }) -
                            first);
}

// Looks names up while this is compiled, which fails at a name that the family doesn't have.
class Ids {
public:
    explicit consteval Ids(ResourceFamily family) : family_(get(family)) {}

    consteval int operator()(std::string_view name) const {
        const int id = find(family_, name);
        // A throw can't be part of a constant expression, so reaching it stops the build.
        return id < family_.nameCount ? id : throw "no such resource";
    }
    consteval ResourceRange operator()(std::string_view first, std::string_view last) const {
        return {(*this)(first), (*this)(last)};
    }

private:
    const Family &family_;
};

consteval ResourceIds commonIds(Ids ids) {
    ResourceIds result;
    // The parts of a vector have ids in a row. If V0 had id 32 and four parts, V1 would be 36 and
    // V31 156, and the group would run from 32 to 159, the last part of V31.
    result.partsPerVector = ids("V1") - ids("V0");
    result.integerGroup = ids("I0", "I31");
    result.vectorGroup = {ids("V0"), ids("V31") + result.partsPerVector - 1};
    result.integerReadPorts = ids("IRFrp0", "IRFrp11");
    result.vectorReadPorts = ids("VRFrp0", "VRFrp5");
    result.memory = ids("mem");
    result.loopEnd = ids("B_LEND");
    result.loopRepeats = ids("B_SREPS");
    return result;
}

// Sets no accumulators, so these keep the values that mean none.
consteval ResourceIds firstGenerationIds() {
    const Ids ids(ResourceFamily::First);
    ResourceIds result = commonIds(ids);
    result.cmuFlagGroup = ids("CCCMU0", "CCCMU15");
    result.sauFlagGroup = ids("CCSAU0", "CCSAU3");
    result.shared = ids("SHARED_ADDER", "SHARED_ADDER");
    result.loopControl = ids("B_LBEG", "B_RFB");
    return result;
}

// The second generation's and the third's.
consteval ResourceIds middleGenerationIds(ResourceFamily family) {
    const Ids ids(family);
    ResourceIds result = commonIds(ids);
    result.cmuFlagGroup = ids("CCR.CMU0", "CCR.CMU15");
    result.sauFlagGroup = ids("CCR.SAU0", "CCR.SAU3");
    result.vectorAccumulator0 = ids("V_ACC00", "V_ACC03");
    result.vectorAccumulator1 = ids("V_ACC10", "V_ACC13");
    result.scalarAccumulator0 = ids("S_ACC0");
    result.scalarAccumulator1 = ids("S_ACC1");
    // For the third generation the range stays None, which contains no id.
    if (family == ResourceFamily::Second)
        result.shared = ids("SHARED_RESOURCE_0", "SHARED_RESOURCE_3_B");
    result.loopControl = ids("B_LBEG", "B_RFB");
    return result;
}

consteval ResourceIds fourthGenerationIds() {
    const Ids ids(ResourceFamily::Fourth);
    ResourceIds result = commonIds(ids);
    result.timingsCountParts = false;
    result.cmuFlagGroup = ids("C_CCR0_CC0", "C_CCR7_CC63");
    result.sauFlagGroup = ids("S_CCR_CC0", "S_CCR_CC3");
    result.vectorAccumulator0 = ids("V_ACC0_0", "V_ACC0_15");
    result.vectorAccumulator1 = ids("V_ACC1_0", "V_ACC1_15");
    result.scalarAccumulator0 = ids("S_ACC0");
    result.scalarAccumulator1 = ids("S_ACC1");
    // Everything from the loop registers on moves a use as these do.
    result.loopControl = ids("B_LBEG", "V_ACC1_15");
    return result;
}

// Indexed by the value of ResourceFamily, so the order has to follow the enumeration.
constexpr ResourceIds familyIds[] = {firstGenerationIds(), middleGenerationIds(ResourceFamily::Second),
                                     middleGenerationIds(ResourceFamily::Third), fourthGenerationIds()};

} // namespace

int ResourceNameTable::size() const {
    return get(family_).nameCount;
}

// The id isn't checked. One outside 0 to size() - 1 would reach the names of another family or
// leave the table.
ResourceName ResourceNameTable::operator[](int id) const {
    const PackedName &entry = resourceNames[get(family_).firstName + id];
    return {text(entry.text), entry.kind};
}

int ResourceNameTable::find(std::string_view name) const {
    // Without the qualifier the member's own name would hide the function that is meant.
    return tables::find(get(family_), name);
}

int TrfResourceMap::size() const {
    return get(family_).rangeCount;
}

TrfResourceRange TrfResourceMap::operator[](int position) const {
    const PackedRange &range = trfRanges[get(family_).firstRange + position];
    return {text(range.text), range.firstId, range.lastId};
}

const ResourceIds &resourceIds(ResourceFamily family) {
    return familyIds[static_cast<size_t>(family)];
}

} // namespace tables
