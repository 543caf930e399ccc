#include "Source/Umd/d3d12/DDI/Objects/allocation_registry.h"

#include <mutex>

namespace D3D12 {

void AllocationRegistry::add(const VpuAllocation &allocation) {
    std::lock_guard guard(lock_);
    erase(allocation.Handle);
    const VpuAllocation &kept = allocations_[allocation.Handle] = allocation;
    if (kept.GpuBase)
        byGpuBase_[{kept.GpuBase, kept.Handle}] = &kept;
    if (kept.CpuBase)
        byCpuBase_[{kept.CpuBase, kept.Handle}] = &kept;
}

void AllocationRegistry::remove(uint64_t handle) {
    std::lock_guard guard(lock_);
    erase(handle);
}

void AllocationRegistry::erase(uint64_t handle) {
    auto found = allocations_.find(handle);
    if (found == allocations_.end())
        return;
    byGpuBase_.erase({found->second.GpuBase, handle});
    byCpuBase_.erase({found->second.CpuBase, handle});
    allocations_.erase(found);
}

std::optional<AllocationPlace> AllocationRegistry::find(const Index &index, uint64_t address) const {
    std::shared_lock guard(lock_);
    for (auto at = index.upper_bound({address, UINT64_MAX}); at != index.begin();) {
        const auto &[key, allocation] = *--at;
        const uint64_t offset = address - key.first;
        if (offset < allocation->Size)
            return AllocationPlace{*allocation, offset};
    }
    return std::nullopt;
}

std::optional<AllocationPlace> AllocationRegistry::findByGpuAddress(uint64_t address) const {
    return find(byGpuBase_, address);
}

std::optional<AllocationPlace> AllocationRegistry::findByCpuAddress(uint64_t address) const {
    return find(byCpuBase_, address);
}

} // namespace D3D12
