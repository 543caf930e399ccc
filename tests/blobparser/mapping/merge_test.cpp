// Several images in one: their order, their addresses and their patch tables.
#include "support.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "device/image.h"
#include "mapping/patch_table.h"

namespace {

using bp::JRP::AddressPatchEntry;

// A network built to be merged.
struct Item {
    explicit Item(const std::string &text, uint64_t flags = BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS,
                  const bp_buffer_info_t &handles = {})
        : text(text), info(handles), parser(blobOf(text), BP_FLAG_JRP | flags),
          image(parser.filled(BP_BUFFER_INFERENCE)), patches(parser.filled(BP_BUFFER_PATCH_TABLE, &info)),
          kernelData(parser.filled(BP_BUFFER_KERNEL_DATA)), patchesSize(patches.size()),
          kernelDataSize(kernelData.size()) {}

    bp_merge_item_t get() const {
        bp_merge_item_t item = {};
        item.inference = image.data();
        item.patch_table = patches.data();
        item.patch_table_size = &patchesSize;
        item.kernel_data = kernelData.data();
        item.kernel_data_size = &kernelDataSize;
        return item;
    }

    std::string text;
    bp_buffer_info_t info;
    Parser parser;
    Buffer image;
    Buffer patches;
    Buffer kernelData;
    uint32_t patchesSize;
    uint32_t kernelDataSize;
};

// The buffers aren't empty, and larger than they have to be.
struct Merged {
    explicit Merged(const std::vector<bp_merge_item_t> &items, uint32_t missing = 0,
                    uint64_t inferenceHandle = 0x1, uint64_t kernelDataHandle = 0xD) {
        bp_merge_output_t output = {};
        output.inference_handle = inferenceHandle;
        output.kernel_data_handle = kernelDataHandle;
        output.inference_size = &sizes[0];
        output.patch_table_size = &sizes[1];
        output.kernel_data_size = &sizes[2];
        result = bpParserMergeInferences(items.data(), items.size(), &output);
        if (result)
            return;
        uint32_t given[] = {sizes[0] + 64, missing ? sizes[1] - missing : sizes[1] + 100, sizes[2] + 64};
        output.inference_size = &given[0];
        output.patch_table_size = &given[1];
        output.kernel_data_size = &given[2];
        image = Buffer(given[0], 0xEE);
        patches = Buffer(given[1], 0xEE);
        kernelData = Buffer(given[2], 0xEE);
        output.inference = image.data();
        output.patch_table = patches.data();
        output.kernel_data = kernelData.data();
        result = bpParserMergeInferences(items.data(), items.size(), &output);
        EXPECT_TRUE(image.guardsHold() && patches.guardsHold() && kernelData.guardsHold());
    }
    // What the caller does with the image, if the handles are addresses.
    void applyPatches() {
        for (size_t i = 0; i < patches.size() / 64; i++) {
            const AddressPatchEntry entry = patch(i);
            const uint64_t address = entry.src0_handle + entry.src0_offset;
            if (entry.op == bp::JRP::patch_op_none)
                std::memcpy(image.data() + entry.dst_offset, &address, entry.size);
        }
    }
    template <typename Record>
    Record record(const nn::ArrayReference &array, uint64_t index) const {
        return image.at<Record>(array.address - reinterpret_cast<uint64_t>(image.data()) +
                                index * sizeof(Record));
    }
    nn::MappedInference mapped() const { return image.at<nn::MappedInference>(384); }
    AddressPatchEntry patch(size_t index) const { return patches.at<AddressPatchEntry>(index * 64); }

    uint32_t sizes[3] = {};
    uint32_t result;
    Buffer image{0};
    Buffer patches{0};
    Buffer kernelData{0};
};

TEST(Merge, NineImagesRunOneAfterAnother) {
    const Item item(minimalNetwork);
    ASSERT_EQ(item.patches.size(), (11u + 8) * 64);
    const Merged merged(std::vector<bp_merge_item_t>(9, item.get()));
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    EXPECT_EQ(merged.sizes[0], 384u + 960 + 2688 + 9 * 64 + 9 * 128 + 128);
    EXPECT_EQ(merged.sizes[1], (9 * 11 + 8) * 64u);

    const auto head = merged.image.at<nn::HostParsedInference>(0);
    EXPECT_EQ(head.resources.nn_barriers_, 8);
    EXPECT_EQ(head.resources.nn_slice_count_, 2);
    EXPECT_EQ(head.metrics.freq_base, 100u);
    const nn::MappedInference mapped = merged.mapped();
    for (int k = 0; k < 9; k++) {
        const uint64_t waits = k ? 1 << (k - 1) % 8 : 0;
        const uint64_t posts = 1 << k % 8;
        const auto barrier = merged.record<nn::BarrierConfig>(mapped.barrier_configs, k);
        EXPECT_EQ(barrier.real_id_, k % 8);
        EXPECT_EQ(barrier.next_same_id_, k == 0 ? 8 : -1);
        EXPECT_EQ(barrier.producer_count_, 2); // a variant and a transfer
        EXPECT_EQ(barrier.consumer_count_, k < 8 ? 2 : 0);

        const auto variant = merged.record<nn::dpu_runtime::DPUVariant>(mapped.variants, k);
        EXPECT_EQ(variant.invariant_index_, k);
        EXPECT_EQ(variant.invariant_, 0x2E00C400u + k * 296);
        EXPECT_EQ(variant.weight_table_offset_, 0xFFABCDEFu);

        const auto invariant = merged.record<nn::DPUInvariant>(mapped.invariants, k);
        EXPECT_EQ(invariant.barriers_.wait_mask_, waits);
        EXPECT_EQ(invariant.barriers_.post_mask_, posts);
        EXPECT_EQ(invariant.barriers_.group_, k ? 1 : 0);
        EXPECT_EQ(invariant.barriers_.mask_, waits);
        EXPECT_EQ(invariant.barriers_sched.start_after_, k + 1);
        EXPECT_EQ(invariant.registers_.act_offset[0], 0xFFABCDEFu);
        EXPECT_EQ(invariant.registers_.base_adr[0], 0xFFABCDEFu);
        EXPECT_EQ(invariant.registers_.base_adr[1], 0xFFABCDEFu);

        const auto task = merged.record<nn::DMATask>(mapped.dmaTasks_[0], k);
        EXPECT_EQ(task.transaction_.barriers.prod_mask, posts);
        EXPECT_EQ(task.transaction_.barriers.cons_mask, waits);
        EXPECT_EQ(task.transaction_.src, 0xFEDCBAFFFFABCDEFu);
        EXPECT_EQ(task.transaction_.link_address, k < 8 ? 0x2E004400u + (k + 1) * 128 : 0);
    }
    // The first item's weight table offset comes first, the image's own addresses last.
    EXPECT_EQ(merged.patch(0).dst_offset,
              static_cast<int64_t>(mapped.variants.address - reinterpret_cast<uint64_t>(merged.image.data()) +
                                   0x34));
    EXPECT_EQ(merged.patch(9 * 11).dst_offset, 0x150);
    EXPECT_EQ(merged.patch(9 * 11).src0_offset, 384u);
    EXPECT_EQ(merged.patch(9 * 11).attr0, 1);
    EXPECT_EQ(merged.patch(9 * 11).attr1, 1);
    EXPECT_EQ(merged.patch(9 * 11).mask, ~0ull);
    EXPECT_EQ(merged.patch(9 * 11 + 7).src0_handle, 0x1u);
}

TEST(Merge, KernelsMoveWithTheirData) {
    const Item item(
        with(kernelNetwork,
             "number: 2, stacks.2: {locale: GFEmbeddedKernel}, stacks.3: {locale: GFEmbeddedKernel}"));
    bp_merge_item_t get = item.get();
    get.input_arg_patches = 2;
    get.output_arg_patches = 1;
    const Merged merged({get, get});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    EXPECT_EQ(merged.sizes[2], 8192u);
    EXPECT_EQ(std::memcmp(merged.kernelData.data() + 4096, item.kernelData.data(), item.kernelData.size()),
              0);
    const nn::MappedInference mapped = merged.mapped();
    const auto invocation = merged.record<nn::ActKernelInvocation>(mapped.act_kernel_invocations, 1);
    EXPECT_EQ(invocation.invo_index, 1u);
    EXPECT_EQ(invocation.kernel_range_index, 1u);
    EXPECT_EQ(invocation.range_, 0x2E00E900u + 24);
    // Transfers of the second item come first, then its kernel's places, then those in the kernel data.
    std::vector<AddressPatchEntry> arguments;
    for (size_t i = 0; i < merged.sizes[1] / 64; i++)
        if (merged.patch(i).op == bp::JRP::patch_op_kernel_args)
            arguments.push_back(merged.patch(i));
    ASSERT_EQ(arguments.size(), 6u);
    EXPECT_EQ(arguments[0].dst_offset, 3200 + 8);
    EXPECT_EQ(arguments[5].dst_offset, 4096 + 3200 + 8 + 2 * 36);

    bp_merge_item_t without = get;
    without.kernel_data = nullptr;
    const Merged cleared({without, get});
    EXPECT_EQ(Bytes(cleared.kernelData.data(), cleared.kernelData.data() + item.kernelDataSize),
              Bytes(item.kernelDataSize));

    get.output_arg_patches = 2; // the item has only three such entries in all
    EXPECT_EQ(Merged({get}).result, BP_RESULT_ERROR_INVALID_ARGUMENT);
}

// Without entries for the image's own arrays a table doesn't say which of the others name the kernel data:
// those of a kernel's places do.
TEST(Merge, KernelsMoveWithoutEntriesForTheArrays) {
    Item item(kernelNetwork);
    auto *patches = reinterpret_cast<AddressPatchEntry *>(item.patches.data());
    const auto end = std::remove_if(patches, patches + item.patches.size() / 64,
                                    [](const AddressPatchEntry &patch) { return patch.attr1; });
    item.patchesSize = (end - patches) * 64;
    const Merged merged({item.get(), item.get()});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    const auto offsetsOf = [&](uint64_t invocation) {
        const int64_t place =
            merged.mapped().act_kernel_invocations.address - reinterpret_cast<uint64_t>(merged.image.data()) +
            invocation * sizeof(nn::ActKernelInvocation) + offsetof(nn::ActKernelInvocation, kernel_args);
        std::vector<uint64_t> offsets;
        for (size_t i = 0; i < merged.patches.size() / 64; i++)
            if (merged.patch(i).dst_offset == place && merged.patch(i).op == 0)
                offsets.push_back(merged.patch(i).src0_offset);
        return offsets;
    };
    ASSERT_FALSE(offsetsOf(0).empty());
    EXPECT_EQ(offsetsOf(1).front(), offsetsOf(0).front() + 4096);
}

template <typename Record>
std::vector<Record> recordsOf(const Buffer &image, const nn::ArrayReference &array) {
    std::vector<Record> records;
    for (uint64_t i = 0; i < array.count; i++)
        records.push_back(image.at<Record>(array.address + i * sizeof(Record)));
    return records;
}

// The image of up to eight networks as it has to be on the device: each network's records are those of an
// image of its own, built for its part of the merged kernel data. Only the barriers and the places in the
// firmware's rings differ, and the second engine has nothing to do.
class RightImage {
public:
    // The handles of the item are addresses.
    void add(const Item &item, uint64_t kernelData) {
        info_ = item.info;
        info_.kernel_data = kernelData;
        const Buffer alone = Parser(blobOf(item.text), BP_FLAG_JRP).filled(BP_BUFFER_INFERENCE, &info_);
        const auto own = alone.at<nn::MappedInference>(384);
        const uint16_t number = barriers_.size();
        const uint8_t waits = number ? 1 << (number - 1) : 0;
        chain_ = {waits, 1ull << number, uint8_t{number > 0}, waits, {}};
        schedule_ = {static_cast<uint16_t>(number + 1), number};
        addTasksOfComputeEngine(alone, own);
        addKernels(alone, own);
        addTransfers(alone, own);

        const uint16_t producers =
            own.variants.count + own.act_kernel_invocations.count + own.dmaTasks_[0].count;
        if (number == 0)
            head_.metrics = alone.at<nn::HostParsedInference>(0).metrics;
        else
            barriers_.back().consumer_count_ = producers;
        barriers_.push_back({-1, producers, 0, static_cast<uint8_t>(number), 0});
    }

    Buffer build(uint64_t size, uint64_t deviceAddress, const nn::ResourceRequirements &resources) {
        Buffer image(size);
        uint64_t end = 384 + sizeof(mapped_);
        const auto place = [&](nn::ArrayReference &array, const auto &records) {
            end = (end + 63) / 64 * 64;
            array = {deviceAddress + end, records.size()};
            std::memcpy(image.data() + end, records.data(), records.size() * sizeof(records[0]));
            end += records.size() * sizeof(records[0]);
        };
        place(mapped_.invariants, invariants_);
        place(mapped_.variants, variants_);
        place(mapped_.actKRanges, ranges_);
        place(mapped_.act_kernel_invocations, invocations_);
        for (size_t i = 0; i < transfers_.size(); i++)
            transfers_[i].transaction_.link_address =
                i + 1 < transfers_.size() ? 0x2E004400 + (i + 1) * sizeof(nn::DMATask) : 0;
        place(mapped_.dmaTasks_[0], transfers_);
        place(mapped_.dmaTasks_[1], std::vector<nn::DMATask>(secondEngine_)); // aren't merged
        place(mapped_.barrier_configs, barriers_);
        mapped_.mapped_inference_version = 0x60000;
        std::memcpy(image.data() + 384, &mapped_, sizeof(mapped_));
        head_.resources = resources;
        head_.mapped_inference_address = deviceAddress + 384;
        head_.mapped_inference_count = 1;
        std::memcpy(image.data(), &head_, sizeof(head_));
        return image;
    }

private:
    // What lies in the first tile's memory is patched, too: it may come from one of the buffers.
    template <typename Address>
    static void replaceTile(Address &address, uint64_t buffer) {
        constexpr uint32_t tile = 0x2E014000;
        if (address >= tile && address < tile + 0x1EC000)
            address += buffer - tile;
    }

    void addTasksOfComputeEngine(const Buffer &alone, const nn::MappedInference &own) {
        for (auto variant : recordsOf<nn::dpu_runtime::DPUVariant>(alone, own.variants)) {
            replaceTile(variant.weight_table_offset_, info_.constants);
            variant.invariant_index_ += invariants_.size();
            variant.invariant_ = 0x2E00C400 + variant.invariant_index_ * sizeof(nn::DPUInvariant);
            variants_.push_back(variant);
        }
        for (auto invariant : recordsOf<nn::DPUInvariant>(alone, own.invariants)) {
            for (uint32_t &address : invariant.registers_.act_offset)
                replaceTile(address, info_.inputs[0]);
            for (uint32_t &address : invariant.registers_.base_adr)
                replaceTile(address, info_.outputs[0]);
            replaceTile(invariant.registers_.wt_offset, info_.constants);
            replaceTile(invariant.registers_.weight_start, info_.constants);
            invariant.barriers_ = chain_;
            invariant.barriers_sched = schedule_;
            invariants_.push_back(invariant);
        }
    }

    void addKernels(const Buffer &alone, const nn::MappedInference &own) {
        for (auto invocation : recordsOf<nn::ActKernelInvocation>(alone, own.act_kernel_invocations)) {
            invocation.kernel_range_index += ranges_.size();
            invocation.range_ = 0x2E00E900 + invocation.kernel_range_index * sizeof(nn::ActKernelRange);
            invocation.invo_index = invocations_.size();
            replaceTile(invocation.perf_packet_out, info_.kernel_data);
            invocation.barriers_ = chain_;
            invocation.barriers_sched = schedule_;
            invocations_.push_back(invocation);
            mapped_.vqxRtConfigs_ = own.vqxRtConfigs_; // the last one serves all
        }
        for (const auto &range : recordsOf<nn::ActKernelRange>(alone, own.actKRanges))
            ranges_.push_back(range);
    }

    void addTransfers(const Buffer &alone, const nn::MappedInference &own) {
        for (auto task : recordsOf<nn::DMATask>(alone, own.dmaTasks_[0])) {
            replaceTile(task.transaction_.src, info_.inputs[0]);
            replaceTile(task.transaction_.dst, info_.outputs[0]);
            task.transaction_.barriers = {chain_.post_mask_, chain_.wait_mask_};
            task.barriers_ = schedule_;
            transfers_.push_back(task);
        }
        secondEngine_ += own.dmaTasks_[1].count;
    }

    nn::HostParsedInference head_ = {};
    nn::MappedInference mapped_ = {};
    std::vector<nn::DPUInvariant> invariants_;
    std::vector<nn::dpu_runtime::DPUVariant> variants_;
    std::vector<nn::ActKernelRange> ranges_;
    std::vector<nn::ActKernelInvocation> invocations_;
    std::vector<nn::DMATask> transfers_;
    uint64_t secondEngine_ = 0;
    std::vector<nn::BarrierConfig> barriers_;

    // Of the network that is being added.
    bp_buffer_info_t info_ = {};
    nn::BarrierSet chain_ = {};
    nn::BarrierSchedule schedule_ = {};
};

TEST(Merge, UnlikeNetworksKeepTheirOwnAddresses) {
    const std::string networks[] = {
        kernelNetwork,
        // A second task of the compute engine with two workloads, and a transfer on the second DMA engine.
        with(minimalNetwork,
             "consumer_count: 3, content.3: " + partOf(minimalNetwork, "content.2") +
                 ", content.3.task: {invariant: {output: {data: {data_index: 0x600}}, "
                 "weight_table: {data: {data_index: 0x1200}}}, "
                 "variants: [{end_x: 7, end_y: 3, end_z: 15}, {start_y: 4, end_x: 7, end_y: 7, end_z: 15}]}, "
                 "content.4: " +
                 partOf(minimalNetwork, "content.1") +
                 ", content.4: {associated_barriers: null, task: {port: 1}}"),
        // A second kernel with two calls.
        with(kernelNetwork,
             "number: 2, kernel_data.1: " + partOf(kernelNetwork, "kernel_data.3") +
                 ", stacks.1: {locale: AbsoluteAddr, data_offset: 0x12345678}, "
                 "stacks.2: {locale: GFEmbeddedKernel, locale_offset: 4}, "
                 "stacks.3: {locale: VPU_DDR_Heap, data_offset: 128}, data_window.locale_offset: 0, "
                 "kernel_args: {locale: KernelsBuffer, locale_offset: 2}, "
                 "content.0.task.task.barrier.consumer_count: 3, "
                 "content.1.task.task.barrier.producer_count: 3, "
                 "content.6: " +
                 partOf(kernelNetwork, "content.3") +
                 ", content.6.task.invocations.1: " + partOf(kernelNetwork, "invocations.0") +
                 ", content.6.task.invocations.1.kernel_args.data_offset: 4, "
                 "content.3.task.kernel.kernel_text.locale_offset: 2, "
                 // A transfer from the kernel data.
                 "content.5.task.src: {locale: GFEmbeddedKernel, locale_index: [3]}")};
    constexpr uint64_t inference = 0x1000000000;
    constexpr uint64_t kernelData = 0x40000000;
    uint64_t addresses[3][3];
    std::vector<std::unique_ptr<Item>> items;
    std::vector<bp_merge_item_t> records;
    for (uint64_t k = 0; k < 3; k++) {
        addresses[k][0] = 0x50000000 + (k << 20);
        addresses[k][1] = 0x58000000 + (k << 20);
        addresses[k][2] = 0x60000000 + (k << 20);
        bp_buffer_info_t info = {};
        info.constants = 0x20000000 + (k << 20);
        info.scratch = 0x30000000 + (k << 20);
        info.inputs = &addresses[k][0];
        info.outputs = &addresses[k][2];
        info.kernel_data = 0x70000000 + (k << 20); // is replaced
        items.push_back(
            std::make_unique<Item>(networks[k], BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS, info));
        records.push_back(items.back()->get());
    }
    Merged merged(records, 0, inference, kernelData);
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    merged.applyPatches();

    RightImage right;
    Buffer rightKernelData(merged.kernelData.size());
    uint64_t offset = 0;
    for (const auto &item : items) {
        right.add(*item, kernelData + offset);
        std::memcpy(rightKernelData.data() + offset, item->kernelData.data(), item->kernelData.size());
        offset += (item->kernelDataSize + 4095) / 4096 * 4096;
    }
    // The slice and scratch lengths are the caller's.
    const Buffer image = right.build(merged.image.size(), inference, {0xEEEEEEEE, 0xEEEEEEEE, 0, 2, 3, 0});
    std::vector<std::array<uint32_t, 3>> differences; // offset, the word there and the right one
    for (uint32_t at = 0; at < image.size(); at += 4)
        if (merged.image.at<uint32_t>(at) != image.at<uint32_t>(at))
            differences.push_back({at, merged.image.at<uint32_t>(at), image.at<uint32_t>(at)});
    EXPECT_EQ(differences, decltype(differences)());
    EXPECT_EQ(std::memcmp(merged.kernelData.data(), rightKernelData.data(), rightKernelData.size()), 0);
}

// Such a network's table has every place twice, those in the kernel data with the same offsets.
TEST(Merge, KernelsOfNetworksWithOneSlice) {
    const Item item(kernelNetwork);
    bp_merge_item_t get = item.get();
    get.input_arg_patches = 4;
    get.output_arg_patches = 2;
    const Merged merged({get, get});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    std::vector<int64_t> places;
    for (size_t i = 0; i < merged.sizes[1] / 64; i++)
        if (merged.patch(i).op == bp::JRP::patch_op_kernel_args)
            places.push_back(merged.patch(i).dst_offset);
    std::vector<int64_t> expected;
    for (const int64_t item : {0, 4096})
        for (const int64_t tensor : {0, 1, 0, 1, 2, 2})
            expected.push_back(item + 3200 + 8 + tensor * 36);
    EXPECT_EQ(places, expected);
}

TEST(Merge, OneDimensionalTransfersAndTheSecondEngine) {
    const Item item(
        with(minimalNetwork, "content.1.task.decompress: 1, content.3: {task_type: dma, task: {port: 1}}"));
    const Merged merged({item.get(), item.get()});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    const nn::MappedInference mapped = merged.mapped();
    const auto task = merged.record<nn::DMATask>(mapped.dmaTasks_[0], 1).transaction_;
    EXPECT_EQ(task.barriers1d.prod_mask, 2u);
    EXPECT_EQ(task.barriers1d.cons_mask, 1u);
    EXPECT_EQ(task.barriers.prod_mask, 0u);
    ASSERT_EQ(mapped.dmaTasks_[1].count, 2u);
    const auto unused = merged.record<nn::DMATask>(mapped.dmaTasks_[1], 1);
    const nn::DMATask zero = {};
    EXPECT_EQ(std::memcmp(&unused, &zero, sizeof(zero)), 0);
}

TEST(Merge, MetricsAndRuntime) {
    const Item first(minimalNetwork);
    const Item second(with(minimalNetwork, "freq_base: 7"));
    const Merged merged({first.get(), second.get()});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    EXPECT_EQ(merged.image.at<nn::HostParsedInference>(0).metrics.freq_base, 100u);
    // Without kernels there is no runtime, whatever was in the caller's buffer before.
    const nn::ActRuntimeConfig none = {};
    const nn::ActRuntimeConfig runtime = merged.mapped().vqxRtConfigs_;
    EXPECT_EQ(std::memcmp(&runtime, &none, sizeof(none)), 0);
}

// What the last network with kernels leaves open comes from those before.
TEST(Merge, TheLastRuntimeServesAll) {
    const std::string networks[] = {
        with(kernelNetwork, "number: 2, stacks.2: {locale: GFEmbeddedKernel, locale_offset: 3}, "
                            "stacks.3: {locale: GFEmbeddedKernel, locale_offset: 3}"),
        with(kernelNetwork,
             "number: 2, stacks: [{locale: AbsoluteAddr, data_offset: 16}, "
             "{locale: AbsoluteAddr, data_offset: 32}, {locale: AbsoluteAddr, data_offset: 48}, "
             "{locale: AbsoluteAddr, data_offset: 64}]"),
        with(kernelNetwork,
             "act_kernel_runtime.kernel.kernel_text: {locale: AbsoluteAddr, data_offset: 1024}, "
             "stacks.0: {locale: AbsoluteAddr, data_offset: 80}"),
        minimalNetwork};
    std::vector<std::unique_ptr<Item>> items;
    std::vector<bp_merge_item_t> records;
    for (const std::string &network : networks) {
        bp_buffer_info_t info = {};
        info.kernel_data = (items.size() + 1) << 20;
        items.push_back(std::make_unique<Item>(network, BP_FLAG_PATCH_WEIGHTS, info));
        records.push_back(items.back()->get());
    }
    Merged merged(records, 0, 0, 0);
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    merged.applyPatches();
    const nn::ActRuntimeConfig runtime = merged.mapped().vqxRtConfigs_;
    EXPECT_EQ(runtime.act_rt_window_base, 1024u);
    EXPECT_EQ(runtime.stack_frames[0], 80u);
    EXPECT_EQ(runtime.stack_frames[1] >> 20, 3u);
    EXPECT_EQ(runtime.stack_frames[2] >> 20, 1u);
    EXPECT_EQ(runtime.stack_frames[3] >> 20, 1u);
}

TEST(Merge, FixedAddressesStay) {
    const Item item(minimalNetwork, 0); // its places aren't marked
    const Merged merged({item.get()});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    EXPECT_EQ(merged.record<nn::DPUInvariant>(merged.mapped().invariants, 0).registers_.act_offset[0],
              0x2E014000u);
    ASSERT_EQ(merged.sizes[1], 9u * 64);
    EXPECT_EQ(merged.patch(0).dst_offset, 0x150);
    const uint8_t *const rest = merged.patches.data() + 8 * 64;
    EXPECT_TRUE(
        std::all_of(rest, merged.patches.data() + merged.patches.size(), [](int byte) { return !byte; }));
}

TEST(Merge, WrongArguments) {
    const Item item(minimalNetwork);
    EXPECT_EQ(bpParserMergeInferences(nullptr, 0, nullptr), BP_RESULT_ERROR_INVALID_ARGUMENT);
    bp_merge_output_t output = {};
    EXPECT_EQ(bpParserMergeInferences(nullptr, 0, &output), BP_RESULT_ERROR_INVALID_ARGUMENT);
    const Merged shortTable({item.get()}, 64);
    EXPECT_EQ(shortTable.result, BP_RESULT_ERROR_INVALID_ARGUMENT);
    EXPECT_EQ(shortTable.image.at<uint8_t>(0), 0xEE);
    // An entry for each place more than once: more of them than the table's size says for one copy of two.
    Item crowded(minimalNetwork);
    for (size_t i = 0; i < crowded.patches.size(); i += 64) {
        auto *entry = reinterpret_cast<AddressPatchEntry *>(crowded.patches.data() + i);
        if (!entry->attr1)
            entry->dst_offset = 0x540 + 0x5C;
    }
    EXPECT_EQ(Merged({crowded.get()}).result, BP_RESULT_SUCCESS);
    reinterpret_cast<nn::HostParsedInference *>(crowded.image.data())->mapped_inference_count = 2;
    EXPECT_EQ(Merged({crowded.get()}).result, BP_RESULT_ERROR_INVALID_ARGUMENT);
    reinterpret_cast<nn::HostParsedInference *>(crowded.image.data())->mapped_inference_count = 0;
    EXPECT_EQ(Merged({crowded.get()}).result, BP_RESULT_ERROR_INVALID_ARGUMENT);

    Item placed(minimalNetwork);
    placed.info.inference = 0x10000000;
    placed.image = placed.parser.filled(BP_BUFFER_INFERENCE, &placed.info);
    EXPECT_EQ(Merged({placed.get()}).result, BP_RESULT_ERROR_INVALID_ARGUMENT);
}

} // namespace
