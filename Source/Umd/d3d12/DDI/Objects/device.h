// A device, and what all devices of its generation share.
#pragma once

#include "Source/Umd/d3d12/Compiler/zelnet_dml_compiler.h"
#include "Source/Umd/d3d12/DDI/Objects/allocation_registry.h"
#include "Source/Umd/d3d12/include/zqv12umd64.h"

#include <atomic>

namespace D3D12 {

// What all devices of one generation share.
struct Generation {
    const char *name;
    bool makesPlans; // whether a metacommand compiler exists for it

    AllocationRegistry allocations;
    std::atomic<VpuFindPlan> findPlan;
    std::atomic<VpuStorePlan> storePlan;
    std::atomic<uint32_t> cacheControl; // 1 switches the plan cache off
};

// Null for a value that names none.
Generation *generation(VpuGeneration value);

} // namespace D3D12

struct VpuDevice {
    D3D12::Generation &generation;
    VpuDeviceCallbacks callbacks;
    D3D12::MetacommandLibrary library;
};
