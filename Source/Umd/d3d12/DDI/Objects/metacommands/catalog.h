// The kinds of metacommand: what identifies each, and which records of the application's blocks it uses.
#pragma once

#include "Source/Umd/d3d12/include/zqv12umd64.h"

#include <cstdint>
#include <initializer_list>
#include <span>

namespace D3D12 {

// Records of an application's block, by number.
class RecordList {
public:
    static constexpr size_t Capacity = 9;

    constexpr RecordList(std::initializer_list<uint8_t> records) {
        for (uint8_t record : records)
            records_[count_++] = record;
    }
    constexpr const uint8_t *begin() const { return records_; }
    constexpr const uint8_t *end() const { return records_ + count_; }
    constexpr size_t size() const { return count_; }
    constexpr bool empty() const { return !count_; }

private:
    uint8_t records_[Capacity] = {};
    uint8_t count_ = 0;
};

struct MetacommandKind {
    // Null for a kind that no generation supports, and that no identifier leads to.
    const char16_t *name = nullptr;
    uint32_t creationSize = 0; // bytes of the creation structure that make the plan and its key
    // The execution record's tensors; the temporary resource stands right behind the persistent one.
    RecordList executionInputs = {};
    RecordList executionOutputs = {};
    uint8_t persistentRecord = 0;
    RecordList initializationRecords = {}; // those that the composer is given, each in the slot of its number
    // Of the dependency-graph nodes, whose execution block goes to the composer as it is; otherwise 0.
    uint32_t executionBlockSize = 0;
    const char *className = nullptr; // of an unsupported kind, for its exception

    bool hasPlan() const { return creationSize || executionBlockSize; }
};

constexpr size_t largestCreationSize = 2648; // of all kinds

// All kinds, by catalog index.
std::span<const MetacommandKind> metacommandKinds();

VpuGuid commandId(uint32_t catalogIndex);
// -1 for an identifier that isn't in the catalog.
int32_t catalogIndexOf(const VpuGuid &id);

} // namespace D3D12
