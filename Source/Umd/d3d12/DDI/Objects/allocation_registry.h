// Finds the host's descriptor heaps and buffers by address.
#pragma once

#include "Source/Umd/d3d12/include/zqv12umd64.h"

#include <map>
#include <optional>
#include <shared_mutex>
#include <utility>

namespace D3D12 {

struct AllocationPlace {
    VpuAllocation allocation;
    uint64_t offset;
};

// The descriptor heaps and buffers of a generation, found by an address inside them. They may overlap, as
// buffers do that are placed in a larger one: the one that begins last is found.
class AllocationRegistry {
public:
    // Replaces what the handle named before.
    void add(const VpuAllocation &allocation);
    void remove(uint64_t handle);

    std::optional<AllocationPlace> findByGpuAddress(uint64_t address) const;
    std::optional<AllocationPlace> findByCpuAddress(uint64_t address) const;

private:
    // By base address and handle; an allocation without a base isn't in the index.
    using Index = std::map<std::pair<uint64_t, uint64_t>, const VpuAllocation *>;
    std::optional<AllocationPlace> find(const Index &index, uint64_t address) const;
    void erase(uint64_t handle);

    mutable std::shared_mutex lock_;
    std::map<uint64_t, VpuAllocation> allocations_; // by handle
    Index byGpuBase_, byCpuBase_;
};

} // namespace D3D12
