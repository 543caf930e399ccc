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

} // namespace tables
