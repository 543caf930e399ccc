// The entry points. No exception leaves them: what fails inside comes back as a result.
#include "Source/Umd/d3d12/Compiler/D3D12MetaCommandCompiler.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/bindings.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/parameter_tables.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/plan_cache.h"
#include "Source/Umd/d3d12/exception.h"

#include "platform/process.h"

#include <algorithm>
#include <memory>
#include <new>

using namespace D3D12;

namespace {

template <typename Work>
int32_t guarded(Work work) {
    try {
        return work();
    } catch (const TORVEN::Exception &failure) {
        platform::writeToDebugger(failure.what());
        return failure.result();
    } catch (const std::bad_alloc &) {
        return TORVEN::E_OUTOFMEMORY;
    } catch (const std::exception &failure) {
        platform::writeToDebugger(failure.what());
        return TORVEN::E_FAIL;
    } catch (...) { // thrown by one of the host's callbacks
        return TORVEN::E_FAIL;
    }
}

std::span<const std::byte> block(const void *data, uint64_t size) {
    return {static_cast<const std::byte *>(data), data ? size : 0};
}

// Of the normalisation's creation structure, the last four bytes are the plan's alone.
uint64_t requiredCreationSize(uint32_t catalogIndex) {
    const ParameterTables *tables = parameterTables(catalogIndex);
    return tables ? tables->creationSize : metacommandKinds()[catalogIndex].creationSize;
}

using Recorder = void(metacommand &, VpuCommandList &, std::span<const std::byte>);

int32_t record(Recorder recorder, VpuCommandList *list, void *handle, const void *data, uint64_t size) {
    return guarded([&] {
        if (!list || !list->Device || !list->OpenBuffer)
            return TORVEN::E_INVALIDARG;
        metacommand &command = reinterpret(list->Device->generation, handle);
        // The object lies in the host's memory, where anything may have been written over it.
        if (command.catalogIndex >= metacommandKinds().size())
            return TORVEN::E_NOT_SUPPORTED;
        recorder(command, *list, block(data, size));
        return TORVEN::S_OK;
    });
}

} // namespace

int32_t VpuOpenDevice(VpuGeneration value, const VpuDeviceCallbacks *callbacks, VpuDevice **device) {
    return guarded([&] {
        Generation *found = generation(value);
        if (!found || !callbacks || !device)
            return TORVEN::E_INVALIDARG;
        *device = new VpuDevice{*found, *callbacks, {}};
        return TORVEN::S_OK;
    });
}

void VpuCloseDevice(VpuDevice *device) {
    delete device;
}

int32_t VpuSetPlanCache(VpuGeneration value, VpuFindPlan find, VpuStorePlan store, uint32_t cacheControl) {
    Generation *found = generation(value);
    if (!found)
        return TORVEN::E_INVALIDARG;
    found->findPlan = find;
    found->storePlan = store;
    found->cacheControl = cacheControl;
    return TORVEN::S_OK;
}

int32_t VpuRegisterAllocation(VpuGeneration value, const VpuAllocation *allocation) {
    return guarded([&] {
        Generation *found = generation(value);
        if (!found || !allocation)
            return TORVEN::E_INVALIDARG;
        found->allocations.add(*allocation);
        return TORVEN::S_OK;
    });
}

int32_t VpuUnregisterAllocation(VpuGeneration value, uint64_t handle) {
    Generation *found = generation(value);
    if (!found)
        return TORVEN::E_INVALIDARG;
    found->allocations.remove(handle);
    return TORVEN::S_OK;
}

int32_t VpuEnumerateMetaCommands(uint32_t *count, VpuMetaCommand *commands) {
    if (!count)
        return TORVEN::E_INVALIDARG;
    const auto kinds = metacommandKinds();
    const auto length = static_cast<uint32_t>(
        std::ranges::count_if(kinds, [](const MetacommandKind &kind) { return kind.name != nullptr; }));
    if (commands && *count != length)
        return TORVEN::E_INVALIDARG;
    *count = length;
    if (commands)
        for (uint32_t index = 0; index < kinds.size(); ++index)
            if (kinds[index].name)
                *commands++ = {commandId(index), kinds[index].name};
    return TORVEN::S_OK;
}

int32_t VpuEnumerateMetaCommandParameters(const VpuGuid *id, uint32_t stage, uint32_t *count,
                                          VpuMetaCommandParameter *parameters) {
    if (!id || !count)
        return TORVEN::E_INVALIDARG;
    const int32_t index = catalogIndexOf(*id);
    const ParameterTables *tables = index < 0 ? nullptr : parameterTables(index);
    return tables ? enumerateParameters(*tables, stage, *count, parameters) : TORVEN::E_NOT_SUPPORTED;
}

int32_t VpuCreateMetaCommand(VpuDevice *device, const VpuGuid *id, const void *data, uint64_t size,
                             void *handle) {
    return guarded([&] {
        if (!device || !id || !handle)
            return TORVEN::E_INVALIDARG;
        const int32_t index = catalogIndexOf(*id);
        if (index < 0)
            return TORVEN::E_NOT_SUPPORTED;
        const auto creation = block(data, size);
        if (creation.size() < requiredCreationSize(index))
            return TORVEN::E_INVALIDARG;

        auto destroy = [](metacommand *command) { std::destroy_at(command); };
        std::unique_ptr<metacommand, decltype(destroy)> command(new (handle) metacommand(*device, index));
        if (command->kind().hasPlan()) {
            const metacommand_cache_key key(index, creation);
            if (find_cached_plan(*command, key) != TORVEN::S_OK) {
                create_metacommand_plan(*command, key.creation());
                store_plan(*command, key);
            }
        }
        command.release();
        return TORVEN::S_OK;
    });
}

int32_t VpuInitializeMetaCommand(VpuCommandList *list, void *handle, const void *data, uint64_t size) {
    return record(metacommand_bindings::initialize, list, handle, data, size);
}

int32_t VpuExecuteMetaCommand(VpuCommandList *list, void *handle, const void *data, uint64_t size) {
    return record(metacommand_bindings::execute, list, handle, data, size);
}

void VpuDestroyMetaCommand(void *handle) {
    if (handle)
        std::destroy_at(static_cast<metacommand *>(handle));
}
