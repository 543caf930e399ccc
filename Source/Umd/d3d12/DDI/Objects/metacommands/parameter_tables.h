// The parameters that an application supplies for each metacommand: the fields of its creation structure, and
// the resources it binds when it initialises and executes the command.
#pragma once

#include "Source/Umd/d3d12/include/zqv12umd64.h"

#include <array>
#include <cstddef>
#include <span>

namespace D3D12 {

using metacommand_parameter_desc = VpuMetaCommandParameter;

struct ParameterTables {
    std::array<std::span<const metacommand_parameter_desc>, 3> stages;
    uint32_t creationSize; // of the block that the creation list describes, in bytes
};

// Null for a catalog index whose parameters aren't listed.
const ParameterTables *parameterTables(uint32_t catalogIndex);

int32_t enumerateParameters(const ParameterTables &tables, uint32_t stage, uint32_t &count,
                            metacommand_parameter_desc *parameters);

} // namespace D3D12
