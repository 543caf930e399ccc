// The hardware resources that the analyzer follows cycle by cycle, numbered for each chip family, and the
// resources behind each special register. Made by the build from resources.txt.
#pragma once

#include <cstdint>
#include <string_view>

namespace tables {

enum class ResourceFamily : uint8_t {
    First,  // KT7310, KT7x5x
    Second, // KT7x8x, 6130xx
    Third,  // 6470xx
    Fourth, // 8120xx, 9240xx
};

enum class ResourceKind : uint8_t {
    Unit = 0, // also ports and shared execution resources
    Register = 1,
    Memory = 2,
};

struct ResourceName {
    std::string_view name;
    ResourceKind kind;
};

// A resource's id is its position.
class ResourceNameTable {
public:
    explicit ResourceNameTable(ResourceFamily family) : family_(family) {}
    int size() const;
    ResourceName operator[](int id) const;
    int find(std::string_view name) const; // size() if there is no such resource

private:
    ResourceFamily family_;
};

struct TrfResourceRange {
    std::string_view name; // "--" where no register stands
    int firstId;
    int lastId;
};

// The special registers in an order that instructions which move a run of them rely on.
class TrfResourceMap {
public:
    explicit TrfResourceMap(ResourceFamily family) : family_(family) {}
    int size() const;
    TrfResourceRange operator[](int position) const;

private:
    ResourceFamily family_;
};

struct ResourceRange {
    int32_t lo;
    int32_t hi;

    bool contains(int32_t id) const { return lo <= id && id <= hi; }
    bool contains(const ResourceRange &other) const { return lo <= other.lo && other.hi <= hi; }
    bool operator==(const ResourceRange &) const = default;
};

// The ids of what the analyzer treats in a way of its own. The first generation lacks some.
struct ResourceIds {
    static constexpr ResourceRange None = {-1, -2};

    int32_t partsPerVector = 0; // bytes, and words in the first generation
    // Whether the timings count vector registers in these parts. Else they count elements, words or
    // registers, and only the encoding tells how much an operand covers.
    bool timingsCountParts = true;
    ResourceRange integerGroup = None;
    ResourceRange vectorGroup = None;
    ResourceRange cmuFlagGroup = None;
    ResourceRange sauFlagGroup = None;
    // The accumulators, which have letters of their own in operand formats.
    ResourceRange vectorAccumulator0 = None;
    ResourceRange vectorAccumulator1 = None;
    int32_t scalarAccumulator0 = -1;
    int32_t scalarAccumulator1 = -1;
    ResourceRange shared = None;
    ResourceRange integerReadPorts = None;
    ResourceRange vectorReadPorts = None;
    int32_t memory = -1;
    ResourceRange loopControl = None; // from B_LBEG on
    int32_t loopEnd = -1;             // B_LEND
    int32_t loopRepeats = -1;         // B_SREPS
};

const ResourceIds &resourceIds(ResourceFamily family);

} // namespace tables
