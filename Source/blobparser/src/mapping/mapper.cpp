/*
 * Builds an inference image in host memory: it lays out copies of the network's task arrays,
 * copies the records in, and replaces their references by addresses from the given bases, noting
 * patched fields in the relocations. mapInference comes first and fills layouts_; placeArrays
 * relies on it to turn the array addresses from host into device ones. bp::fail_format() gives up
 * at once, whereas result_ holds an error that mapInference returns at its end. The bases, layouts
 * and result are set anew by each mapInference call and shared by the steps below it.
 */
#include "mapping/mapper.h"

#include "device/cmx.h"
#include "device/dma_descriptor.h"
#include "platform/process.h"
#include "support/numbers.h"
#include "support/result.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <utility>

namespace nn {
namespace {

using namespace bp::JRP;

constexpr uint32_t bothTiles = 3;
constexpr uint64_t unbounded = ~uint64_t{0};

template <typename Records>
void copyRecords(const Records &records, uint8_t *target) {
    // An empty container may have a null data pointer, which memcpy must not get even for zero
    // bytes.
    if (!records.empty())
        std::memcpy(target, records.data(), records.size() * sizeof(records[0]));
}

HostParsedInference &headOf(uint8_t *image) {
    return *reinterpret_cast<HostParsedInference *>(image);
}

// The copies' MappedInference records lie one behind the other, starting at firstMappedInference.
MappedInference &mappedOf(uint8_t *image, uint32_t copy) {
    return reinterpret_cast<MappedInference *>(image + firstMappedInference)[copy];
}

// Besides the address, a place tells how many bytes lie before and after it in its window: offset
// 30 in a window of 100 bytes gives 30 and 70. An offset behind the end leaves 0 after it.
Place placeIn(const Window &window, uint32_t offset) {
    return {window.address + offset, offset, window.size > offset ? window.size - offset : 0};
}

Place absolutePlace(uint32_t address) {
    // The room after the address is what remains of the 32-bit address space: 0x100 bytes for
    // 0xFFFFFF00.
    return {address, address, 0u - address};
}

Place placeOf(const std::vector<Window> &windows, uint32_t index, uint32_t offset) {
    if (index >= windows.size())
        bp::fail_format();
    return placeIn(windows[index], offset);
}

Window resolveCmxWindow(uint32_t tileMask, uint32_t tiles) {
    // The set of tiles is relative to the copy's first tile, and an empty set means that tile.
    // With tileMask 2, set 1 becomes 2, the second tile; set 3 becomes 6, which names a tile that
    // doesn't exist and fails. tileMask must not be 0.
    const uint64_t mask = uint64_t{tiles ? tiles : 1} << std::countr_zero(tileMask);
    switch (mask) {
    case 1:
    case 2:
        return {cmxData(mask - 1), cmxDataSize};
    case bothTiles:
        return {cmxData(0) | cmxBroadcast, cmxDataSize};
    default:
        bp::fail_format();
    }
}

// ---- Bytes that a transfer touches, from the address it starts at

struct Extent {
    int64_t low = 0;
    int64_t high = 0;

    bool fits(const Place &place) const {
        // low is never above 0 and high never below it, so both casts keep their values.
        return static_cast<uint64_t>(-low) <= place.before && static_cast<uint64_t>(high) <= place.after;
    }
};

// `count` pieces with the extent of `piece`, `stride` bytes apart.
Extent repeat(const Extent &piece, int64_t count, int64_t stride) {
    // count must be at least 1. A negative stride extends the range downwards: piece {0, 16}, four
    // times at -64, gives {-192, 16}.
    const int64_t last = (count - 1) * stride;
    return {piece.low + std::min<int64_t>(last, 0), piece.high + std::max<int64_t>(last, 0)};
}

Extent extentOf(const DMADescriptor &descriptor, uint32_t width, int32_t stride, int32_t planeStride) {
    const int64_t length = descriptor.length;
    if (length == 0)
        return {};
    Extent plane{0, length};
    // A transfer that isn't 2D, or whose width is 0 or covers the whole length, is one contiguous
    // run.
    if (dma_descriptor_is_2d(descriptor) && width != 0 && width < length) {
        const int64_t fullLines = length / width;
        const int64_t rest = length % width;
        plane = repeat({0, width}, fullLines, stride);
        // The last, incomplete line can still reach furthest: length 100, width 32 and stride 64
        // give three lines up to byte 160 and a rest of 4 bytes from 192 to 196.
        if (rest) {
            plane.low = std::min(plane.low, fullLines * stride);
            plane.high = std::max(plane.high, fullLines * stride + rest);
        }
    }
    // The low byte of planes_ holds the number of planes less one.
    return repeat(plane, (descriptor.planes_ & 0xFF) + 1, planeStride);
}

bool isUserBuffer(Location location) {
    return location == Location::input || location == Location::output || location == Location::profiling;
}

} // namespace

__bp_result_t QzCoreInferenceMapper::mapInference(LocationBases bases, relocations_t &relocations,
                                                  uint8_t *image) {
    bases_ = std::move(bases);
    // Only the pointer is kept, and placeArrays uses it again, so the relocations must live until
    // then.
    relocations_ = &relocations;
    result_ = BP_RESULT_SUCCESS;
    layouts_.clear();
    // Without slices there is nothing to lay out, and the empty layouts_ makes placeArrays write a
    // count of 0.
    if (network_->resources_.nn_slice_count_ == 0)
        return BP_RESULT_SUCCESS;
    layOutCopies(image);
    for (uint32_t number = 0; number < layouts_.size(); number++) {
        const Copy copy = startCopy(image, number);
        // Starts the limit on recorded kernel tensors afresh for each copy.
        kernel_tensors_ = 0;
        mapKernelRanges(copy);
        mapActKernelInvocations(copy);
        mapDpuTasks(copy);
        mapDmaTasks(copy);
        for (size_t i = 0; i < network_->barrier_configs_.size(); i++) {
            uint8_t &id = copy.array<BarrierConfig>(barrierArray)[i].real_id_;
            // Barrier ids move with the masks that mapBarriers rotates: id 5 is 37 in the second
            // copy.
            id = (id + 32 * number) % 64;
        }
    }
    return result_;
}

// Visits each field that holds the address of an array, with the array's offset in the image. Both
// passes over these fields, first with host and later with device addresses, go through here and
// so can't differ in what they cover.
template <typename Visit>
void QzCoreInferenceMapper::forEachArrayAddress(uint8_t *image, Visit visit) {
    visit(headOf(image).mapped_inference_address, firstMappedInference);
    for (size_t i = 0; i < layouts_.size(); i++)
        for (size_t kind = 0; kind < arrayKinds; kind++)
            visit(arrayReference(mappedOf(image, i), kind).address, layouts_[i].offsets[kind]);
}

// Run this after mapInference: it overwrites the host addresses of the arrays, and the image can
// then no longer be followed on the host.
void QzCoreInferenceMapper::placeArrays(uint8_t *image, uint64_t deviceAddress) {
    const uint64_t base = bp::align64(deviceAddress);
    forEachArrayAddress(image, [&](uint64_t &field, uint64_t offset) {
        field = base + offset;
        // The record holds the distance from deviceAddress, not the offset, because alignment can
        // separate base from it: if base lies 0x30 higher, offset 0x100 is recorded as 0x130.
        if (!hasFlag(BP_FLAG_DIRECT_INFERENCE))
            relocations_->record_image_address(&field, field - deviceAddress);
    });
    headOf(image).mapped_inference_count = layouts_.size();
}

void QzCoreInferenceMapper::layOutCopies(uint8_t *image) {
    const uint32_t slices = network_->resources_.nn_slice_count_;
    const uint32_t copies = network_->copies();
    // More slices than there are tiles have nowhere to run, and one slice has one DMA engine.
    if ((slices > 2 && copies > 0) || (slices == 1 && !network_->dma_tasks_[1].empty()))
        bp::fail_format();

    HostParsedInference &head = headOf(image);
    // Copies only the members in front of reserved1; what follows keeps the image's contents.
    std::memcpy(&head.resources, &network_->resources_, offsetof(ResourceRequirements, reserved1));
    head.metrics = network_->perf_metrics_;
    head.mapped_inference_count = copies;

    // The arrays start behind the MappedInference records of all copies, and each copy's arrays
    // start where the previous copy's end.
    uint64_t end = firstMappedInference + copies * sizeof(MappedInference);
    for (uint32_t number = 0; number < copies; number++) {
        ArrayCounts counts = network_->arrayCounts();
        // The second copy of a one-slice network runs on the other engine, so its tasks belong in
        // that engine's list: counts 12 and 0 become 0 and 12. startCopy and mapDmaTasks choose
        // the list accordingly.
        if (slices == 1 && number == 1)
            std::swap(counts[dmaArray0], counts[dmaArray1]);
        layouts_.push_back(*layOutArrays(counts, end));
        end = layouts_.back().end;
        MappedInference &mapped = mappedOf(image, number);
        mapped.mapped_inference_version = mappedInferenceVersion;
        for (size_t kind = 0; kind < arrayKinds; kind++)
            arrayReference(mapped, kind).count = counts[kind];
    }
    // Host addresses stand here for now; placeArrays replaces them.
    forEachArrayAddress(
        image, [&](uint64_t &field, uint64_t offset) { field = reinterpret_cast<uint64_t>(image) + offset; });
}

QzCoreInferenceMapper::Copy QzCoreInferenceMapper::startCopy(uint8_t *image, uint32_t number) {
    Copy copy = {};
    copy.number = number;
    const bool oneTile = network_->resources_.nn_slice_count_ == 1;
    copy.tileMask = oneTile ? 1 << number : bothTiles;
    // Translates the network's tile numbers into those the copy runs on. A one-slice copy has its
    // own tile in both places, so that either number leads there.
    copy.tiles[0] = number;
    copy.tiles[1] = oneTile ? number : 1;
    for (size_t kind = 0; kind < arrayKinds; kind++)
        copy.arrays[kind] = image + layouts_[number].offsets[kind];

    copyRecords(network_->invariants_, copy.arrays[invariantArray]);
    copyRecords(network_->variants_, copy.arrays[variantArray]);
    copyRecords(network_->kernel_ranges_, copy.arrays[rangeArray]);
    copyRecords(network_->invocations_, copy.arrays[invocationArray]);
    // In the second copy of a one-slice network this fills dmaArray1. The next line doesn't
    // overwrite it, since layOutCopies has refused such networks if their second list has tasks.
    copyRecords(network_->dma_tasks_[0], copy.arrays[dmaArray0 + copy.tiles[0]]);
    copyRecords(network_->dma_tasks_[1], copy.arrays[dmaArray1]);
    copyRecords(network_->barrier_configs_, copy.arrays[barrierArray]);

    ActRuntimeConfig &runtime = mappedOf(image, number).vqxRtConfigs_;
    runtime = network_->act_runtime_;
    if (network_->runtime_kernel_.location != Location::none)
        mapRuntime(copy, runtime);
    return copy;
}

// ---- Activation kernels

void QzCoreInferenceMapper::mapRuntime(const Copy &copy, ActRuntimeConfig &runtime) {
    // Frames without a location keep the value that came with act_runtime_.
    for (size_t i = 0; i < std::size(runtime.stack_frames); i++)
        if (network_->stack_frames_[i].location != Location::none)
            write(copy, network_->stack_frames_[i], runtime.stack_frames[i]);
    write(copy, network_->runtime_kernel_, runtime.act_rt_window_base);
    alignWindow(runtime.act_rt_window_base, runtime.runtime_entry);
}

void QzCoreInferenceMapper::mapKernelRanges(const Copy &copy) {
    for (size_t i = 0; i < network_->kernel_ranges_.size(); i++) {
        ActKernelRange &range = copy.array<ActKernelRange>(rangeArray)[i];
        // The texts run parallel to the ranges. The window must be written before it is aligned,
        // as alignment works on the resolved address.
        write(copy, network_->kernel_texts_[i], range.text_window_base);
        alignWindow(range.text_window_base, range.kernel_entry);
    }
}

void QzCoreInferenceMapper::mapActKernelInvocations(const Copy &copy) {
    constexpr uint8_t withoutTensors = 1;
    for (size_t i = 0; i < network_->invocations_.size(); i++) {
        ActKernelInvocation &invocation = copy.array<ActKernelInvocation>(invocationArray)[i];
        const InvocationInfo &info = network_->invocation_infos_[i];
        // Changes the copied record in the image, not the network's, so every copy starts from the
        // original masks.
        mapBarriers(copy, invocation.barriers_);
        write(copy, info.arguments, invocation.kernel_args);
        write(copy, info.data_window, invocation.data_window_base);
        // A data window must start at a multiple of 1024. Unlike a text window it has no entry
        // that could take up the difference, so it is left as it is and only the error is kept.
        if (invocation.data_window_base & 0x3FF)
            result_ = BP_RESULT_ERROR_WRONG_INPUT_FORMAT;
        write(copy, info.perf_packet, invocation.perf_packet_out);
        // Refers to the range by its slot in the ring of the copy's first tile, not by where the
        // range lies in the image.
        invocation.range_ = kernelRangeRing(copy.tiles[0]).slot(invocation.kernel_range_index);
        invocation.invo_tile = copy.tiles[info.tile];
        if (network_->kernel_ranges_[invocation.kernel_range_index].type != withoutTensors)
            recordKernelTensors(copy, info);
    }
}

// A kernel's arguments begin with a record for each tensor, which starts with its address.
void QzCoreInferenceMapper::recordKernelTensors(const Copy &copy, const InvocationInfo &info) {
    const auto arguments = kernelPlaceOf(info.arguments);
    if (!arguments)
        return;
    const uint64_t sectionSize = network_->kernel_data_[arguments->section].size;
    // An invocation that lists tensors of its own, even only inputs or only outputs, is taken at
    // its word; otherwise the network's tensors are assumed.
    const bool own = !info.inputs.empty() || !info.outputs.empty();
    const size_t inputs = own ? info.inputs.size() : network_->inputs_.size();
    const size_t outputs = own ? info.outputs.size() : network_->outputs_.size();
    for (size_t k = 0; k < inputs + outputs; k++) {
        constexpr uint64_t tensorRecordSize = 36;
        constexpr uint64_t addressSize = 4;
        // Inputs come first, then outputs: with two inputs, k = 3 is output 1, whose address is
        // 108 bytes into the arguments.
        const uint64_t offset = arguments->offset + k * tensorRecordSize;
        // Arguments may hold fewer records than there are tensors; the first address that would
        // pass the section's end finishes the list without an error.
        if (offset + addressSize > sectionSize)
            return;
        // Invocations can share their arguments; together they must not ask for more than the blob is long.
        if (++kernel_tensors_ > network_->blob_size_)
            bp::fail_format();
        const bool isInput = k < inputs;
        const size_t number = isInput ? k : k - inputs;
        RelativeAddress tensor;
        // Without own tensors the location stays none and the index alone tells which of the
        // network's inputs or outputs is meant.
        tensor.index = number;
        if (own) {
            tensor = isInput ? info.inputs[number] : info.outputs[number];
            // Called only for its checks, so that a reference with an impossible index fails here
            // instead of being recorded.
            resolveRelativeAddress(copy, tensor, 0);
        }
        relocations_->record_kernel_argument(isInput ? list_kernel_inputs : list_kernel_outputs, tensor,
                                             arguments->section, offset);
    }
}

// Moves the window down to a multiple of 1024 and adds the difference to the entry, so their sum
// stays the same: window 0x1234 and entry 0x10 become 0x1000 and 0x244. The error is kept all the
// same.
void QzCoreInferenceMapper::alignWindow(uint32_t &window, uint32_t &entry) {
    constexpr uint32_t below = 0x3FF;
    if (window & below) {
        entry += window & below;
        window &= ~below;
        result_ = BP_RESULT_ERROR_WRONG_INPUT_FORMAT;
    }
}

// ---- DMA

void QzCoreInferenceMapper::mapDmaTasks(const Copy &copy) {
    for (uint32_t engine = 0; engine < 2; engine++) {
        const auto &infos = network_->dma_infos_[engine];
        // The tasks of a copy on one tile run on that tile's engine.
        const uint32_t list = engine == 0 ? copy.tiles[0] : 1;
        DMATask *const tasks = copy.array<DMATask>(dmaArray0 + list);
        const Ring ring = dmaRing(list);
        for (size_t i = 0; i < infos.size(); i++) {
            DMADescriptor &descriptor = tasks[i].transaction_;
            // A name means that this end overruns memory that isn't a user's. All remaining tasks
            // of the copy, on both engines, are then left unmapped; result_ already holds the
            // error.
            if (const char *end = relocateDmaTask(copy, infos[i], descriptor)) {
                char text[100];
                std::snprintf(text, sizeof(text), "Buffer overflow in %s tensor of DMA[%zu] on engine %u",
                              end, i, list);
                platform::writeToDebugger(text);
                return;
            }
            // A copy, because mapBarriers rotates in place and the next image copy needs the
            // network's masks unchanged.
            BarrierSet barriers = infos[i].barriers;
            mapBarriers(copy, barriers);
            dma_descriptor_set_barriers(descriptor, {barriers.post_mask_, barriers.wait_mask_});
            // Descriptors are chained by their slots in the engine's ring; the last one gets no
            // successor here.
            if (i + 1 < infos.size())
                dma_descriptor_set_next(descriptor, ring.slot(i + 1));
        }
    }
}

const char *QzCoreInferenceMapper::relocateDmaTask(const Copy &copy, const DmaTaskInfo &info,
                                                   DMADescriptor &descriptor) {
    const PlaneAttributes &lines = descriptor.attr2d;
    // Both ends are handled alike through this table. Its field member refers into the descriptor,
    // so assigning to it patches the descriptor itself.
    const struct {
        const char *name;
        const RelativeAddress &reference;
        uint64_t &field;
        relocation_list_t cmxList;
        Extent extent;
    } ends[] = {{"src", info.source, descriptor.src, list_cmx_sources,
                 extentOf(descriptor, lines.src_width, lines.src_stride, descriptor.src_plane_stride)},
                {"dst", info.destination, descriptor.dst, list_cmx_destinations,
                 extentOf(descriptor, lines.dst_width, lines.dst_stride, descriptor.dst_plane_stride)}};
    for (const auto &[name, reference, field, cmxList, extent] : ends) {
        const Place place = resolveRelativeAddress(copy, reference, reference.data_offset);
        field = place.address;
        // References outside CMX are passed on for recording in any case, those in CMX only if
        // activations are to be patched, in separate lists for sources and destinations.
        if (reference.location != Location::cmx)
            relocations_->record_reference(reference, &field);
        else if (hasFlag(BP_FLAG_PATCH_ACTIVATIONS))
            relocations_->record(cmxList, reference, &field);
        if (extent.fits(place) || hasFlag(BP_FLAG_DEFERRED_USER_BUFFERS))
            continue;
        result_ = BP_RESULT_ERROR_WRONG_INPUT_FORMAT;
        // An overrun of a user's buffer is remembered in result_ but doesn't stop the mapping, so
        // a null return doesn't mean that both ends fit.
        if (!isUserBuffer(reference.location))
            return name;
    }
    return nullptr;
}

// ---- Addresses and barriers

Place QzCoreInferenceMapper::resolveRelativeAddress(const Copy &copy, const RelativeAddress &reference,
                                                    uint32_t offset) const {
    const uint32_t index = reference.index;
    switch (reference.location) {
    case Location::constants:
        return placeOf(bases_.constants, index, offset);
    case Location::kernelData:
        return placeOf(bases_.kernel_data, index, offset);
    case Location::input:
        return placeOf(bases_.inputs, index, offset);
    case Location::output:
        return placeOf(bases_.outputs, index, offset);
    case Location::profiling:
        return placeOf(bases_.profiling, index, offset);
    case Location::scratch:
        return placeIn(bases_.scratch, offset);
    case Location::bss:
        // An empty window: no transfer of even one byte fits in it.
        return placeIn({}, offset);
    case Location::cmx:
        return placeIn(resolveCmxWindow(copy.tileMask, index), offset);
    case Location::absolute:
        // The offset is the whole address; the index plays no part.
        return absolutePlace(offset);
    case Location::kernelBuffer:
        // Index and offset both count bytes from the first kernel section. The place is unbounded,
        // as it may lie beyond that section, so extent checks always pass.
        return {placeOf(bases_.kernel_data, 0, 0).address + index + offset, unbounded, unbounded};
    case Location::none:
    case Location::accumulators:
        break;
    }
    // Address 0 with no room on either side, so a transfer with any length doesn't fit.
    return {};
}

void QzCoreInferenceMapper::write(const Copy &copy, const RelativeAddress &reference, uint32_t &field) {
    // The field keeps the lower 32 bits of the address. It is recorded by its place in the image,
    // which must not move afterwards.
    field = resolveRelativeAddress(copy, reference, reference.data_offset).address;
    relocations_->record_reference(reference, &field);
}

void QzCoreInferenceMapper::mapBarriers(const Copy &copy, BarrierSet &barriers) const {
    // The second copy has the upper 32 barriers.
    setWaitMask(barriers, std::rotl(barriers.wait_mask_, 32 * copy.number));
    barriers.post_mask_ = std::rotl(barriers.post_mask_, 32 * copy.number);
}

} // namespace nn
