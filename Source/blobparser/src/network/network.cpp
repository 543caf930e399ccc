/*
 * Reads a verified blob into the records from which images are built, and computes how large such
 * an image is. The constructor does all the parsing: first the header with resources, tensor sizes
 * and performance metrics, then the binary and kernel data, the runtime settings and finally the
 * tasks. Input that can't be used ends in bp::fail_format(), so a network that exists has passed
 * these checks. copies(), arrayCounts() and imageSize() rely on the finished lists and resources.
 */
#include "network/network.h"

#include "graph_file_generated.h"
#include "network/tensor_desc.h"
#include "support/numbers.h"
#include "support/result.h"

#include <algorithm>

namespace nn {
namespace {

using bp::schema::GraphHeader;
using bp::schema::TensorReference;
using Tensors = flatbuffers::Vector<flatbuffers::Offset<TensorReference>>;

// Decides between dimensions of equal stride: of four dimensions the channels are the innermost.
constexpr uint64_t defaultOrder = 0x0123456789ABCEFD;

std::vector<uint64_t> readTensorSizes(const Tensors &tensors) {
    std::vector<uint64_t> sizes;
    sizes.reserve(tensors.size());
    for (const TensorReference *tensor : tensors) {
        const auto size = readTensorSize(*tensor, defaultOrder);
        // One tensor without a valid size rejects the whole blob.
        if (!size)
            bp::fail_format();
        sizes.push_back(*size);
    }
    return sizes;
}

constexpr uint8_t sliceResource = 6;

// The first one tells how busy the slices are, but the last one how many there are.
const bp::schema::ResourceEntry *findSliceEntry(const bp::schema::Resources &resources) {
    if (resources.processor_allocation())
        for (const auto *entry : *resources.processor_allocation())
            if (entry->kind() == sliceResource)
                return entry;
    return nullptr;
}

// Fills a 5 x 5 table. Rows may be short, but for the first one.
template <typename Table, typename T>
void readTable(const Table *table, T (&target)[5][5]) {
    const auto *rows = table ? table->rows() : nullptr;
    // Five rows and a full first row are required; further rows and values are ignored. A later
    // row that is missing its values or has only three leaves the remaining cells of the target as
    // they were.
    if (!rows || rows->size() < 5 || !rows->Get(0)->values() || rows->Get(0)->values()->size() < 5)
        bp::fail_format();
    for (uint32_t i = 0; i < 5; i++)
        if (const auto *values = rows->Get(i)->values())
            for (uint32_t j = 0; j < std::min(values->size(), 5u); j++)
                target[i][j] = values->Get(j);
}

} // namespace

// root_ refers to the blob's data instead of copying it, so the blob must stay in memory for as
// long as root_ is read. A blob without a header is accepted here and leaves the members that
// parseHeader() fills at their defaults.
QzCoreNetwork::QzCoreNetwork(const bp::verified_blob_t &blob, uint64_t flags)
    : flags_(flags), blob_size_(blob.size), root_(*blob.root) {
    const GraphHeader *const header = root_.header();
    if (header)
        parseHeader(*header);
    prepareBinaryData();
    prepareKernelData();
    if (header) {
        if (header->act_kernel_runtime())
            parseActRuntime(*header->act_kernel_runtime());
        const int8_t mode = header->dpu_perf_mode();
        // Modes other than 1 to 3 become 0. This is set even if the header describes no runtime.
        act_runtime_.dpu_perf_mode = mode >= 1 && mode <= 3 ? mode : 0;
    }
    parseTasks();
}

uint32_t QzCoreNetwork::copies() const {
    if (flags_ & BP_FLAG_SINGLE_COPY)
        return 1;
    const uint32_t slices = resources_.nn_slice_count_;
    // Slice counts other than 1 and 2 give no copies, and imageSize() then covers only what
    // precedes the first MappedInference.
    return slices == 1 ? 2 : slices == 2 ? 1 : 0;
}

ArrayCounts QzCoreNetwork::arrayCounts() const {
    return {invariants_.size(),   variants_.size(),     kernel_ranges_.size(),  invocations_.size(),
            dma_tasks_[0].size(), dma_tasks_[1].size(), barrier_configs_.size()};
}

uint64_t QzCoreNetwork::imageSize() const {
    // Laid out from offset 0 to get the length of one copy's arrays; each copy has a
    // MappedInference and arrays of its own.
    const uint64_t arrays = bp::align64(layOutArrays(arrayCounts(), 0)->end);
    return firstMappedInference + copies() * (sizeof(MappedInference) + arrays);
}

void QzCoreNetwork::parseHeader(const GraphHeader &header) {
    using bp::schema::TargetDevice;
    // A blob that names no device is accepted as well.
    if (header.device() != TargetDevice::NONE && header.device() != TargetDevice::JRP)
        bp::fail_format();
    if (const auto *version = header.version()) {
        const auto byte = [](uint32_t value) { return value & 0xFF; };
        // One byte for each part makes versions comparable as numbers: 3.34.1 is 0x032201 and
        // doesn't count as newer, 3.34.2 is 0x032202 and does. Without a version the flag stays
        // false.
        newer_blob_ =
            (byte(version->major()) << 16 | byte(version->minor()) << 8 | byte(version->patch())) > 0x32201;
    }
    if (const auto *modes = header.barrier_modes())
        dynamic_barriers_ = std::find(modes->begin(), modes->end(), 1) != modes->end();
    // The resources aren't really optional: parsePerformanceMetrics() below fails without an entry
    // for the slices.
    if (header.resources())
        parseResources(*header.resources());

    if (!header.net_input() || !header.net_output())
        bp::fail_format();
    inputs_ = readTensorSizes(*header.net_input());
    outputs_ = readTensorSizes(*header.net_output());
    if (const Tensors *profiling = header.profiling_output()) {
        profiling_outputs_ = readTensorSizes(*profiling);
        uint64_t offset = 0;
        for (const TensorReference *tensor : *profiling) {
            // Stored before its own size is added, so tensors of 64 and 128 bytes get the offsets
            // 0 and 64.
            profiling_offsets_.push_back(offset);
            offset += bp::profiling_size(*tensor);
        }
    }
    parsePerformanceMetrics(header.performance_metrics(), header.resources());
}

// Of several entries of a kind the last one counts.
void QzCoreNetwork::parseResources(const bp::schema::Resources &resources) {
    if (resources.processor_allocation())
        for (const auto *entry : *resources.processor_allocation())
            if (entry->kind() == sliceResource)
                resources_.nn_slice_count_ = bp::to_integer(entry->number());
    constexpr uint8_t scratchMemory = 1;
    constexpr uint8_t sliceMemory = 3;
    if (resources.memory_sizes()) {
        for (const auto *memory : *resources.memory_sizes()) {
            const bool isRead = memory->kind() == scratchMemory || memory->kind() == sliceMemory;
            // Checked before the conversion to an integer: 4294967295 is still accepted,
            // 4294967296 is not. Other kinds of memory are skipped whatever their size.
            if (isRead && memory->size() >= 0x1p32)
                bp::fail_format();
            if (memory->kind() == scratchMemory)
                resources_.ddr_scratch_length_ = bp::to_integer(memory->size());
            else if (memory->kind() == sliceMemory)
                resources_.nn_slice_length_ = bp::to_integer(memory->size());
        }
    }
}

void QzCoreNetwork::parsePerformanceMetrics(const bp::schema::PerformanceMetricsSpec *metrics,
                                            const bp::schema::Resources *resources) {
    // Takes the first entry, unlike the slice count: with two entries numbered 1 and 2 the
    // activity factor comes from the first, while parseResources() has stored 2.
    const auto *slices = resources ? findSliceEntry(*resources) : nullptr;
    if (!metrics || !slices)
        bp::fail_format();
    perf_metrics_.activity_factor = slices->activity_factor();
    readTable(metrics->scalability(), perf_metrics_.scalability);
    readTable(metrics->frequency_table(), perf_metrics_.ticks);
    perf_metrics_.freq_base = metrics->freq_base();
    perf_metrics_.freq_step = metrics->freq_step();
    perf_metrics_.bw_base = metrics->bw_base();
    perf_metrics_.bw_step = metrics->bw_step();
}

} // namespace nn
