// Encodes a transfer for the DMA engines, which run linked lists of descriptors.
#pragma once

#include "device/image.h"

namespace nn {

struct DmaTransaction {
    uint64_t src = 0; // device addresses
    uint64_t dst = 0;
    uint32_t length = 0; // of a plane
    uint32_t src_width = 0;
    uint32_t dst_width = 0;
    int32_t src_stride = 0;
    int32_t dst_stride = 0;
    uint32_t planes = 1;
    int32_t src_plane_stride = 0;
    int32_t dst_plane_stride = 0;
    uint16_t burst = 256;
    uint64_t cfg = 0; // bits of cfg_link that the caller asks for
};

// Bits of cfg_link that can be asked for.
constexpr uint64_t dmaCritical = 1u << 10;
constexpr uint64_t dmaOrderForced = 1u << 26;
constexpr uint64_t dmaWatermarkEnable = 1u << 27;
constexpr uint64_t dmaDecompress = 1u << 28;
constexpr uint64_t dmaBarrierEnable = 1u << 29;

// Returns false, and writes nothing, if the engines can't do such a transfer.
bool dma_descriptor_from_transaction(const DmaTransaction &transaction, DMADescriptor &descriptor);

constexpr bool dma_descriptor_is_2d(const DMADescriptor &descriptor) {
    return descriptor.cfg_link & 3;
}

void dma_descriptor_set_barriers(DMADescriptor &descriptor, const BarrierMasks &barriers);

void dma_descriptor_set_next(DMADescriptor &descriptor, uint64_t next);

} // namespace nn
