// The object behind a metacommand's handle.
#pragma once

#include "Source/Umd/d3d12/DDI/Objects/device.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/catalog.h"

#include <cstddef>
#include <vector>

namespace D3D12 {

// A metacommand in the memory that the runtime keeps behind its handle.
struct metacommand {
    // Throws for a kind that no generation supports.
    metacommand(VpuDevice &device, uint32_t catalogIndex);

    const MetacommandKind &kind() const { return metacommandKinds()[catalogIndex]; }

    VpuDevice &device;
    uint32_t catalogIndex;
    uint64_t id;
    std::vector<std::byte> plan; // for the composer; empty if the command needs none
};
static_assert(sizeof(metacommand) <= VPU_METACOMMAND_SIZE);

// The metacommand behind a handle. Throws if there is none.
metacommand &reinterpret(const Generation &generation, void *handle);

} // namespace D3D12
