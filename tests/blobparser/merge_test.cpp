#include "support.h"

#include <gtest/gtest.h>

#include "image.h"
#include "patch_table.h"

namespace {

using bp::JRP::AddressPatchEntry;

// A network built to be merged.
struct Item {
    explicit Item(const std::string &text, uint64_t flags = BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS)
        : parser(blobOf(text), BP_FLAG_JRP | flags), image(parser.filled(BP_BUFFER_INFERENCE)),
          patches(parser.filled(BP_BUFFER_PATCH_TABLE, &info)),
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

    bp_buffer_info_t info = {};
    Parser parser;
    Buffer image;
    Buffer patches;
    Buffer kernelData;
    uint32_t patchesSize;
    uint32_t kernelDataSize;
};

struct Merged {
    explicit Merged(const std::vector<bp_merge_item_t> &items, uint32_t missing = 0) {
        bp_merge_output_t output = {};
        output.inference_handle = 0x1;
        output.kernel_data_handle = 0xD;
        output.inference_size = &sizes[0];
        output.patch_table_size = &sizes[1];
        output.kernel_data_size = &sizes[2];
        result = bpParserMergeInferences(items.data(), items.size(), &output);
        if (result)
            return;
        sizes[1] -= missing;
        image = Buffer(sizes[0], 0xEE);
        patches = Buffer(sizes[1], 0xEE);
        kernelData = Buffer(sizes[2], 0xEE);
        output.inference = image.data();
        output.patch_table = patches.data();
        output.kernel_data = kernelData.data();
        result = bpParserMergeInferences(items.data(), items.size(), &output);
        EXPECT_TRUE(image.guardsHold() && patches.guardsHold() && kernelData.guardsHold());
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
    EXPECT_EQ(merged.patch(9 * 11 + 7).src0_handle, 0x1u);
}

TEST(Merge, KernelsMoveWithTheirData) {
    const Item item(
        with(kernelNetwork,
             "number: 2, stacks.2: {locale: GFEmbeddedKernel}, stacks.3: {locale: GFEmbeddedKernel}"));
    bp_merge_item_t get = item.get();
    get.input_arg_patches = get.output_arg_patches = 1;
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
    ASSERT_EQ(arguments.size(), 4u);
    EXPECT_EQ(arguments[0].dst_offset, 3200 + 8);
    EXPECT_EQ(arguments[3].dst_offset, 4096 + 3200 + 8 + 36);

    get.output_arg_patches = 2; // the item has only two such entries in all
    EXPECT_EQ(Merged({get}).result, BP_RESULT_ERROR_INVALID_ARGUMENT);
}

// Such a network's table has every place twice, those in the kernel data with the same offsets.
TEST(Merge, KernelsOfNetworksWithOneSlice) {
    const Item item(kernelNetwork);
    bp_merge_item_t get = item.get();
    get.input_arg_patches = get.output_arg_patches = 2;
    const Merged merged({get, get});
    ASSERT_EQ(merged.result, BP_RESULT_SUCCESS);
    std::vector<int64_t> places;
    for (size_t i = 0; i < merged.sizes[1] / 64; i++)
        if (merged.patch(i).op == bp::JRP::patch_op_kernel_args)
            places.push_back(merged.patch(i).dst_offset);
    const int64_t first = 3200 + 8;
    EXPECT_EQ(places, (std::vector<int64_t>{first, first, first + 36, first + 36, first + 4096, first + 4096,
                                            first + 4132, first + 4132}));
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
