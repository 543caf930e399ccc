// Turns the tasks of the blob into the records of the device.
#include "network/network.h"

#include "device/dma_descriptor.h"
#include "device/dpu.h"
#include "format/task_walk.h"
#include "graph_file_generated.h"
#include "support/result.h"

#include <algorithm>
#include <limits>

namespace nn {
namespace {

using bp::schema::ActKernelInvocationSpec;
using bp::schema::ActKernelTask;
using bp::schema::DMATaskSpec;
using bp::schema::DPUTask;
using bp::schema::Task;
using bp::schema::TransferAttributes;

// Takes the blob's explicit numbers as they stand, without the derivation and the checks of
// setupDmaFromShapes().
DmaTransaction setupDmaExplicit(const TransferAttributes &attributes) {
    DmaTransaction transfer;
    transfer.length = attributes.length();
    transfer.src_width = attributes.src_width();
    transfer.src_stride = attributes.src_stride();
    transfer.src_plane_stride = attributes.src_plane_stride();
    transfer.dst_width = attributes.dst_width();
    transfer.dst_stride = attributes.dst_stride();
    transfer.dst_plane_stride = attributes.dst_plane_stride();
    transfer.planes = attributes.planes();
    return transfer;
}

// A length of 4096 with 16 lines of 64 bytes per plane gives 4 planes. The divisions round down,
// so a length of 512 with the same lines gives 0, which callers have to handle. A shape without
// lines per plane counts as one plane, and a width of 0 as 1.
uint32_t planesOf(const TransferShape &shape) {
    if (shape.lines_per_plane == 0)
        return 1;
    return shape.total_length / shape.lines_per_plane / (shape.line_width ? shape.line_width : 1);
}

// Brings a side that is more contiguous than the other into planes and lines.
void fillContiguous(TransferShape &shape, bool otherHasPlanes, uint32_t planeLength) {
    // Equal width and stride, both 0 included, mean that the bytes of a plane follow each other
    // without gaps.
    const bool hasGaps = shape.line_width != shape.line_stride;
    if (otherHasPlanes && shape.plane_stride == 0) {
        // The plane must consist of whole lines; the test for 0 also protects the divisions here
        // and below.
        if (hasGaps && (shape.line_width == 0 || planeLength % shape.line_width))
            bp::fail_format();
        // The plane stride has to include the gaps: 1024 bytes in lines of 64 with a stride of 128
        // are 16 lines, so the next plane starts after 2048 bytes. Without gaps it starts after
        // 1024.
        const uint64_t stride =
            hasGaps ? uint64_t{planeLength / shape.line_width} * shape.line_stride : planeLength;
        if (stride > std::numeric_limits<int32_t>::max())
            bp::fail_format();
        shape.plane_stride = stride;
    }
    // A plane without gaps becomes one long line, while a side with gaps keeps its own lines.
    if (!hasGaps)
        shape.line_width = shape.line_stride = planeLength;
}

// Derives a transfer in which `length` is that of one plane: 4096 bytes in 4 planes give a length
// of 1024. The shapes are taken by value because fillContiguous() changes them.
DmaTransaction setupDmaFromShapes(TransferShape source, TransferShape destination, bool decompress) {
    if (source.too_large || destination.too_large)
        bp::fail_format();
    const bool sourceHasPlanes = source.plane_stride != 0;
    const bool destinationHasPlanes = destination.plane_stride != 0;
    // The source decides the number of planes unless the destination alone has a plane stride. In
    // that case a count that rounds down to 0 is raised to 1.
    uint32_t planes = planesOf(source);
    if (destinationHasPlanes && !sourceHasPlanes)
        planes = std::max(planesOf(destination), 1u);
    // The test for 0 must come first, as the remainder and the division below need a divisor.
    // What's left over after whole planes can't be expressed, so it's refused.
    if (planes == 0 || source.total_length % planes)
        bp::fail_format();
    // The engine steps through the planes of both sides together.
    if (sourceHasPlanes && destinationHasPlanes && planesOf(destination) != planes)
        bp::fail_format();
    const uint32_t planeLength = source.total_length / planes;
    // When decompressing, neither side may have lines or planes with strides; their zeros go into
    // the transfer unchanged.
    if (decompress) {
        for (const TransferShape &shape : {source, destination})
            if (shape.line_width || shape.line_stride || shape.plane_stride)
                bp::fail_format();
    } else {
        fillContiguous(source, destinationHasPlanes, planeLength);
        fillContiguous(destination, sourceHasPlanes, planeLength);
    }
    DmaTransaction transfer;
    transfer.length = planeLength;
    transfer.src_width = source.line_width;
    transfer.src_stride = source.line_stride;
    transfer.src_plane_stride = source.plane_stride;
    transfer.dst_width = destination.line_width;
    transfer.dst_stride = destination.line_stride;
    transfer.dst_plane_stride = destination.plane_stride;
    transfer.planes = planes;
    return transfer;
}

// Needs both `src` and `dst`, which parseDmaTask() checks before the call.
DmaTransaction readTransfer(const DMATaskSpec &spec) {
    TransferShape source;
    TransferShape destination;
    if (!readTransferShape(*spec.src(), source) || !readTransferShape(*spec.dst(), destination))
        bp::fail_format();
    // Explicit attributes take the place of the shapes, but shapes that can't be read have already
    // failed the task above.
    DmaTransaction transfer = spec.attributes() ? setupDmaExplicit(*spec.attributes())
                                                : setupDmaFromShapes(source, destination, spec.decompress());
    transfer.cfg = dmaBarrierEnable | (spec.decompress() ? dmaDecompress : 0) |
                   (spec.order_forced() ? dmaOrderForced : 0) | (spec.critical() ? dmaCritical : 0);
    return transfer;
}

// One that can't be used is no reason to refuse the network: it keeps its place among the arguments.
void readTensorAddresses(const flatbuffers::Vector<flatbuffers::Offset<bp::schema::TensorReference>> *tensors,
                         uint64_t flags, std::vector<RelativeAddress> &addresses) {
    if (tensors)
        for (const auto *tensor : *tensors)
            readRelativeAddress(*tensor, flags, addresses.emplace_back());
}

// Kinds of kernel that run code of the blob; the others are the runtime's own.
bool runsCode(uint8_t rangeType) {
    // Expects the numbers that startKernelRange() has translated, not the kernel types of the
    // blob: its types 0, 1 and 2 arrive here as 0, 4 and 1.
    return rangeType == 0 || rangeType == 1 || rangeType == 4;
}

// The data size of the whole range comes from the first invocation of the task that starts it, so
// that task must have an invocation with a data window. Later tasks that share the kernel don't
// change it.
void readKernelText(const ActKernelTask &spec, ActKernelRange &range, RelativeAddress &text) {
    const auto *first =
        spec.invocations() && spec.invocations()->size() ? spec.invocations()->Get(0) : nullptr;
    const auto *reference = spec.kernel()->kernel_text();
    if (!reference || !readKernelRelativeAddress(*reference, text) || !first || !first->data_window())
        bp::fail_format();
    range.code_size = reference->referenced_data_size();
    range.data_sec_size = first->data_window()->referenced_data_size();
}

void readInvocationRefs(const ActKernelInvocationSpec &spec, InvocationInfo &info) {
    if (!spec.data_window() || !readKernelRelativeAddress(*spec.data_window(), info.data_window) ||
        !spec.kernel_args() || !readKernelRelativeAddress(*spec.kernel_args(), info.arguments))
        bp::fail_format();
    // The performance packet is optional, and one located nowhere counts as absent; the data
    // window and arguments above are required.
    const auto *packet = spec.perf_packet_out();
    if (!packet || packet->locale() == bp::schema::MemoryLocation::None)
        return;
    if (!readKernelRelativeAddress(*packet, info.perf_packet) || info.perf_packet.location != Location::cmx)
        bp::fail_format();
    // The index is a mask with the bit of the tile: 1 for tile 0 and 2 for tile 1.
    // parseInvocation() must have set the tile before.
    info.perf_packet.index = 1u << info.tile;
}

} // namespace

// Goes over the tasks once per kind, so a DMA task between two DPU tasks doesn't keep them from
// sharing an invariant. reserveTasks() must come first, since parseBarrierConfigs() writes into
// the list that it sizes. The walk needs the barrier lists and records of all tasks as well as the
// configurations. linkBarriers() comes last because it chains barriers by hardware number, which
// in dynamic mode the walk chooses.
void QzCoreNetwork::parseTasks() {
    if (!root_.task_lists())
        return;
    reserveTasks();
    forEachTask(root_, [this](const Task &task) {
        if (const DMATaskSpec *dma = task.task_as_dma())
            parseDmaTask(task, *dma);
    });
    forEachTask(root_, [this](const Task &task) {
        if (const DPUTask *dpu = task.task_as_dpu())
            parseDpuTask(task, *dpu);
    });
    parseBarrierConfigs();
    forEachTask(root_, [this](const Task &task) {
        if (const ActKernelTask *kernel = task.task_as_act_kernel())
            parseActKernelTask(*kernel);
    });
    if (!(flags_ & BP_FLAG_NO_BARRIER_WALK))
        resolveBarrierDependencies();
    linkBarriers();
}

// Counts first, so that the limits are checked before any memory is requested for the records.
void QzCoreNetwork::reserveTasks() {
    size_t tasks = 0;
    size_t dmaTasks[2] = {};
    size_t invariants = 0;
    size_t variants = 0;
    size_t invocations = 0;
    size_t barriers = 0;
    forEachTask(root_, [&](const Task &task) {
        tasks++;
        if (const DMATaskSpec *dma = task.task_as_dma()) {
            dmaTasks[dma->port() & 1]++;
        } else if (const DPUTask *dpu = task.task_as_dpu()) {
            invariants++;
            variants += dpu->variants() ? dpu->variants()->size() : 0;
        } else if (const ActKernelTask *kernel = task.task_as_act_kernel()) {
            invocations += kernel->invocations() ? kernel->invocations()->size() : 0;
        } else if (configuredBarrier(task)) {
            barriers++;
        }
    });
    // Lists can share tasks, and tasks their parts, but all together must not outnumber the blob's bytes.
    if (tasks + variants + invocations > blob_size_)
        bp::fail_format();
    // Barrier numbers pass through 16-bit values in the walk and in linkBarriers(), so their count
    // is limited here.
    if (barriers > greatestBarrier)
        bp::fail_internal();
    for (int engine = 0; engine < 2; engine++) {
        dma_tasks_[engine].reserve(dmaTasks[engine]);
        dma_infos_[engine].reserve(dmaTasks[engine]);
    }
    invariants_.reserve(invariants);
    invariant_infos_.reserve(invariants);
    variants_.reserve(variants);
    invocations_.reserve(invocations);
    invocation_infos_.reserve(invocations);
    // Resized rather than reserved: parseBarrierConfigs() fills the entries by index, in dynamic
    // mode in whatever order the blob names them.
    barrier_configs_.resize(barriers);
}

void QzCoreNetwork::parseDmaTask(const Task &task, const DMATaskSpec &spec) {
    // The lowest bit of the port picks the engine, just as reserveTasks() counts them.
    const int engine = spec.port() & 1;
    // Record and info are added together, so one index finds both; resolveBarrierDependencies()
    // relies on that.
    DMATask &record = dma_tasks_[engine].emplace_back();
    DmaTaskInfo &info = dma_infos_[engine].emplace_back();
    // A task without a source or destination still gets its record and its barriers, so the walk
    // can count it.
    if (spec.src() && spec.dst()) {
        if (!readRelativeAddress(*spec.src(), flags_, info.source) ||
            !readRelativeAddress(*spec.dst(), flags_, info.destination) ||
            !dma_descriptor_from_transaction(readTransfer(spec), record.transaction_))
            bp::fail_format();
    }
    info.barrier_lists = takeBarrierLists(task.associated_barriers());
}

// A task without variants leaves no records, and its barriers aren't taken. Otherwise each variant
// gets a record that points to the current invariant.
void QzCoreNetwork::parseDpuTask(const Task &task, const DPUTask &spec) {
    if (!spec.variants())
        return;
    for (const auto *variant : *spec.variants()) {
        if (!spec.invariant())
            bp::fail_internal();
        const DpuTask context{*spec.invariant(), *variant, resources_.nn_slice_count_};
        // Tasks share their settings only with the task before, and only if both name the same table.
        if (spec.invariant() != last_invariant_) {
            last_invariant_ = spec.invariant();
            DpuTaskInfo &info = invariant_infos_.emplace_back();
            // The barriers come from the task that starts the invariant; the lists of later tasks
            // sharing it aren't read.
            info.barrier_lists = takeBarrierLists(task.associated_barriers());
            buildDpuInvariantRegisters(context, newer_blob_, flags_, invariants_.emplace_back(), info);
        }
        DPUInvariant &invariant = invariants_.back();
        // A count of 0 after the increment means that the field has wrapped. The walk uses this
        // count as the amount taken from the barriers, so it has to be exact.
        if (++invariant.variant_count_ == 0)
            bp::fail_unsupported();
        // The walk handles barriers per invariant and has no place for lists of a single variant.
        const BarrierLists barriers = barrierLists(variant->barriers());
        if (barriers.waits || barriers.updates)
            bp::fail_unsupported();
        dpu_runtime::DPUVariant &record = variants_.emplace_back();
        record.invariant_index_ = invariants_.size() - 1;
        buildDpuVariantRegisters(context, invariant_infos_.back().operation, invariant, record);
    }
}

// Starts a new range whenever the kernel table differs from that of the kernel task before:
// kernels A, A, B, A give three ranges, as A isn't looked up again.
void QzCoreNetwork::parseActKernelTask(const ActKernelTask &spec) {
    if (!spec.kernel())
        bp::fail_internal();
    if (spec.kernel() != last_kernel_) {
        last_kernel_ = spec.kernel();
        startKernelRange(spec);
    }
    if (spec.invocations())
        for (const ActKernelInvocationSpec *invocation : *spec.invocations())
            parseInvocation(*invocation);
}

void QzCoreNetwork::startKernelRange(const ActKernelTask &spec) {
    constexpr uint8_t rangeTypes[] = {0, 4, 1, 5, 6, 7};
    constexpr uint32_t kernelWindow = 0x1D000000;
    const auto &kernel = *spec.kernel();
    if (kernel.type() >= std::size(rangeTypes))
        bp::fail_internal();
    // Range and text are added in step. The text address stays as constructed for kinds that run
    // no code of the blob.
    ActKernelRange &range = kernel_ranges_.emplace_back();
    RelativeAddress &text = kernel_texts_.emplace_back();
    range.type = rangeTypes[kernel.type()];
    if (runsCode(range.type)) {
        // The entry is an offset into the window: 0x100 becomes 0x1D000100.
        range.kernel_entry = kernel.kernel_entry() + kernelWindow;
        readKernelText(spec, range, text);
    }
}

// Belongs to the range added last, so parseActKernelTask() has to start one before the first call.
void QzCoreNetwork::parseInvocation(const ActKernelInvocationSpec &spec) {
    ActKernelRange &range = kernel_ranges_.back();
    range.kernel_invo_count++;

    InvocationInfo &info = invocation_infos_.emplace_back();
    info.barrier_lists = takeBarrierLists(spec.associated_barriers());
    // Both lists are required unless the flag relaxes it; the reference that holds them is
    // required either way.
    const bool complete = info.barrier_lists.waits && info.barrier_lists.updates;
    if (!spec.associated_barriers() || !(complete || (flags_ & BP_FLAG_RELAXED_KERNELS)))
        bp::fail_unsupported();
    info.tile = spec.tile();
    // Must come before readInvocationRefs(), which shifts by the tile.
    if (info.tile > 1)
        bp::fail_internal();
    if (runsCode(range.type))
        readInvocationRefs(spec, info);
    if (flags_ & BP_FLAG_DEFERRED_USER_BUFFERS) {
        // These can be shared as well.
        kernel_tensors_ +=
            (spec.inputs() ? spec.inputs()->size() : 0) + (spec.outputs() ? spec.outputs()->size() : 0);
        if (kernel_tensors_ > blob_size_)
            bp::fail_format();
        readTensorAddresses(spec.inputs(), flags_, info.inputs);
        readTensorAddresses(spec.outputs(), flags_, info.outputs);
    }

    ActKernelInvocation &record = invocations_.emplace_back();
    // Taken after the record is added, so the last index is its own. It's also the index of its
    // info.
    record.invo_index = invocations_.size() - 1;
    record.kernel_range_index = kernel_ranges_.size() - 1;
}

} // namespace nn
