/*
 * Encodes a checked transfer into a descriptor, then adds barriers and the link to the next one.
 * Encoding overwrites the flags and clears the link, so it has to come first. It also decides
 * whether the descriptor is 2D, which selects the field that takes the barrier masks.
 */
#include "device/dma_descriptor.h"

namespace nn {
namespace {

constexpr uint64_t linkBits = 0xFFFFFFFFFF;
constexpr uint64_t watermark = 1ull << 63;

} // namespace

bool dma_descriptor_from_transaction(const DmaTransaction &t, DMADescriptor &descriptor) {
    constexpr uint64_t allowed =
        dmaCritical | dmaOrderForced | dmaWatermarkEnable | dmaDecompress | dmaBarrierEnable;
    if (t.planes > 256 || t.length >= 0x1000000 || t.burst < 1 || t.burst > 256 || (t.cfg & ~allowed))
        return false;
    if (t.planes != 1 && t.src_plane_stride == 0 && t.dst_plane_stride == 0)
        return false;
    const bool lines = t.src_width || t.dst_width || t.src_stride || t.dst_stride;
    if (lines && (t.planes == 0 || (t.cfg & dmaDecompress)))
        return false;

    constexpr uint64_t noSkip = 63;
    descriptor.link_address &= ~(linkBits | watermark);
    // The burst is stored less one, so 256 fits in eight bits. With lines, a burst of 256 and no
    // cfg, this gives 1 | 0x3FC | 0x1F80000 = 0x1F803FD.
    descriptor.cfg_link = (lines ? 1 : 0) | (t.burst - 1ull) << 2 | noSkip << 19 | t.cfg;
    descriptor.src = t.src;
    descriptor.dst = t.dst;
    descriptor.length = t.length;
    const bool severalPlanes = lines && t.planes > 1;
    descriptor.planes_ = severalPlanes ? t.planes - 1 : 0;
    descriptor.src_plane_stride = severalPlanes ? t.src_plane_stride : 0;
    descriptor.dst_plane_stride = severalPlanes ? t.dst_plane_stride : 0;
    descriptor.attr2d = {t.src_width, t.src_stride, t.dst_width, t.dst_stride};
    return true;
}

void dma_descriptor_set_barriers(DMADescriptor &descriptor, const BarrierMasks &barriers) {
    (dma_descriptor_is_2d(descriptor) ? descriptor.barriers : descriptor.barriers1d) = barriers;
    descriptor.cfg_link |= dmaBarrierEnable;
}

// Only the low 40 bits are replaced; those above them keep their values.
void dma_descriptor_set_next(DMADescriptor &descriptor, uint64_t next) {
    descriptor.link_address = (descriptor.link_address & ~linkBits) | (next & linkBits);
}

} // namespace nn
