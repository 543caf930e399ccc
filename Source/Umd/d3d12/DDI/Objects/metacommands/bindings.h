// Turns the descriptor handles that an application binds into the memory addresses that the composer takes.
#pragma once

#include "Source/Umd/d3d12/DDI/Objects/metacommands/metacommand.h"

#include <span>

namespace D3D12::metacommand_bindings {

// All addresses are those of 64-byte view descriptors, or 0.
struct execute_record {
    uint64_t persistent;
    uint64_t temporary;
    const uint64_t *inputs;
    uint64_t inputCount;
    const uint64_t *outputs;
    uint64_t outputCount;
};
static_assert(sizeof(execute_record) == 48);

struct resource_slot {
    uint64_t cpuAddress;
    uint64_t gpuAddress;
    uint64_t size;
};

// Slot n belongs to record n of the application's block.
struct initialize_record {
    resource_slot slots[12];
};
static_assert(sizeof(initialize_record) == 288);

// Both throw if the block ends before the last record that the command needs.
void execute(metacommand &command, VpuCommandList &list, std::span<const std::byte> block);
void initialize(metacommand &command, VpuCommandList &list, std::span<const std::byte> block);

} // namespace D3D12::metacommand_bindings
