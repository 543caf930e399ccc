// A plan is an echo of what it was made from. The composer keeps deep copies of the records, since the driver
// frees its own as soon as an entry returns.
#include "standins/metacommands/composer.h"

#include <cstring>

using namespace standins;

namespace {

// Places in the catalogue of metacommands.
constexpr uint32_t beginGraphNode = 2, endGraphNode = 3, cast = 14;

} // namespace

#define ENTRY extern "C" __attribute__((visibility("default")))

ENTRY uint32_t CreateMetaCommandPlan(uint32_t catalogIndex, uint64_t id, const void *creation,
                                     uint32_t creationSize, void *plan, uint64_t *planSize) {
    constexpr uint32_t unknownType = 1;
    if (creationSize > 1 && !std::memcmp(creation, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", 8))
        return unknownType;
    // A cast needs no plan when both tensors have the same data type.
    const bool isEmpty =
        catalogIndex == cast && !std::memcmp(creation, static_cast<const char *>(creation) + 248, 8);
    *planSize = isEmpty ? 0 : sizeof(PlanHeader) + creationSize;
    if (plan && *planSize) {
        const PlanHeader header{catalogIndex, creationSize, id};
        std::memcpy(plan, &header, sizeof header);
        std::memcpy(static_cast<char *>(plan) + sizeof header, creation, creationSize);
    }
    return 0;
}

ENTRY uint32_t ComposerAddMetacommandExec(void *composer, const void *plan, const void *record) {
    auto &kept = *static_cast<ComposerRecords *>(composer);
    Execution execution{static_cast<const PlanHeader *>(plan)->catalogIndex, 0, 0, {}, {}, {}};
    if (execution.catalogIndex == beginGraphNode || execution.catalogIndex == endGraphNode) {
        const auto *block = static_cast<const uint8_t *>(record);
        execution.block.assign(block, block + (execution.catalogIndex == beginGraphNode ? 1040 : 8));
    } else {
        const auto &given = *static_cast<const D3D12::metacommand_bindings::execute_record *>(record);
        execution.persistent = given.persistent;
        execution.temporary = given.temporary;
        execution.inputs.assign(given.inputs, given.inputs + given.inputCount);
        execution.outputs.assign(given.outputs, given.outputs + given.outputCount);
    }
    kept.executions.push_back(std::move(execution));
    return kept.answer;
}

ENTRY uint32_t ComposerAddMetacommandInit(void *composer, const void *plan,
                                          const D3D12::metacommand_bindings::initialize_record *record) {
    auto &kept = *static_cast<ComposerRecords *>(composer);
    kept.initializations.push_back({static_cast<const PlanHeader *>(plan)->catalogIndex, *record});
    return kept.answer;
}
