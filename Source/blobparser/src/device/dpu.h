// Programs the registers of the compute engine (DPU), but for the addresses, which each image adds. What a
// task asks for and the engine can't do fails with BP_RESULT_ERROR_UNSUPPORTED_FEATURE.
#pragma once

#include "network/network.h"

namespace bp::schema {
struct DPUInvariantSpec;
struct DPUVariantSpec;
} // namespace bp::schema

namespace nn {

// Bits that are read again when the addresses are known. Of kernel_pad_cfg:
constexpr unsigned inputDenseBit = 15;
constexpr unsigned weightsDenseBit = 16;
constexpr unsigned inputSplitBit = 29; // over the tiles
// Of odu_cfg:
constexpr unsigned outputSparseBit = 15;

struct DpuTask {
    const bp::schema::DPUInvariantSpec &invariant;
    const bp::schema::DPUVariantSpec &variant;
    uint32_t slices; // that the network uses
};

// The settings that all workloads of a task share.
void buildDpuInvariantRegisters(const DpuTask &task, bool newerBlob, uint64_t flags, DPUInvariant &record,
                                DpuTaskInfo &info);

// One workload.
void buildDpuVariantRegisters(const DpuTask &task, OperationClass operation, const DPUInvariant &invariant,
                              dpu_runtime::DPUVariant &record);

} // namespace nn
