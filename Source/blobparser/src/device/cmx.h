// The accelerator's local memory (CMX) as the firmware divides it. Each tile has 2 MiB: first the rings in
// which the firmware keeps the records it is working on, then data.
#pragma once

#include "device/image.h"

#include <bit>
#include <cstdint>

namespace nn {

struct Ring {
    uint32_t address = 0;
    uint32_t slots = 0; // a power of two
    uint32_t recordSize = 0;

    constexpr uint32_t slot(uint64_t index) const { return address + (index & (slots - 1)) * recordSize; }
};

constexpr uint32_t cmxBase = 0x2E000000;
constexpr uint32_t cmxTileSize = 0x200000;

constexpr Ring makeRing(uint32_t tile, uint32_t offset, uint32_t size, uint32_t recordSize) {
    return {cmxBase + tile * cmxTileSize + offset, std::bit_floor(size / recordSize), recordSize};
}
constexpr Ring dmaRing(uint32_t tile) {
    return makeRing(tile, 0x4400, 0x8000, sizeof(DMATask));
}
constexpr Ring invariantRing(uint32_t tile) {
    return makeRing(tile, 0xC400, 0x2500, sizeof(DPUInvariant));
}
constexpr Ring kernelRangeRing(uint32_t tile) {
    return makeRing(tile, 0xE900, 0x300, sizeof(ActKernelRange));
}

constexpr uint32_t cmxData(uint32_t tile) {
    return cmxBase + tile * cmxTileSize + 0x14000;
}
constexpr uint32_t cmxDataSize = 0x1EC000;
// Set in an address of tile 0: the other tile is written as well.
constexpr uint32_t cmxBroadcast = 0xC00000;

} // namespace nn
