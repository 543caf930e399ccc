// What the driver calls of zelnet_dml_compiler, the library that makes plans and composes device work from
// them. All entries answer 0 for success.
#pragma once

#include "platform/library.h"

#include <cstdint>

namespace D3D12 {

namespace metacommand_bindings {
struct initialize_record;
}

struct MetacommandLibrary {
    // The plan's size goes to *planSize; the plan itself is written if the buffer isn't null.
    using CreateMetaCommandPlan = uint32_t(uint32_t catalogIndex, uint64_t id, const void *creation,
                                           uint32_t creationSize, void *plan, uint64_t *planSize);
    // The record is a metacommand_bindings::execute_record, or a dependency-graph node's block as the
    // application passed it.
    using ComposerAddMetacommandExec = uint32_t(void *composer, const void *plan, const void *record);
    using ComposerAddMetacommandInit = uint32_t(void *composer, const void *plan,
                                                const metacommand_bindings::initialize_record *record);

    // Loads the library that lies beside this one. Throws if it or one of its entries isn't there.
    MetacommandLibrary();

    platform::Library library;
    CreateMetaCommandPlan *createPlan;
    ComposerAddMetacommandExec *addExecution;
    ComposerAddMetacommandInit *addInitialization;
};

} // namespace D3D12
