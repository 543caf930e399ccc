#pragma once

#include "Source/Umd/d3d12/include/zqv12umd64.h"

#include <map>
#include <optional>
#include <shared_mutex>
#include <unordered_map>

namespace D3D12 {

// The descriptor heaps and buffers of a generation, found by an address inside them.
class AllocationRegistry {
public:
    void add(const VpuAllocation &allocation);
    void remove(uint64_t handle);

    std::optional<VpuAllocation> findByGpuAddress(uint64_t address) const;
    std::optional<VpuAllocation> findByCpuAddress(uint64_t address) const;

private:
    // Handles by base address; an allocation without a base isn't in the index.
    using Index = std::map<uint64_t, uint64_t>;
    std::optional<VpuAllocation> find(const Index &index, uint64_t address) const;

    mutable std::shared_mutex lock_;
    std::unordered_map<uint64_t, VpuAllocation> allocations_;
    Index byGpuBase_, byCpuBase_;
};

} // namespace D3D12
