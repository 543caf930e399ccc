// The addresses in the compute engine's registers.
#include "mapping/mapper.h"

#include "device/cmx.h"
#include "device/dpu.h"
#include "support/numbers.h"
#include "support/result.h"

#include <algorithm>

namespace nn {
namespace {

using namespace bp::JRP;
using bp::has_bit;

struct Broadcast {
    uint32_t address;
    bool cast; // the engine writes to the other tile as well
};

// An output address says in bits 22 and 23 which tiles are written; the engine wants that elsewhere.
Broadcast decodeBroadcast(uint32_t address) {
    constexpr uint8_t otherTile[4] = {0, 2, 1, 0};
    const uint32_t code = address >> 22 & 3;
    return {(address & ~cmxBroadcast) | otherTile[code] << 20, code != 0};
}

} // namespace

void QzCoreInferenceMapper::mapDpuTasks(const Copy &copy) {
    for (size_t i = 0; i < network_->invariants_.size(); i++) {
        DPUInvariant &invariant = copy.array<DPUInvariant>(invariantArray)[i];
        relocateDpuInvariant(copy, network_->invariant_infos_[i], invariant.registers_);
        mapBarriers(copy, invariant.barriers_);
    }
    for (size_t i = 0; i < network_->variants_.size(); i++)
        relocateDpuVariant(copy, copy.array<dpu_runtime::DPUVariant>(variantArray)[i]);
}

void QzCoreInferenceMapper::relocateDpuInvariant(const Copy &copy, const DpuTaskInfo &info,
                                                 DPUInvariantRegisters &registers) {
    relocateInput(copy, info, registers);
    relocateOutput(copy, info.output, registers);
    if (info.operation == OperationClass::elementwise)
        relocateOperands(copy, info, registers);
    else
        relocateWeights(copy, info, registers);
}

void QzCoreInferenceMapper::relocateInput(const Copy &copy, const DpuTaskInfo &info,
                                          DPUInvariantRegisters &registers) {
    RelativeAddress first = info.input;
    const bool sparse = !has_bit(registers.kernel_pad_cfg, inputDenseBit);
    if (has_bit(registers.kernel_pad_cfg, inputSplitBit)) {
        constexpr uint32_t smallestSplit = 0x4000;
        first.index = 1;
        RelativeAddress second = info.input;
        second.index = 2;
        if (sparse && registers.se_sp_size[0] >= smallestSplit)
            registers.se_sp_addr[1][1] = resolveRelativeAddress(copy, second, second.sparsity_offset).address;
    }
    const uint32_t address = resolveRelativeAddress(copy, first, first.data_offset).address;
    for (uint32_t &offset : registers.act_offset) {
        offset = address;
        if (hasFlag(BP_FLAG_PATCH_ACTIVATIONS) && first.location == Location::cmx &&
            info.operation != OperationClass::elementwise)
            relocations_->record(list_cmx_sources, first, &offset);
    }
    for (int i = 1; i < 4; i++)
        registers.se_sp_addr[i][0] = 0x20000;
    registers.base_offset_a = 0x200;
    registers.base_offset_b = 0x602;
    if (sparse) {
        registers.se_sp_addr[0][0] = resolveRelativeAddress(copy, first, first.se_offset).address;
        registers.se_sp_addr[0][1] = resolveRelativeAddress(copy, first, first.sparsity_offset).address;
    }
}

void QzCoreInferenceMapper::relocateOutput(const Copy &copy, const RelativeAddress &output,
                                           DPUInvariantRegisters &registers) {
    const Broadcast base = decodeBroadcast(resolveRelativeAddress(copy, output, output.data_offset).address);
    for (int i = 0; i < 2; i++) {
        registers.base_adr[i] = base.address;
        if (hasFlag(BP_FLAG_PATCH_ACTIVATIONS) && output.location == Location::cmx)
            relocations_->record(list_dpu_outputs, output, &registers.base_adr[i]);
    }
    registers.odu_cast[0] = base.cast ? cmxTileSize | 1 : 0; // bit 0: on; above it, the distance
    if (has_bit(registers.odu_cfg, outputSparseBit))
        registers.sp_base =
            decodeBroadcast(resolveRelativeAddress(copy, output, output.sparsity_offset).address).address;
}

void QzCoreInferenceMapper::relocateWeights(const Copy &copy, const DpuTaskInfo &info,
                                            DPUInvariantRegisters &registers) {
    RelativeAddress weights = info.weights;
    weights.data_offset = 0; // the weight table holds offsets from the start
    registers.wt_offset = resolveRelativeAddress(copy, weights, 0).address;
    registers.weight_start =
        resolveRelativeAddress(copy, info.weight_table, info.weight_table.data_offset).address;
    if (!hasFlag(BP_FLAG_PATCH_WEIGHTS))
        return;
    if (weights.location != Location::none)
        relocations_->record(list_weights, weights, &registers.wt_offset);
    if (info.weight_table.location == Location::cmx)
        relocations_->record(list_weights, info.weight_table, &registers.weight_start);
}

// The engine reads the operands from the lower address and a distance, whichever comes first.
void QzCoreInferenceMapper::relocateOperands(const Copy &copy, const DpuTaskInfo &info,
                                             DPUInvariantRegisters &registers) {
    const RelativeAddress &operand = info.weights;
    const uint32_t first = registers.act_offset[0];
    const uint32_t second = resolveRelativeAddress(copy, operand, operand.data_offset).address;
    if (!has_bit(registers.kernel_pad_cfg, weightsDenseBit)) {
        registers.elop_se_addr = resolveRelativeAddress(copy, operand, operand.se_offset).address;
        registers.elop_sparsity_addr = resolveRelativeAddress(copy, operand, operand.sparsity_offset).address;
    }
    registers.act_offset[0] = std::min(first, second);
    registers.weight_start = first < second ? (second - first) / 16 : 0;
    registers.tensor_start = first < second ? 0 : (first - second) / 16;

    const auto record = [&](relocation_list_t firstList, relocation_list_t secondList,
                            const uint32_t &field) {
        relocations_->record(firstList, info.input, &field);
        relocations_->record(secondList, operand, &field);
    };
    record(list_first_operand, list_second_operand, registers.act_offset[0]);
    record(list_first_weight_start, list_second_weight_start, registers.weight_start);
    record(list_first_tensor_start, list_second_tensor_start, registers.tensor_start);
}

void QzCoreInferenceMapper::relocateDpuVariant(const Copy &copy, dpu_runtime::DPUVariant &variant) {
    const uint32_t index = variant.invariant_index_;
    const DpuTaskInfo &info = network_->invariant_infos_[index];
    uint32_t &offset = variant.weight_table_offset_;
    if (hasFlag(BP_FLAG_PATCH_WEIGHTS)) {
        if (info.weight_table.location == Location::cmx) {
            RelativeAddress entry = info.weight_table;
            entry.data_offset += offset;
            relocations_->record(list_weights, entry, &offset);
        }
        if (info.operation == OperationClass::elementwise) {
            RelativeAddress second = info.weights.handle ? info.weights : info.input;
            if (!hasFlag(BP_FLAG_DEFERRED_USER_BUFFERS))
                second.data_offset = 0;
            relocations_->record(list_second_weight_start, second, &offset);
            relocations_->record(list_first_weight_start, info.input, &offset);
        }
    }
    offset += copy.array<DPUInvariant>(invariantArray)[index].registers_.weight_start;
    variant.invariant_ = invariantRing(copy.tiles[0]).slot(index);
    if (variant.cluster_ >= std::size(copy.tiles))
        bp::fail_internal();
    variant.cluster_ = copy.tiles[variant.cluster_];
}

} // namespace nn
