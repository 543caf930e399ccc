// Records metacommands with the composer of a command list.
#pragma once

#include "Source/Umd/d3d12/DDI/Objects/metacommands/bindings.h"

namespace D3D12 {

// Hand a metacommand's plan and its record to the composer of the command list. A command without a plan
// composes nothing. They throw if the composer fails.
void add_metacommand_exec(const metacommand &command, VpuCommandList &list, const void *record);
void add_metacommand_init(const metacommand &command, VpuCommandList &list,
                          const metacommand_bindings::initialize_record &record);

} // namespace D3D12
