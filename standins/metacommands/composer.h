// What the stand-in for zelnet_dml_compiler makes and keeps. A composer handle points to a ComposerRecords.
#pragma once

#include "Source/Umd/d3d12/DDI/Objects/metacommands/bindings.h"

#include <cstdint>
#include <vector>

namespace standins {

// A plan begins with this and goes on with a copy of the creation structure.
struct PlanHeader {
    uint32_t catalogIndex;
    uint32_t creationSize;
    uint64_t id;
};

struct Execution {
    uint32_t catalogIndex;
    uint64_t persistent = 0, temporary = 0;
    std::vector<uint64_t> inputs, outputs;
    std::vector<uint8_t> block; // of a dependency-graph node
};

struct Initialization {
    uint32_t catalogIndex;
    D3D12::metacommand_bindings::initialize_record record;
};

struct ComposerRecords {
    std::vector<Execution> executions;
    std::vector<Initialization> initializations;
    uint32_t answer = 0; // what the next calls return
};

} // namespace standins
