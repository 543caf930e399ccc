// Activation kernels, user buffers and what the second tile gets.
#include "support.h"

#include <gtest/gtest.h>

#include "device/image.h"
#include "mapping/patch_table.h"

namespace {

// Builds images of networks with activation kernels and compares single records with the expected
// addresses, indexes and results. The tests edit a network's text, make a blob of it, and read
// records at fixed offsets or by way of the MappedInference at 384. addresses() gives each buffer
// a base of its own, so 0x40000C20 can be recognized as a place in the kernel data; its lists are
// static because the returned struct only points to them. Wrong input shows up at one of two
// points: tasks when the parser is created, references when the image is filled.
bp_buffer_info_t addresses() {
    static const uint64_t inputs[] = {0x50000000, 0x58000000};
    static const uint64_t output = 0x60000000;
    bp_buffer_info_t info = {};
    info.constants = 0x20000000;
    info.scratch = 0x30000000;
    info.inference = 0x10000000;
    info.kernel_data = 0x40000000;
    info.inputs = inputs;
    info.outputs = &output;
    info.profiling = 0x70000000;
    return info;
}

TEST(Kernels, OneSliceRunsOnBothTiles) {
    const Parser parser(blobOf(kernelNetwork), BP_FLAG_JRP);
    ASSERT_EQ(parser.created(), BP_RESULT_SUCCESS);
    EXPECT_EQ(parser.size(BP_BUFFER_KERNEL_DATA), 3296u);
    EXPECT_EQ(parser.size(BP_BUFFER_PROFILING), 76u);
    bp_buffer_info_t info = addresses();
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE, &info);
    ASSERT_EQ(image.size(), 0xD80u);

    // The second tile's records follow the first's in the same order, each 0x240 bytes further on:
    // 0x900 + 0x240 = 0xB40.
    const struct {
        uint32_t cmx;
        uint32_t range, invocation, tasks, barriers; // where the records lie
        int tile;
    } copies[] = {{0x2E000000, 0x900, 0x940, 0x980, 0xB00, 0}, {0x2E200000, 0xB40, 0xB80, 0xBC0, 0xD40, 1}};
    for (const auto &copy : copies) {
        // The two MappedInference records lie 960 bytes apart, and 384 + 2 * 960 = 0x900 is where
        // the first kernel range starts.
        const auto mapped = image.at<nn::MappedInference>(384 + copy.tile * 960);
        // Each copy gives its DMA tasks to the engine with its tile's number and leaves the other
        // engine's list empty.
        EXPECT_EQ(mapped.dmaTasks_[copy.tile].count, 3u);
        EXPECT_EQ(mapped.dmaTasks_[1 - copy.tile].count, 0u);
        const nn::ActRuntimeConfig &runtime = mapped.vqxRtConfigs_;
        EXPECT_EQ(runtime.runtime_entry, 0x1C000040u);
        EXPECT_EQ(runtime.act_rt_window_base, 0x40000400u);
        // Two stacks, as far apart as stack_size says: 0x20 = 32. The places after them stay 0.
        EXPECT_EQ(runtime.stack_frames[0], 0x40000C20u);
        EXPECT_EQ(runtime.stack_frames[1], 0x40000C40u);
        EXPECT_EQ(runtime.stack_frames[2], 0u);
        EXPECT_EQ(runtime.stack_size, 32u);
        EXPECT_EQ(runtime.use_schedule_embedded_rt, 1);
        EXPECT_EQ(runtime.runtime_version, 0x20003u);
        EXPECT_EQ(runtime.perf_metrics_mask, 0x18000000u);

        const auto range = image.at<nn::ActKernelRange>(copy.range);
        EXPECT_EQ(range.kernel_entry, 0x1D000010u);
        EXPECT_EQ(range.text_window_base, 0x40000800u);
        EXPECT_EQ(range.code_size, 200u);
        EXPECT_EQ(range.data_sec_size, 48u);

        const auto invocation = image.at<nn::ActKernelInvocation>(copy.invocation);
        // The invocation names its range by an address in the tile's own memory, not by the
        // range's place in the image.
        EXPECT_EQ(invocation.range_, copy.cmx + 0xE900);
        // Both copies share the arguments and the data window in the kernel data, but each writes
        // its perf packet to its own tile.
        EXPECT_EQ(invocation.kernel_args, 0x40000C88u);
        EXPECT_EQ(invocation.data_window_base, 0x40000C00u);
        EXPECT_EQ(invocation.perf_packet_out, copy.cmx + 0x14100);
        // The shift is by 32 * tile, as * binds tighter than <<. The second copy's barriers start
        // at 32, so barrier 0 is bit 0 on tile 0 and bit 32 on tile 1.
        EXPECT_EQ(invocation.barriers_.wait_mask_, 1ull << 32 * copy.tile);
        EXPECT_EQ(invocation.barriers_.post_mask_, 2ull << 32 * copy.tile);
        EXPECT_EQ(invocation.barriers_.group_, 1 + 4 * copy.tile);
        EXPECT_EQ(invocation.invo_tile, copy.tile);

        nn::DMATask tasks[3];
        for (int i = 0; i < 3; i++)
            tasks[i] = image.at<nn::DMATask>(copy.tasks + i * 128);
        EXPECT_EQ(tasks[0].transaction_.src, 0x58000000u);
        EXPECT_EQ(tasks[0].transaction_.dst, 0x30000040u);
        // Links are addresses in the tile's memory, so they differ between the copies, while src
        // and dst outside of it are the same. The last of the three tasks has link 0.
        EXPECT_EQ(tasks[0].transaction_.link_address, copy.cmx + 0x4480);
        EXPECT_EQ(tasks[1].transaction_.dst, 0x60000000u);
        EXPECT_EQ(tasks[2].transaction_.dst, 0x7000000Cu); // after the first profiling output
        EXPECT_EQ(tasks[2].transaction_.link_address, 0u);
        EXPECT_EQ(tasks[0].transaction_.barriers.prod_mask, 1ull << 32 * copy.tile);
        EXPECT_EQ(tasks[1].transaction_.barriers.cons_mask, 2ull << 32 * copy.tile);
        // A barrier record takes 8 bytes, so this is the copy's second barrier: real id 1 on tile
        // 0 and 1 + 32 = 33 on tile 1.
        EXPECT_EQ(image.at<nn::BarrierConfig>(copy.barriers + 8).real_id_, 1 + 32 * copy.tile);
    }
}

// Some kinds are the runtime's own: nothing is read of their code.
TEST(Kernels, KindsOfKernels) {
    const std::string code = "kernel_entry: 32, kernel_text: {locale: GFEmbeddedKernel, locale_offset: 1, "
                             "referenced_data_size: 100}";
    const std::string invocation = partOf(kernelNetwork, "invocations.0");
    const auto task = [](const std::string &kernel, const std::string &invocations) {
        return "{task_type: act_kernel, task: {kernel: {" + kernel + "}, invocations: [" + invocations +
               "]}}";
    };
    // Has another data size than the original and goes first in its task, which shows which
    // invocation the range takes data_sec_size from: the first, hence 16 and not 48 in the table
    // below.
    const std::string second = with(invocation, "tile: 1, data_window.referenced_data_size: 16");
    const std::string network =
        with(kernelNetwork,
             "number: 2, stacks.2: {locale: GFEmbeddedKernel}, stacks.3: {locale: GFEmbeddedKernel}, "
             "content.6: " +
                 task("type: 2, " + code, second + ", " + invocation) +
                 ", content.7: " + task("type: 3, " + code, "{associated_barriers: {}}") +
                 ", content.8: " + task("type: 1, " + code, invocation) +
                 ", content.9: " + task("type: 4", "{associated_barriers: {}}") +
                 ", content.10: " + task("type: 5", "{associated_barriers: {}}"));
    const Parser parser(blobOf(network), BP_FLAG_JRP | BP_FLAG_RELAXED_KERNELS | BP_FLAG_NO_BARRIER_WALK);
    ASSERT_EQ(parser.created(), BP_RESULT_SUCCESS);
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
    const auto mapped = image.at<nn::MappedInference>(384);

    // In the order of the tasks: the network's own kernel, then content.6 to content.10. The third
    // entry comes from a task that does name code, and still its entry and sizes are 0.
    const struct {
        uint32_t type, entry, codeSize, dataSize, invocations;
    } ranges[] = {{0, 0x1D000010, 200, 48, 1},
                  {1, 0x1D000020, 100, 16, 2},
                  {5, 0, 0, 0, 1},
                  {4, 0x1D000020, 100, 48, 1},
                  {6, 0, 0, 0, 1},
                  {7, 0, 0, 0, 1}};
    ASSERT_EQ(mapped.actKRanges.count, std::size(ranges));
    for (size_t i = 0; i < std::size(ranges); i++) {
        // No addresses were given to filled(), so the image's base is 0 and a device address is
        // also an offset into the buffer. Ranges are 24 bytes apart, invocations 56.
        const auto range = image.at<nn::ActKernelRange>(mapped.actKRanges.address + i * 24);
        EXPECT_EQ(range.type, ranges[i].type) << i;
        EXPECT_EQ(range.kernel_entry, ranges[i].entry) << i;
        EXPECT_EQ(range.code_size, ranges[i].codeSize) << i;
        EXPECT_EQ(range.data_sec_size, ranges[i].dataSize) << i;
        EXPECT_EQ(range.kernel_invo_count, ranges[i].invocations) << i;
    }
    // Invocations of all ranges form one list, in task order. Those without a perf_packet_out have
    // packet 0; the others get an address on the tile they run on.
    const struct {
        uint32_t range, tile, packet;
    } invocations[] = {{0, 0, 0x2E014100}, {1, 1, 0x2E214100}, {1, 0, 0x2E014100}, {2, 0, 0},
                       {3, 0, 0x2E014100}, {4, 0, 0},          {5, 0, 0}};
    ASSERT_EQ(mapped.act_kernel_invocations.count, std::size(invocations));
    for (size_t i = 0; i < std::size(invocations); i++) {
        const auto record = image.at<nn::ActKernelInvocation>(mapped.act_kernel_invocations.address + i * 56);
        EXPECT_EQ(record.invo_index, i);
        EXPECT_EQ(record.kernel_range_index, invocations[i].range) << i;
        // Ranges are looked up in tile 0's memory even by the invocation on tile 1. Range 3 is at
        // 0x2E00E900 + 3 * 24 = 0x2E00E948.
        EXPECT_EQ(record.range_, 0x2E00E900 + invocations[i].range * 24) << i;
        EXPECT_EQ(record.invo_tile, invocations[i].tile) << i;
        EXPECT_EQ(record.perf_packet_out, invocations[i].packet) << i;
    }

    // The tensors' places in the arguments: two inputs and an output for kinds 0 and 4, none for kind 1.
    bp_buffer_info_t info = {};
    const Buffer table = parser.filled(BP_BUFFER_PATCH_TABLE, &info);
    int places = 0;
    for (size_t i = 0; i < table.size(); i += sizeof(bp::JRP::AddressPatchEntry))
        places += table.at<bp::JRP::AddressPatchEntry>(i).op == bp::JRP::patch_op_kernel_args;
    // One invocation each for kinds 0 and 4, with three places: 2 * 3 = 6. Kind 1 has two
    // invocations, which would add another 6 if they were counted.
    EXPECT_EQ(places, 6);
}

// Five stacks are given here. The first four fill stack_frames, and the window's base is compared
// as well to show that the fifth, at data_offset 64, hasn't overwritten it.
TEST(Kernels, TheDeviceHasRoomForFourStacks) {
    const Parser parser(
        blobOf(with(
            kernelNetwork,
            "stacks.2: {locale: GFEmbeddedKernel}, stacks.3: {locale: GFEmbeddedKernel, data_offset: 32}, "
            "stacks.4: {locale: GFEmbeddedKernel, data_offset: 64}")),
        BP_FLAG_JRP);
    bp_buffer_info_t info = addresses();
    const auto mapped = parser.filled(BP_BUFFER_INFERENCE, &info).at<nn::MappedInference>(384);
    EXPECT_EQ(mapped.vqxRtConfigs_.stack_frames[2], 0x40000400u);
    EXPECT_EQ(mapped.vqxRtConfigs_.stack_frames[3], 0x40000420u);
    EXPECT_EQ(mapped.vqxRtConfigs_.act_rt_window_base, 0x40000400u);
}

TEST(Kernels, RuntimeSettings) {
    // Returns the settings from the first MappedInference only. It doesn't look at the results of
    // the calls, so the changes have to give a network that can be built.
    const auto runtimeOf = [](const std::string &changes) {
        const Parser parser(blobOf(with(kernelNetwork, changes)), BP_FLAG_JRP);
        bp_buffer_info_t info = addresses();
        return parser.filled(BP_BUFFER_INFERENCE, &info).at<nn::MappedInference>(384).vqxRtConfigs_;
    };
    // 0x14000008 has bits 28, 26 and 3 set. 3 and 26 are the first codes of the two lists; the
    // second ones, 13 and 27, leave no bit.
    EXPECT_EQ(
        runtimeOf(
            "act_kernel_runtime.perf_config: {first_flag: 1, first_codes: [3, 13], second_codes: [26, 27]}")
            .perf_metrics_mask,
        0x14000008u);
    EXPECT_EQ(runtimeOf("act_kernel_runtime.perf_config: {second_flag: 2}").perf_metrics_mask, 0x8000000u);

    // Code that isn't a kernel of its own.
    const std::string code = "act_kernel_runtime: {kernel: null, runtime_code: {locale: GFEmbeddedKernel, "
                             "locale_offset: 1, referenced_data_size: ";
    const nn::ActRuntimeConfig runtime = runtimeOf(code + "200}}");
    // Such code has no entry of its own: its size goes to code_window_buffer_size, and only the
    // window's base tells where it is.
    EXPECT_EQ(runtime.use_schedule_embedded_rt, 0);
    EXPECT_EQ(runtime.runtime_entry, 0u);
    EXPECT_EQ(runtime.code_window_buffer_size, 200u);
    EXPECT_EQ(runtime.act_rt_window_base, 0x40000400u);
    // With neither a kernel nor code the base is 0, which is accepted. Code of 0 bytes, in
    // contrast, is refused when the parser is created.
    EXPECT_EQ(runtimeOf("act_kernel_runtime.kernel: null").act_rt_window_base, 0u);
    EXPECT_EQ(createResult(with(kernelNetwork, code + "0}}")), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST(Kernels, DataAtFixedPlaces) {
    const Parser parser(
        blobOf(with(kernelNetwork,
                    "stacks.0: {locale: VPU_CMX_NN, locale_offset: 0, data_offset: 64}, "
                    "data_window: {locale: AbsoluteAddr, locale_offset: 7, data_offset: 0x12345400}, "
                    "kernel_args: {locale: KernelsBuffer, locale_offset: 0x800, data_offset: 8}")),
        BP_FLAG_JRP);
    bp_buffer_info_t info = addresses();
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE, &info);
    const auto invocation = image.at<nn::ActKernelInvocation>(0x940);
    // A stack in the tiles' memory moves with the copy: offset 64 is 0x40 on tile 0 and again on
    // tile 1, 0x200000 higher.
    EXPECT_EQ(image.at<nn::MappedInference>(384).vqxRtConfigs_.stack_frames[0], 0x2E014040u);
    EXPECT_EQ(image.at<nn::MappedInference>(384 + 960).vqxRtConfigs_.stack_frames[0], 0x2E214040u);
    // For AbsoluteAddr, data_offset is the whole address; the locale_offset of 7 isn't added.
    EXPECT_EQ(invocation.data_window_base, 0x12345400u);
    // Both offsets count: 0x800 + 8 = 0x808, which gives 0x40000C08.
    EXPECT_EQ(invocation.kernel_args, 0x40000400u + 0x808); // from the first section on
}

// The data window gets an absolute address that is a multiple of 1024, so moving kernel_data below
// can't put it out of place, and the failure comes from the code.
TEST(Kernels, AFailedBuildLeavesNoTrace) {
    const Parser parser(
        blobOf(with(kernelNetwork, "data_window: {locale: AbsoluteAddr, data_offset: 0x12345400}")),
        BP_FLAG_JRP);
    bp_buffer_info_t info = addresses();
    const Buffer expected = parser.filled(BP_BUFFER_INFERENCE, &info);
    info.kernel_data += 16; // code needs windows of 1024 bytes
    Buffer image(expected.size());
    EXPECT_EQ(parser.fill(BP_BUFFER_INFERENCE, &info, image), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    // The records are filled in although the call fails. Window bases stay at multiples of 1024,
    // and the 16 bytes go into the entries: 0x1D000010 becomes 0x1D000020, and 0x1C000040 becomes
    // 0x1C000050.
    EXPECT_EQ(image.at<nn::ActKernelRange>(0x900).text_window_base, 0x40000800u);
    EXPECT_EQ(image.at<nn::ActKernelRange>(0x900).kernel_entry, 0x1D000020u);
    EXPECT_EQ(image.at<nn::MappedInference>(384).vqxRtConfigs_.act_rt_window_base, 0x40000400u);
    EXPECT_EQ(image.at<nn::MappedInference>(384).vqxRtConfigs_.runtime_entry, 0x1C000050u);
    info.kernel_data -= 16;
    // The same parser and the same buffer are used again, so anything kept from the failed call,
    // in either of them, would show up in the comparison.
    EXPECT_EQ(parser.fill(BP_BUFFER_INFERENCE, &info, image), BP_RESULT_SUCCESS);
    EXPECT_EQ(std::memcmp(image.data(), expected.data(), image.size()), 0);
}

TEST(Kernels, ImagesBuiltInPlaceKeepWhatTheyDoNotDescribe) {
    const Parser parser(
        blobOf(with(kernelNetwork, "content.5.task.src.locale: GraphFile, "
                                   "binary_data: [{underlying_type: U8, length: 16, data: [1, 2]}]")),
        BP_FLAG_JRP);
    const bp_buffer_info_t info = addresses();
    // Filled by position, so the values have to follow the order of the struct's fields.
    bp_buffer_info_io_t infoIo = {
        info.constants, info.scratch,    info.inference, info.inputs, 0, info.outputs, 0,
        info.profiling, info.kernel_data};
    bp_buffer_info_t same = info;
    const Buffer expected = parser.filled(BP_BUFFER_INFERENCE, &same);
    // Starts as 0xFF, so that a byte the build didn't write can be told from one it set to 0.
    Buffer image(expected.size(), 0xFF);
    ASSERT_EQ(parser.fill(BP_BUFFER_INFERENCE_IO, &infoIo, image), BP_RESULT_SUCCESS);
    int kept = 0;
    for (size_t i = 0; i < image.size(); i++) {
        const bool different = image.data()[i] != expected.data()[i];
        // A byte may differ in one way only: still 0xFF here and 0 in the ordinary image. Any
        // other difference means that the two builds disagree about a value.
        EXPECT_TRUE(!different || (image.data()[i] == 0xFF && expected.data()[i] == 0)) << i;
        kept += different;
    }
    // A build that cleared the buffer first would pass the loop without a difference. More than
    // 1552 untouched bytes rule that out.
    EXPECT_GT(kept, 2 * 776);

    // Without slices there is nothing to run, and no count is left over.
    const Parser none(blobOf(with(kernelNetwork, "number: 0, act_kernel_runtime: null, task_lists: null, "
                                                 "kernel_data: null")),
                      BP_FLAG_JRP);
    ASSERT_EQ(none.created(), BP_RESULT_SUCCESS);
    // With 0xFF everywhere, a count that the build skipped would read as 0xFFFFFFFF and not as 0.
    Buffer empty(none.size(BP_BUFFER_INFERENCE_IO), 0xFF);
    EXPECT_EQ(none.fill(BP_BUFFER_INFERENCE_IO, &infoIo, empty), BP_RESULT_SUCCESS);
    EXPECT_EQ(empty.at<nn::HostParsedInference>(0).mapped_inference_count, 0u);
    EXPECT_TRUE(empty.guardsHold());
}

// Each case changes one part of a network that is otherwise accepted, and the result has to come
// from creating the parser, before any buffer is filled.
TEST(Kernels, WrongTasks) {
    const struct {
        const char *changes;
        uint32_t result;
    } cases[] = {
        {"content.3.task.kernel.type: 6", BP_RESULT_ERROR_INTERNAL},
        {"invocations.0.tile: 2", BP_RESULT_ERROR_INTERNAL},
        {"invocations.0.associated_barriers.wait_barriers: null", BP_RESULT_ERROR_UNSUPPORTED_FEATURE},
        {"perf_packet_out.locale: VPU_DDR_Heap", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"stacks: [{locale: GFEmbeddedKernel}]", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"device: HDW", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"net_input: null", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"scalability.rows.0.values: [0, 0, 0, 0]", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
    };
    for (const auto &test : cases)
        EXPECT_EQ(createResult(with(kernelNetwork, test.changes)), test.result) << test.changes;
}

// References are checked when addresses are needed.
TEST(Kernels, WrongReferences) {
    // The parser has to accept the network first; only then is the result of filling the image
    // returned. The buffer has the size the parser asks for, so a failure isn't due to too little
    // room.
    const auto result = [](const std::string &text, const std::string &changes, uint64_t flags = 0) {
        const Parser parser(blobOf(with(text, changes)), BP_FLAG_JRP | flags);
        EXPECT_EQ(parser.created(), BP_RESULT_SUCCESS) << changes;
        Buffer image(parser.size(BP_BUFFER_INFERENCE));
        bp_buffer_info_t info = addresses();
        return parser.fill(BP_BUFFER_INFERENCE, &info, image);
    };
    const auto source = [&](const std::string &location) {
        return result(kernelNetwork, "content.2.task.src: {locale: " + location + "}");
    };
    constexpr uint32_t bad = BP_RESULT_ERROR_WRONG_INPUT_FORMAT;
    // Shows that replacing the source is harmless in itself, so the failures below come from the
    // locations.
    EXPECT_EQ(source("ProgrammableInput, locale_index: [0]"), 0u);
    // Indexes count from 0: the two inputs are 0 and 1, so 2 is just past the end, as 1 is for the
    // single output.
    for (const char *location :
         {"ProgrammableInput, locale_index: [2]", "ProgrammableOutput, locale_index: [1]",
          "ProfilingOutput, locale_index: [2]", "GraphFile", "GFEmbeddedKernel, locale_index: [5]",
          "VPU_DDR_BSS"})
        EXPECT_EQ(source(location), bad) << location;
    // Data needs a window of 1024 bytes.
    EXPECT_EQ(result(kernelNetwork, "data_window: {locale: AbsoluteAddr, data_offset: 0x12345410}"), bad);
    // A set of tiles that the second copy hasn't.
    EXPECT_EQ(source("VPU_CMX_NN, locale_index: [0, 1]"), bad);
    // One slice has one DMA engine, and three have no tiles.
    EXPECT_EQ(result(minimalNetwork, "content.1.task.port: 1, number: 1"), bad);
    // The number of slices alone isn't refused: the same network is built when BP_FLAG_SINGLE_COPY
    // is left out.
    EXPECT_EQ(result(minimalNetwork, "number: 3", BP_FLAG_SINGLE_COPY), bad);
    EXPECT_EQ(result(minimalNetwork, "number: 3"), 0u);
    // The input of a DPU task has to be on one of the tiles.
    EXPECT_EQ(result(minimalNetwork, "input.locale: VPU_DDR_Heap"), BP_RESULT_ERROR_INTERNAL);
}

} // namespace
