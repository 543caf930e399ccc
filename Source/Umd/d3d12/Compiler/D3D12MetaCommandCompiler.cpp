#include "Source/Umd/d3d12/Compiler/D3D12MetaCommandCompiler.h"

#include "Source/Umd/d3d12/exception.h"

namespace D3D12 {

void create_metacommand_plan(metacommand &command, std::span<const std::byte> creation) {
    constexpr const char *file = "Source/Umd/d3d12/Compiler/D3D12MetaCommandCompiler";
    constexpr const char *function = "D3D12::metacommand_compiler::create_metacommand_plan";
    if (!command.device.generation.makesPlans)
        throw TORVEN::Exception(TORVEN::E_NOT_SUPPORTED, file, function, __LINE__, "E_NOT_SUPPORTED");

    uint64_t size = 0;
    auto ask = [&](void *plan) {
        if (command.device.library.createPlan(command.catalogIndex, command.id, creation.data(),
                                              static_cast<uint32_t>(creation.size()), plan, &size))
            throw TORVEN::Exception(TORVEN::E_FAIL, file, function, __LINE__, "E_FAIL");
    };
    ask(nullptr);
    if (size) {
        command.plan.resize(size);
        ask(command.plan.data());
    }
}

} // namespace D3D12
