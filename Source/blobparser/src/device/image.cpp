/*
 * Derives the parts of a device image that follow from other values: a barrier set's compact byte
 * form, and the offsets of a MappedInference's arrays from their counts alone. arrayCounts gathers
 * the counts in ArrayKind order, layOutArrays turns them into offsets, and arrayReference finds
 * the record's entry for a kind. The three must agree on that order.
 */
#include "device/image.h"

#include "support/numbers.h"

namespace nn {

void setWaitMask(BarrierSet &barriers, uint64_t mask) {
    barriers.wait_mask_ = mask;
    barriers.group_ = 0;
    barriers.mask_ = 0;
    const int byte = std::countr_zero(mask) / 8;
    // The zero test comes first because countr_zero(0) is 64, and a shift by 64 is undefined.
    // 0x500 gives byte 1, group 2 and mask 5; 0x180 spans two bytes and leaves both at 0.
    if (mask != 0 && mask >> 8 * byte <= 0xFF) {
        barriers.group_ = byte + 1;
        barriers.mask_ = mask >> 8 * byte;
    }
}

ArrayReference &arrayReference(MappedInference &mapped, size_t kind) {
    switch (kind) {
    case invariantArray:
        return mapped.invariants;
    case variantArray:
        return mapped.variants;
    case rangeArray:
        return mapped.actKRanges;
    case invocationArray:
        return mapped.act_kernel_invocations;
    case dmaArray0:
    case dmaArray1:
        return mapped.dmaTasks_[kind - dmaArray0];
    default:
        return mapped.barrier_configs;
    }
}

ArrayCounts arrayCounts(const MappedInference &mapped) {
    return {mapped.invariants.count,     mapped.variants.count,
            mapped.actKRanges.count,     mapped.act_kernel_invocations.count,
            mapped.dmaTasks_[0].count,   mapped.dmaTasks_[1].count,
            mapped.barrier_configs.count};
}

std::optional<ArrayLayout> layOutArrays(const ArrayCounts &counts, uint64_t start, uint64_t limit) {
    constexpr uint64_t sizes[arrayKinds] = {sizeof(DPUInvariant),   sizeof(dpu_runtime::DPUVariant),
                                            sizeof(ActKernelRange), sizeof(ActKernelInvocation),
                                            sizeof(DMATask),        sizeof(DMATask),
                                            sizeof(BarrierConfig)};
    ArrayLayout layout;
    uint64_t end = start;
    for (size_t kind = 0; kind < arrayKinds; kind++) {
        const uint64_t offset = bp::align64(end);
        // Dividing the room left avoids an overflow of count times size.
        if (offset > limit || counts[kind] > (limit - offset) / sizes[kind])
            return std::nullopt;
        layout.offsets[kind] = offset;
        end = offset + counts[kind] * sizes[kind];
    }
    layout.end = end;
    return layout;
}

} // namespace nn
