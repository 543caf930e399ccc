#include "Source/Umd/d3d12/Compiler/D3D12DmlComposer.h"

#include "Source/Umd/d3d12/exception.h"

namespace D3D12 {
namespace {

constexpr const char *file = "Source/Umd/d3d12/Compiler/D3D12DmlComposer";
constexpr uint32_t executionEngine = 4;

void openBuffer(VpuCommandList &list, uint32_t engineMask) {
    if (int32_t result = list.OpenBuffer(&list, engineMask))
        throw TORVEN::Exception(result, file, "D3D12::dml_composer", __LINE__, "OpenBuffer");
}

} // namespace

void add_metacommand_exec(const metacommand &command, VpuCommandList &list, const void *record) {
    if (command.plan.empty())
        return;
    if (!list.HasBuffer)
        openBuffer(list, executionEngine);
    else if (!list.EngineMask)
        list.EngineMask = executionEngine;
    else if (!(list.EngineMask & executionEngine))
        openBuffer(list, executionEngine);
    if (command.device.library.addExecution(list.Composer, command.plan.data(), record))
        throw TORVEN::Exception(TORVEN::E_FAIL, file, "D3D12::dml_composer::add_metacommand_exec", 200,
                                "E_FAIL");
}

void add_metacommand_init(const metacommand &command, VpuCommandList &list,
                          const metacommand_bindings::initialize_record &record) {
    constexpr uint32_t nothingToInitialize = 0x0C000006;
    if (!list.HasBuffer)
        openBuffer(list, 0);
    if (command.plan.empty())
        return;
    const uint32_t result =
        command.device.library.addInitialization(list.Composer, command.plan.data(), &record);
    if (result && result != nothingToInitialize)
        throw TORVEN::Exception(TORVEN::E_FAIL, file, "D3D12::dml_composer::add_metacommand_init", 187,
                                "E_FAIL");
}

} // namespace D3D12
