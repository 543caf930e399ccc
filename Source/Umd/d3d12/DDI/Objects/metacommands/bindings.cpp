#include "Source/Umd/d3d12/DDI/Objects/metacommands/bindings.h"

#include "Source/Umd/d3d12/Compiler/D3D12DmlComposer.h"
#include "Source/Umd/d3d12/exception.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

namespace D3D12::metacommand_bindings {
namespace {

constexpr const char *file = "Source/Umd/d3d12/DDI/Objects/metacommands/bindings";

bool canBeMapped(const VpuAllocation &allocation) {
    return allocation.Kind != VPU_ALLOCATION_UNMAPPED && allocation.Kind != VPU_ALLOCATION_DEVICE_ONLY;
}

// An allocation's CPU address, for as long as the object lives.
class Mapping {
public:
    Mapping(VpuDevice &device, const VpuAllocation &allocation) : base_(allocation.CpuBase) {
        if (base_ || !canBeMapped(allocation) || !device.callbacks.Lock)
            return;
        void *base = nullptr;
        if (int32_t result = device.callbacks.Lock(device.callbacks.RuntimeDevice, allocation.Handle, &base))
            throw TORVEN::Exception(result, file, "D3D12::metacommand_bindings::bound_view", __LINE__,
                                    "Lock");
        base_ = reinterpret_cast<uint64_t>(base);
        device_ = &device;
        handle_ = allocation.Handle;
    }
    Mapping(const Mapping &) = delete;
    ~Mapping() {
        if (device_ && device_->callbacks.Unlock)
            device_->callbacks.Unlock(device_->callbacks.RuntimeDevice, handle_);
    }

    uint64_t base() const { return base_; } // 0 if it can't be mapped

private:
    uint64_t base_;
    VpuDevice *device_ = nullptr; // null if there is nothing to undo
    uint64_t handle_ = 0;
};

// Handles are GPU addresses, but a CPU address of a descriptor is understood too.
std::optional<AllocationPlace> findDescriptor(const Generation &generation, uint64_t handle) {
    constexpr uint64_t descriptorSize = 64;
    auto place = generation.allocations.findByGpuAddress(handle);
    if (!place)
        place = generation.allocations.findByCpuAddress(handle);
    if (place && place->allocation.Size - place->offset < descriptorSize)
        return std::nullopt;
    return place;
}

// The CPU address of the descriptor that a handle names; 0 if it can't be read.
uint64_t resolve_address(const Generation &generation, uint64_t handle) {
    const auto descriptor = findDescriptor(generation, handle);
    if (!descriptor || !descriptor->allocation.CpuBase || !canBeMapped(descriptor->allocation))
        return 0;
    return descriptor->allocation.CpuBase + descriptor->offset;
}

// The view that a descriptor handle names, its data mapped for as long as the object lives. What can't be
// found or read stays zero.
class bound_view {
public:
    bound_view(VpuDevice &device, uint64_t handle) {
        const auto descriptor = findDescriptor(device.generation, handle);
        if (!descriptor)
            return;
        const Mapping heap(device, descriptor->allocation);
        if (!heap.base())
            return;
        const auto *words = reinterpret_cast<const std::byte *>(heap.base() + descriptor->offset);
        std::memcpy(&slot_.gpuAddress, words, 8);
        std::memcpy(&slot_.size, words + 8, 8);

        const auto memory = device.generation.allocations.findByGpuAddress(slot_.gpuAddress);
        if (!memory || memory->allocation.Kind == VPU_ALLOCATION_DEVICE_ONLY)
            return;
        data_.emplace(device, memory->allocation);
        if (data_->base())
            slot_.cpuAddress = data_->base() + memory->offset;
    }

    const resource_slot &slot() const { return slot_; }

private:
    resource_slot slot_{};
    std::optional<Mapping> data_;
};

uint64_t handleAt(std::span<const std::byte> block, size_t record) {
    uint64_t handle;
    std::memcpy(&handle, block.data() + 8 * record, 8);
    return handle;
}

void requireSize(std::span<const std::byte> block, size_t size) {
    if (block.size() < size)
        throw TORVEN::Exception(TORVEN::E_INVALIDARG, file, "D3D12::metacommand_bindings", __LINE__,
                                "E_INVALIDARG");
}

} // namespace

void execute(metacommand &command, VpuCommandList &list, std::span<const std::byte> block) {
    const MetacommandKind &kind = command.kind();
    if (kind.executionBlockSize) {
        requireSize(block, kind.executionBlockSize);
        add_metacommand_exec(command, list, block.data());
        return;
    }
    if (kind.executionInputs.empty())
        return;

    const size_t temporaryRecord = kind.persistentRecord + 1u;
    requireSize(block, 8 * (temporaryRecord + 1));
    auto resolve = [&](size_t record) {
        return resolve_address(command.device.generation, handleAt(block, record));
    };
    std::array<uint64_t, RecordList::Capacity> inputs, outputs;
    std::ranges::transform(kind.executionInputs, inputs.begin(), resolve);
    std::ranges::transform(kind.executionOutputs, outputs.begin(), resolve);
    const execute_record record{
        resolve(kind.persistentRecord), resolve(temporaryRecord), inputs.data(),
        kind.executionInputs.size(),    outputs.data(),           kind.executionOutputs.size()};
    add_metacommand_exec(command, list, &record);
}

void initialize(metacommand &command, VpuCommandList &list, std::span<const std::byte> block) {
    const RecordList &records = command.kind().initializationRecords;
    if (records.empty())
        return;

    requireSize(block, 8 * (std::ranges::max(records) + 1u));
    initialize_record record{};
    std::array<std::optional<bound_view>, std::size(initialize_record{}.slots)> views;
    for (uint8_t number : records)
        record.slots[number] = views[number].emplace(command.device, handleAt(block, number)).slot();
    add_metacommand_init(command, list, record);
}

} // namespace D3D12::metacommand_bindings
