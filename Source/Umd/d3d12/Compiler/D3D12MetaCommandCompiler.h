// Makes the plans of metacommands.
#pragma once

#include "Source/Umd/d3d12/DDI/Objects/metacommands/metacommand.h"

#include <span>

namespace D3D12 {

// Has the metacommand compiler make the plan; a command that needs none is left without. Throws if the
// compiler fails or the generation has none.
void create_metacommand_plan(metacommand &command, std::span<const std::byte> creation);

} // namespace D3D12
