// Which places of an image the caller has to patch, and with what.
#include "support.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "device/image.h"
#include "mapping/patch_table.h"

namespace {

using bp::JRP::AddressPatchEntry;

std::vector<AddressPatchEntry> entriesOf(const Buffer &table) {
    std::vector<AddressPatchEntry> entries;
    for (size_t i = 0; i < table.size(); i += sizeof(AddressPatchEntry))
        entries.push_back(table.at<AddressPatchEntry>(i));
    return entries;
}

// Handles instead of addresses.
bp_buffer_info_t handles() {
    static const uint64_t inputs[] = {0x111, 0x112};
    static const uint64_t outputs[] = {0x222};
    bp_buffer_info_t info = {};
    info.constants = 0xC;
    info.scratch = 0x5;
    info.inference = 0x1;
    info.inputs = inputs;
    info.outputs = outputs;
    info.kernel_data = 0xD;
    return info;
}

TEST(PatchTable, NamesEveryAddressOfTheImage) {
    const Parser parser(blobOf(kernelNetwork), BP_FLAG_JRP);
    bp_buffer_info_t info = handles();
    EXPECT_EQ(parser.size(BP_BUFFER_PATCH_TABLE), 0u);
    parser.filled(BP_BUFFER_INFERENCE);
    const auto entries = entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info));
    const auto count = [&](auto matches) { return std::count_if(entries.begin(), entries.end(), matches); };
    const auto ofHandle = [&](uint64_t handle) {
        return count([=](const auto &entry) { return entry.src0_handle == handle; });
    };
    EXPECT_EQ(entries.size(), 45u);
    EXPECT_EQ(ofHandle(0x1), 15);  // the image's own arrays
    EXPECT_EQ(ofHandle(0xD), 12);  // stacks, code, arguments and data of the kernels
    EXPECT_EQ(ofHandle(0x5), 6);   // transfers from and to scratch
    EXPECT_EQ(ofHandle(0x111), 2); // the first input's place in the kernel's arguments
    EXPECT_EQ(ofHandle(0x112), 4); // the same of the second input, and transfers from there
    EXPECT_EQ(ofHandle(0x222), 4);
    EXPECT_EQ(ofHandle(0xC), 2); // performance packets

    // The order of the table; the second copy repeats it.
    const AddressPatchEntry &input = entries[2];
    EXPECT_EQ(input.dst_offset, 0x980 + 0x10);
    EXPECT_EQ(input.src0_handle, 0x112u);
    EXPECT_EQ(input.attr0, 0);
    EXPECT_EQ(input.mask, ~0ull);
    EXPECT_EQ(input.size, 8u);
    const AddressPatchEntry &own = entries[12];
    EXPECT_EQ(own.dst_offset, 0x150);
    EXPECT_EQ(own.src0_offset, 384u);
    EXPECT_EQ(own.attr1, 1);
    EXPECT_EQ(own.mask, 0xFFFFFFFFFFu);
    const AddressPatchEntry &argument = entries[39];
    EXPECT_EQ(argument.op, 5u);
    EXPECT_EQ(argument.dst_offset, 3200 + 8);
    EXPECT_EQ(argument.size, 4u);
    EXPECT_EQ(entries[40].dst_offset, 3200 + 8 + 36);
    EXPECT_EQ(entries[43].dst_offset, 3200 + 8 + 2 * 36);

    // Without the caller's arrays the handles are 0.
    info.inputs = info.outputs = nullptr;
    EXPECT_EQ(entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info))[2].src0_handle, 0u);
}

// Whatever was in the buffer and whatever the parser built before.
TEST(PatchTable, PatchedImagesEqualThoseBuiltInPlace) {
    const uint64_t inputs[] = {0x5000000000, 0x5800000000};
    const uint64_t output = 0x6000000000;
    bp_buffer_info_t info = {};
    info.constants = 0x2000000000;
    info.scratch = 0x7000000000;
    info.inference = 0x1000000000;
    info.inputs = inputs;
    info.outputs = &output;
    info.kernel_data = 0x4000000000;
    for (const std::string &text :
         // A transfer from within the second constant.
         {with(minimalNetwork, "src: {locale_index: [1], data: {data_index: 32}}, "
                               "binary_data.1: {underlying_type: U8, length: 96, data: [1, 2, 3, 4]}"),
          // Performance packets are the device's own.
          with(kernelNetwork, "perf_packet_out.locale: None"),
          with(kernelNetwork,
               "perf_packet_out.locale: None, kernel_args: {locale: KernelsBuffer, locale_offset: 2}, "
               "data_window: {locale: AbsoluteAddr, data_offset: 0x12345400}, "
               "stacks.1: {locale: VPU_DDR_Heap}"),
          // A transfer from the first byte of the kernel data.
          with(minimalNetwork,
               "kernel_data: [{length: 64, data: " + partOf(kernelNetwork, "kernel_data.3.data") +
                   "}], content.1.task.src.locale: KernelsBuffer"),
          // Transfers far behind the start of buffers of 3 GiB.
          with(kernelNetwork, "perf_packet_out.locale: None, memory_sizes.0.size: 3221225472, "
                              "net_input.1.strides: [1, 3221225472, 1], "
                              "net_output.0.strides: [1, 3221225472, 1], "
                              "content.2.task: {src: {data: {data_index: 0x80000000}}, "
                              "dst: {data: {data_index: 0x90000000}}}, "
                              "content.4.task.dst: {data: {data_index: 0xBFFFFFF0}}")}) {
        const Parser parser(blobOf(text), BP_FLAG_JRP);
        const Buffer expected = parser.filled(BP_BUFFER_INFERENCE, &info);
        const auto entryCount = parser.size(BP_BUFFER_PATCH_TABLE);
        Buffer image(expected.size(), 0xEE);
        for (const uint32_t kind : {BP_BUFFER_INFERENCE, BP_BUFFER_INFERENCE_UNCHECKED}) {
            ASSERT_EQ(parser.fill(kind, nullptr, image), BP_RESULT_SUCCESS);
            EXPECT_NE(std::memcmp(image.data(), expected.data(), image.size()), 0);
            EXPECT_EQ(parser.size(BP_BUFFER_PATCH_TABLE), entryCount);
            for (const AddressPatchEntry &entry : entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info))) {
                const uint64_t address = entry.src0_handle + entry.src0_offset;
                if (entry.op == bp::JRP::patch_op_none)
                    std::memcpy(image.data() + entry.dst_offset, &address, entry.size);
            }
            EXPECT_EQ(std::memcmp(image.data(), expected.data(), image.size()), 0);
        }
    }
}

TEST(PatchTable, HoldsWhatTheFlagsAskFor) {
    const auto entries = [](const std::string &text, uint64_t flags, const char *changes = "") {
        const Parser parser(blobOf(with(text, changes)), BP_FLAG_JRP | flags);
        bp_buffer_info_t info = handles();
        info.inference = info.kernel_data = 0x40000000;
        parser.filled(BP_BUFFER_INFERENCE, &info);
        return parser.size(BP_BUFFER_PATCH_TABLE) / 64;
    };
    EXPECT_EQ(entries(minimalNetwork, 0), 8u + 1);
    EXPECT_EQ(entries(minimalNetwork, BP_FLAG_DIRECT_INFERENCE), 1u);
    EXPECT_EQ(entries(minimalNetwork, BP_FLAG_PATCH_ACTIVATIONS), 8u + 1 + 7);
    EXPECT_EQ(entries(minimalNetwork, BP_FLAG_PATCH_WEIGHTS), 8u + 1 + 3);
    EXPECT_EQ(entries(kernelNetwork, BP_FLAG_DIRECT_KERNEL_DATA), 45u - 12);
    EXPECT_EQ(entries(kernelNetwork, BP_FLAG_DEFERRED_USER_BUFFERS), 15u + 12); // no tensor has a handle
    // The output's place lies past the end of the section.
    EXPECT_EQ(entries(kernelNetwork, 0, "kernel_args.data_offset: 9"), 45u - 2);
}

// The arguments' byte counts, however the blob names it, and only places in its section.
TEST(PatchTable, KernelArgumentsInEitherLocation) {
    const std::string network =
        with(kernelNetwork, "kernel_data.0: " + partOf(kernelNetwork, "kernel_data.4")); // 84 bytes
    const struct {
        const char *arguments;
        std::vector<int64_t> places; // in the section
    } cases[] = {
        {"locale: GFEmbeddedKernel, locale_offset: 0, data_offset: 8", {8, 44, 80}},
        {"locale: KernelsBuffer, locale_offset: 0, data_offset: 8", {8, 44, 80}},
        {"locale: KernelsBuffer, locale_offset: 5, data_offset: 3", {8, 44, 80}},
        {"locale: KernelsBuffer, locale_offset: 9, data_offset: 0", {9, 45}},
        {"locale: KernelsBuffer, locale_offset: 0, data_offset: 81", {}},
        {"locale: KernelsBuffer, locale_offset: 0xFFFFFFFF, data_offset: 9", {}},
        {"locale: VPU_DDR_Heap, locale_offset: 0, data_offset: 8", {}},
    };
    for (const auto &test : cases) {
        const Parser parser(
            blobOf(
                with(network, "number: 2, kernel_args: {" + std::string(test.arguments) +
                                  "}, stacks.2: {locale: AbsoluteAddr}, stacks.3: {locale: AbsoluteAddr}")),
            BP_FLAG_JRP | BP_FLAG_DIRECT_KERNEL_DATA | BP_FLAG_RELAXED_KERNELS);
        bp_buffer_info_t info = handles();
        info.kernel_data = 0x40000000;
        parser.filled(BP_BUFFER_INFERENCE, &info);
        std::vector<int64_t> places;
        for (const AddressPatchEntry &entry : entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info)))
            if (entry.op == bp::JRP::patch_op_kernel_args)
                places.push_back(entry.dst_offset - 1024);
        EXPECT_EQ(places, test.places) << test.arguments;
    }
}

// Tensors on the tiles, by the buffers they come from and go to. The tile is part of the offset.
TEST(PatchTable, TensorsOnTheTiles) {
    using Entry = std::array<uint64_t, 4>; // place, size, handle and offset
    const std::string network = with(
        minimalNetwork, "invariant: {input: {locale_index: [1], data: {data_index: 0x100}}, "
                        "output: {locale_index: [1]}}, dst: {locale_index: [0, 1]}, variants.0.start_z: 2");
    const Parser parser(blobOf(network), BP_FLAG_JRP | BP_FLAG_DIRECT_INFERENCE | BP_FLAG_PATCH_ACTIVATIONS |
                                             BP_FLAG_PATCH_WEIGHTS);
    bp_buffer_info_t info = handles();
    parser.filled(BP_BUFFER_INFERENCE, &info);
    std::vector<Entry> entries;
    for (const AddressPatchEntry &entry : entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info)))
        entries.push_back(
            {static_cast<uint64_t>(entry.dst_offset), entry.size, entry.src0_handle, entry.src0_offset});
    constexpr uint64_t secondTile = 1 << 21;
    constexpr uint64_t bothTiles = 6 << 21;
    EXPECT_EQ(entries, (std::vector<Entry>{{0x540 + 0x74, 4, 0xC, 0},           // wt_offset
                                           {0x540 + 0x3C, 4, 0xC, 0x1000},      // weight_start
                                           {0x680 + 0x34, 4, 0xC, 0x1000 + 32}, // weight_table_offset_
                                           {0x540 + 0x5C, 4, 0x111, secondTile + 0x100}, // act_offset
                                           {0x540 + 0x60, 4, 0x111, secondTile + 0x100},
                                           {0x540 + 0x64, 4, 0x111, secondTile + 0x100},
                                           {0x540 + 0x68, 4, 0x111, secondTile + 0x100},
                                           {0x6C0 + 0x18, 8, 0x222, bothTiles + 0x800},  // dst
                                           {0x540 + 0xA0, 4, 0x222, secondTile + 0x400}, // base_adr
                                           {0x540 + 0xA4, 4, 0x222, secondTile + 0x400},
                                           {0x6C0 + 0x10, 8, 0xC, 0}})); // src
}

TEST(PatchTable, MarksThePlacesThatAreLeftToTheCaller) {
    const Parser parser(blobOf(minimalNetwork),
                        BP_FLAG_JRP | BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS);
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
    const auto invariant = image.at<nn::DPUInvariant>(0x540);
    EXPECT_EQ(invariant.registers_.act_offset[3], 0xFEDCBAFFu);
    EXPECT_EQ(invariant.registers_.weight_start, 0xFEDCBAFFu);
    EXPECT_EQ(invariant.registers_.tensor_start, 0u);
    EXPECT_EQ(image.at<uint64_t>(0x6C0 + 0x18), 0xFEDCBAFFFEDCBAFFu);
    EXPECT_EQ(image.at<uint64_t>(0x150), 384u);
}

// What is patched is what is written: the first tile's part.
TEST(PatchTable, SplitInputs) {
    const std::string changes = "invariant: {input_split: 1, input: {locale_index: [0, 1]}}";
    const Parser parser(blobOf(with(minimalNetwork, changes)), BP_FLAG_JRP | BP_FLAG_PATCH_ACTIVATIONS);
    parser.filled(BP_BUFFER_INFERENCE);
    bp_buffer_info_t info = handles();
    const auto entries = entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info));
    EXPECT_EQ(entries[0].dst_offset, 0x540 + 0x5C);
    EXPECT_EQ(entries[0].src0_offset, 0u);
}

// Which operand lies lower is known when both have their buffers: every register is computed from the two.
TEST(PatchTable, OperandsOfElementwiseTasks) {
    const Parser parser(
        blobOf(with(minimalNetwork, "invariant: {dpu_task_type: 5, input: {data: {data_index: 0x200}}}")),
        BP_FLAG_JRP | BP_FLAG_DIRECT_INFERENCE);
    bp_buffer_info_t info = handles();
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE, &info);
    const auto registers = image.at<nn::DPUInvariant>(0x540).registers_;
    EXPECT_EQ(registers.act_offset[0], 0x2E014200u);
    EXPECT_EQ(registers.weight_start, 0x60u); // 0x600 bytes apart
    EXPECT_EQ(registers.tensor_start, 0u);
    using Entry = std::array<uint64_t, 4>; // place, operation, handle and offset
    for (const uint32_t inputs : {1, 2}) {
        info.input_count = inputs;
        const uint64_t second = info.inputs[inputs - 1];
        std::vector<Entry> entries;
        for (const AddressPatchEntry &entry : entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info)))
            entries.push_back(
                {static_cast<uint64_t>(entry.dst_offset), entry.op, entry.src0_handle, entry.src0_offset});
        const std::vector<Entry> expected = {
            {0x6C0 + 0x10, 0, 0xC, 0},                                          // the transfer's source
            {0x540 + 0x5C, 0, 0x111, 0x200},  {0x540 + 0x5C, 6, second, 0x800}, // act_offset
            {0x540 + 0x3C, 0, second, 0x800}, {0x540 + 0x3C, 7, 0x111, 0x200},  // weight_start
            {0x540 + 0x48, 0, 0x111, 0x200},  {0x540 + 0x48, 7, second, 0x800}, // tensor_start
        };
        EXPECT_EQ(entries, expected);
    }
}

TEST(PatchTable, OperandsOfElementwiseWorkloads) {
    using Source = std::tuple<uint64_t, uint64_t, uint32_t>; // handle, offset and operation
    const std::string network =
        with(minimalNetwork, "invariant: {dpu_task_type: 5, input: {data: {data_index: 0x200}}}, "
                             "variants: [{start_z: 2, end_z: 15}]");
    const struct {
        const char *changes;
        uint64_t flags;
        std::vector<Source> sources; // of the workload's weight table offset
    } cases[] = {
        {"", 0, {{0xC, 0x1020, 0}, {0x112, 0, 0}, {0x111, 0x200, 7}}},
        {"invariant: {input: {handle: 0x71}, weights: {handle: 0x72}}",
         BP_FLAG_DEFERRED_USER_BUFFERS,
         {{0x72, 0x800, 0}, {0x71, 0x200, 7}}},
        {"input.handle: 0x71", BP_FLAG_DEFERRED_USER_BUFFERS, {{0x71, 0x200, 0}, {0x71, 0x200, 7}}},
    };
    for (const auto &test : cases) {
        const Parser parser(blobOf(with(network, test.changes)),
                            BP_FLAG_JRP | BP_FLAG_PATCH_WEIGHTS | test.flags);
        parser.filled(BP_BUFFER_INFERENCE);
        bp_buffer_info_t info = handles();
        info.input_count = 2;
        std::vector<Source> sources;
        for (const AddressPatchEntry &entry : entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info)))
            if (entry.dst_offset == 0x680 + 0x34)
                sources.emplace_back(entry.src0_handle, entry.src0_offset, entry.op);
        EXPECT_EQ(sources, test.sources) << test.changes;
    }
}

// Tensors that an invocation names itself take the place of the network's, if their buffers come later.
TEST(PatchTable, InvocationsOwnTensors) {
    const std::string network =
        with(kernelNetwork,
             "invocations.0: {inputs: [{locale: ProgrammableInput, locale_index: [0]}], "
             "outputs: [{locale: VPU_DDR_Heap, locale_index: [0], data: {data_index: 16}, handle: 0x72}]}");
    for (const uint64_t flags : {uint64_t{0}, uint64_t{BP_FLAG_DEFERRED_USER_BUFFERS}}) {
        const Parser parser(blobOf(network), BP_FLAG_JRP | BP_FLAG_SINGLE_COPY | flags);
        parser.filled(BP_BUFFER_INFERENCE);
        bp_buffer_info_t info = handles();
        std::vector<std::array<uint64_t, 3>> entries;
        for (const AddressPatchEntry &entry : entriesOf(parser.filled(BP_BUFFER_PATCH_TABLE, &info)))
            if (entry.op == bp::JRP::patch_op_kernel_args)
                entries.push_back({entry.dst_offset - 3200ull, entry.src0_handle, entry.src0_offset});
        using Entries = decltype(entries);
        // The first of them has no handle to patch with.
        EXPECT_EQ(entries, flags ? Entries({{44, 0x72, 16}})
                                 : Entries({{8, 0x111, 0}, {44, 0x112, 0}, {80, 0x222, 0}}));
    }
}

// What the caller's runtime is told for each kind of place, in the order of the table.
TEST(PatchTable, KindsOfPlaces) {
    constexpr uint64_t all = ~0ull;
    constexpr uint64_t address = 0xFFFFFFFFFF;
    static const uint64_t outputs[] = {0x222, 0x223};
    const struct {
        int list;
        uint64_t handle;
        uint32_t op, attr0, attr1;
        uint64_t mask;
    } kinds[] = {
        {8, 0xC, 0, 1, 0, all},        {9, 0x111, 0, 1, 0, all},      {10, 0x222, 0, 1, 0, all},
        {11, 0x222, 0, 1, 0, all},     {2, 0x112, 0, 0, 0, all},      {3, 0x223, 0, 0, 0, all},
        {1, 0xC, 0, 1, 0, all},        {4, 0x5, 0, 1, 0, all},        {12, 0x111, 0, 1, 0, address},
        {13, 0x112, 6, 1, 0, address}, {14, 0x112, 0, 1, 0, address}, {15, 0x111, 7, 1, 0, address},
        {16, 0x111, 0, 1, 0, address}, {17, 0x112, 7, 1, 0, address}, {18, 0x1, 0, 1, 1, address},
        {7, 0xD, 0, 1, 0, all},        {19, 0x112, 5, 1, 0, all},     {20, 0x223, 5, 1, 0, all},
    };
    const uint32_t image[21] = {};
    bp::JRP::relocations_t relocations;
    relocations.reset(reinterpret_cast<const uint8_t *>(image), 0, {}, {});
    for (int list = 1; list <= 20; list++)
        if (list != 5 && list != 6) // not in use
            relocations.record(static_cast<bp::JRP::relocation_list_t>(list), {nn::Location::cmx, 1, 100},
                               &image[list]);
    Buffer table(relocations.table_size());
    bp_buffer_info_t info = handles();
    info.input_count = 2;
    info.outputs = outputs;
    ASSERT_EQ(relocations.fill_table(info, 2, 2, table.size(), table.data()), BP_RESULT_SUCCESS);
    const auto entries = entriesOf(table);
    ASSERT_EQ(entries.size(), std::size(kinds));
    for (size_t i = 0; i < entries.size(); i++) {
        EXPECT_EQ(entries[i].dst_offset, kinds[i].list * 4) << kinds[i].list;
        EXPECT_EQ(entries[i].src0_handle, kinds[i].handle) << kinds[i].list;
        EXPECT_EQ(entries[i].op, kinds[i].op) << kinds[i].list;
        EXPECT_EQ(entries[i].attr0, kinds[i].attr0) << kinds[i].list;
        EXPECT_EQ(entries[i].attr1, kinds[i].attr1) << kinds[i].list;
        EXPECT_EQ(entries[i].mask, kinds[i].mask) << kinds[i].list;
    }
}

TEST(PatchTable, TilesAreFoldedIntoTheOffset) {
    const uint32_t place = 0;
    const struct {
        bp::JRP::relocation_list_t list;
        uint32_t tiles;
        uint32_t result;
        uint64_t offset;
    } cases[] = {
        {bp::JRP::list_cmx_sources, 0, 0, 100},
        {bp::JRP::list_cmx_sources, 2, 0, 100 + (1 << 21)},
        {bp::JRP::list_cmx_sources, 3, 0, 100 + (6 << 21)},
        {bp::JRP::list_cmx_sources, 5, BP_RESULT_ERROR_INTERNAL, 0},
        {bp::JRP::list_cmx_sources, 17, BP_RESULT_ERROR_INTERNAL, 0},
        {bp::JRP::list_first_operand, 3, 0, 100},
        {bp::JRP::list_first_operand, 4, 0, 100 + (2 << 21)},
    };
    for (const auto &test : cases) {
        bp::JRP::relocations_t relocations;
        relocations.reset(reinterpret_cast<const uint8_t *>(&place), 0, {}, {});
        relocations.record(test.list, {nn::Location::cmx, test.tiles, 100}, &place);
        Buffer table(64);
        // The network has no tensors, so the caller's arrays are empty.
        bp_buffer_info_t info = {};
        info.inputs = info.outputs = reinterpret_cast<const uint64_t *>(8);
        EXPECT_EQ(relocations.fill_table(info, 0, 0, table.size(), table.data()), test.result) << test.tiles;
        EXPECT_EQ(table.at<AddressPatchEntry>(0).src0_offset, test.offset) << test.tiles;
        EXPECT_EQ(table.at<AddressPatchEntry>(0).src0_handle, 0u);
    }
}

} // namespace
