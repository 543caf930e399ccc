// Copies beside memcpy, and what a task costs in networks of different sizes.
#include "graph_file_generated.h"
#include "tensorblob.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <memory>
#include <vector>

namespace {

using namespace bp::schema;
using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

template <typename T>
auto five(FlatBufferBuilder &builder, Offset<T> table) {
    // One table, referred to five times; the buffer holds it only once.
    return builder.CreateVector(std::vector<Offset<T>>(5, table));
}

// FlatBuffers doesn't allow a table or vector to be built while another table is open. Everything
// the header refers to is therefore finished before GraphHeaderBuilder starts.
Offset<GraphHeader> createHeader(FlatBufferBuilder &builder) {
    const std::vector<Offset<ResourceEntry>> entries{CreateResourceEntry(builder, 6, 2)};
    const std::vector<Offset<MemoryResource>> memory{CreateMemoryResource(builder, 1, 4096)};
    const auto resources =
        CreateResources(builder, builder.CreateVector(entries), 0, builder.CreateVector(memory));
    // Five references to one row of five zeros, and the same for the ticks.
    const auto floats = five(builder, CreateFloatRow(builder, builder.CreateVector(std::vector<float>(5))));
    const auto ticks = five(builder, CreateTickRow(builder, builder.CreateVector(std::vector<uint64_t>(5))));
    const auto metrics = CreatePerformanceMetricsSpec(builder, 0, 0, 0, 0, CreateFloatTable(builder, floats),
                                                      CreateTickTable(builder, ticks));
    // An empty vector is still present in the buffer, unlike a field that isn't added.
    const auto none = builder.CreateVector(std::vector<Offset<TensorReference>>());
    GraphHeaderBuilder header(builder);
    header.add_resources(resources);
    header.add_performance_metrics(metrics);
    header.add_net_input(none);
    header.add_net_output(none);
    return header.Finish();
}

Offset<TensorReference> createTensor(FlatBufferBuilder &builder, uint64_t offset) {
    const auto dimensions = builder.CreateVector(std::vector<uint32_t>{1, 1, 8, 8});
    // From the end, each stride is the one behind it times a dimension: 1, 8 * 1 = 8, 8 * 8 = 64,
    // 1 * 64 = 64. A tensor thus spans 64, which is also the distance between the two offsets that
    // blobOfTransfers uses, so source and target don't overlap.
    const auto strides = builder.CreateVector(std::vector<float>{1, 64, 64, 8, 1});
    const auto index = builder.CreateVector(std::vector<uint32_t>{0});
    const auto data = CreateIndirectDataReference(builder, offset);
    TensorReferenceBuilder tensor(builder);
    tensor.add_dimensions(dimensions);
    tensor.add_strides(strides);
    tensor.add_locale_index(index);
    tensor.add_locale(MemoryLocation::VPU_DDR_Heap);
    tensor.add_data(data);
    return tensor.Finish();
}

// Transfers within the scratch buffer, each with tables of its own, in a chain of up to 0x7FFF barriers.
std::vector<uint8_t> blobOfTransfers(uint32_t count) {
    FlatBufferBuilder builder;
    const auto header = createHeader(builder);
    // One barrier between each two neighbours, up to the limit. The count must be at least 1,
    // since count - 1 would wrap at 0.
    const uint32_t barriers = std::min(count - 1, 0x7FFFu);
    std::vector<Offset<Task>> tasks;
    for (uint32_t i = 0; i < barriers; i++) {
        // The first argument repeats after 64 barriers: barrier 64 gets 0 again.
        const auto configuration =
            CreateBarrierConfigurationTask(builder, CreateBarrier(builder, i % 64, 1, 1));
        const auto controller =
            CreateControllerTask(builder, ControllerSubTask::barrier_configuration, configuration.Union());
        tasks.push_back(CreateTask(builder, 0, 0, 0, 0, SpecificTask::controller, controller.Union()));
    }
    for (uint32_t i = 0; i < count; i++) {
        // The condition serves as the vector's length, 0 or 1. With three transfers there are two
        // barriers: transfer 0 updates 0, transfer 1 waits for 0 and updates 1, transfer 2 waits
        // for 1. For i = 0 the value i - 1 wraps, but no element takes it. Of 100,000 transfers
        // those after number 32,767 have no barriers at all.
        const auto waits = builder.CreateVector(std::vector<uint32_t>(i > 0 && i <= barriers, i - 1));
        const auto updates = builder.CreateVector(std::vector<uint32_t>(i < barriers, i));
        const auto references = CreateBarrierReference(builder, waits, updates);
        const auto dma = CreateDMATaskSpec(builder, createTensor(builder, 0), createTensor(builder, 64));
        tasks.push_back(CreateTask(builder, 0, 0, 0, references, SpecificTask::dma, dma.Union()));
    }
    const std::vector<Offset<TaskList>> lists{CreateTaskList(builder, builder.CreateVector(tasks))};
    builder.Finish(CreateGraphFile(builder, header, builder.CreateVector(lists)), "BLOB");
    // Copied out, because the builder frees its buffer on return.
    return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

std::vector<uint8_t> blobOfConstants(size_t bytes) {
    FlatBufferBuilder builder;
    const auto header = createHeader(builder);
    // The data are 64-bit words while the length below is in bytes, so bytes should be a multiple
    // of 8.
    const auto data = builder.CreateVector(std::vector<uint64_t>(bytes / 8, 0x0123456789ABCDEF));
    BinaryDataBuilder section(builder);
    section.add_underlying_type(DType::U8);
    section.add_length(bytes);
    section.add_data(data);
    const std::vector<Offset<BinaryData>> sections{section.Finish()};
    builder.Finish(CreateGraphFile(builder, header, 0, 0, builder.CreateVector(sections)), "BLOB");
    return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

// The caller owns the parser and gives it back with bpParserDestroy. A failure ends the program,
// as there would be nothing to measure.
bp_parser_t *create(const std::vector<uint8_t> &blob) {
    const bp_blob_desc_t desc{blob.data(), blob.size(), 2};
    bp_parser_t *parser = nullptr;
    if (bpParserCreate(&desc, BP_FLAG_JRP, &parser) != BP_RESULT_SUCCESS)
        std::abort();
    return parser;
}

// Sizes the buffer on the first call.
void fill(bp_parser_t *parser, uint32_t kind, std::unique_ptr<uint8_t, decltype(&std::free)> &buffer) {
    uint64_t size = 0;
    // Without a target this call only asks for the size. It is made on each fill, so the timed
    // loops include it.
    bpParserGetBuffer(parser, kind, nullptr, &size, nullptr);
    // Later calls reuse the memory, which keeps the allocation out of the timed loops. It comes
    // from aligned_alloc, hence std::free as the deleter.
    if (!buffer)
        buffer.reset(static_cast<uint8_t *>(std::aligned_alloc(64, size)));
    auto target = reinterpret_cast<uint64_t>(buffer.get());
    if (bpParserGetBuffer(parser, kind, nullptr, &size, &target) != BP_RESULT_SUCCESS)
        std::abort();
}

// 64 MiB, or 67,108,864 bytes. Both copying benchmarks use it, so that their rates can be
// compared.
constexpr size_t constantBytes = 64 << 20;

void copyWithMemcpy(benchmark::State &state) {
    // Filling both vectors touches their pages before the clock starts.
    const std::vector<uint8_t> source(constantBytes, 1);
    std::vector<uint8_t> target(constantBytes);
    for (auto _ : state) {
        std::memcpy(target.data(), source.data(), constantBytes);
        // Makes the compiler assume that memory is read here, so that it doesn't drop a copy whose
        // result is never used.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * constantBytes);
}
BENCHMARK(copyWithMemcpy);

void copyConstants(benchmark::State &state) {
    const std::vector<uint8_t> blob = blobOfConstants(constantBytes);
    bp_parser_t *const parser = create(blob);
    std::unique_ptr<uint8_t, decltype(&std::free)> buffer(nullptr, std::free);
    // This first fill allocates the buffer and touches its pages outside the timed loop.
    fill(parser, BP_BUFFER_CONSTANTS, buffer);
    for (auto _ : state)
        fill(parser, BP_BUFFER_CONSTANTS, buffer);
    state.SetBytesProcessed(state.iterations() * constantBytes);
    bpParserDestroy(parser);
}
BENCHMARK(copyConstants);

size_t allocatedBytes() {
    const struct mallinfo2 info = mallinfo2();
    // malloc maps large blocks on their own and counts them in hblkhd alone; without it they would
    // be missing from the sum.
    return info.uordblks + info.hblkhd;
}

void createParser(benchmark::State &state) {
    const std::vector<uint8_t> blob = blobOfTransfers(state.range(0));
    const size_t before = allocatedBytes();
    bp_parser_t *const parser = create(blob);
    // Has to be read while the parser is still alive. 5,000,000 bytes more with 10,000 tasks would
    // show as 500.
    state.counters["bytes_per_task"] = static_cast<double>(allocatedBytes() - before) / state.range(0);
    bpParserDestroy(parser);
    // Times creation and destruction together.
    for (auto _ : state)
        bpParserDestroy(create(blob));
    // Inverting the rate gives seconds per task: 1,000 rounds of 1,000 tasks in 2 s are 2
    // microseconds each.
    state.counters["per_task"] = benchmark::Counter(
        state.iterations() * state.range(0), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(createParser)->Arg(1'000)->Arg(10'000)->Arg(100'000);

void buildImage(benchmark::State &state) {
    const std::vector<uint8_t> blob = blobOfTransfers(state.range(0));
    bp_parser_t *const parser = create(blob);
    // Taken after the parser is made, so that only what the first fill adds is counted.
    const size_t before = allocatedBytes();
    std::unique_ptr<uint8_t, decltype(&std::free)> buffer(nullptr, std::free);
    fill(parser, BP_BUFFER_INFERENCE, buffer);
    uint64_t image = 0;
    bpParserGetBuffer(parser, BP_BUFFER_INFERENCE, nullptr, &image, nullptr);
    // The buffer for the image is part of the growth but belongs to the caller. Taking off its
    // size leaves the memory that building the image adds besides.
    state.counters["bytes_per_task"] =
        static_cast<double>(allocatedBytes() - before - image) / state.range(0);
    for (auto _ : state)
        fill(parser, BP_BUFFER_INFERENCE, buffer);
    state.counters["per_task"] = benchmark::Counter(
        state.iterations() * state.range(0), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    bpParserDestroy(parser);
}
// The same sizes as for createParser, so that the two costs per task can be set side by side.
BENCHMARK(buildImage)->Arg(1'000)->Arg(10'000)->Arg(100'000);

} // namespace

BENCHMARK_MAIN();
