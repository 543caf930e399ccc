// Programs the registers of the compute engine (DPU), but for the addresses, which each image adds. What a
// task asks for and the engine can't do fails with BP_RESULT_ERROR_UNSUPPORTED_FEATURE.
#pragma once

#include "device/image.h"
#include "format/barrier_lists.h"
#include "format/data_reference.h"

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

enum class OperationClass : uint8_t {
    none,
    convolution,
    depthwise,
    maximumPooling,
    averagePooling, // a depthwise convolution whose weights are all 1
    elementwise
};

// What an invariant still needs until an image is built.
struct DpuTaskInfo {
    RelativeAddress input;
    RelativeAddress output;
    RelativeAddress weight_table;
    RelativeAddress weights; // the second operand of an element-wise operation
    OperationClass operation = OperationClass::none;
    BarrierLists barrier_lists;
};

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
