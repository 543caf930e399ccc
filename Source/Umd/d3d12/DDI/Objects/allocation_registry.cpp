#include "Source/Umd/d3d12/DDI/Objects/allocation_registry.h"

#include <mutex>

namespace D3D12 {
void AllocationRegistry::add(const VpuAllocation &allocation) {
    remove(allocation.Handle);
    std::lock_guard guard(lock_);
    allocations_.emplace(allocation.Handle, allocation);
    if (allocation.GpuBase)
        byGpuBase_[allocation.GpuBase] = allocation.Handle;
    if (allocation.CpuBase)
        byCpuBase_[allocation.CpuBase] = allocation.Handle;
}

void AllocationRegistry::remove(uint64_t handle) {
    std::lock_guard guard(lock_);
    auto found = allocations_.find(handle);
    if (found == allocations_.end())
        return;
    auto erase = [&](Index &index, uint64_t base) {
        auto entry = index.find(base);
        if (entry != index.end() && entry->second == handle)
            index.erase(entry);
    };
    erase(byGpuBase_, found->second.GpuBase);
    erase(byCpuBase_, found->second.CpuBase);
    allocations_.erase(found);
}

std::optional<VpuAllocation> AllocationRegistry::find(const Index &index, uint64_t address) const {
    std::shared_lock guard(lock_);
    auto after = index.upper_bound(address);
    if (after == index.begin())
        return std::nullopt;
    const auto &[base, handle] = *std::prev(after);
    const VpuAllocation &allocation = allocations_.at(handle);
    if (address - base >= allocation.Size)
        return std::nullopt;
    return allocation;
}

std::optional<VpuAllocation> AllocationRegistry::findByGpuAddress(uint64_t address) const {
    return find(byGpuBase_, address);
}

std::optional<VpuAllocation> AllocationRegistry::findByCpuAddress(uint64_t address) const {
    return find(byCpuBase_, address);
}

} // namespace D3D12
