// DMA transfers: shapes, descriptors and their bounds.
#include "support.h"

#include <gtest/gtest.h>

#include "device/dma_descriptor.h"
#include "format/data_reference.h"
#include "format/dim_order.h"
#include "graph_file_generated.h"

namespace {

TEST(DimOrder, CodesArePermutations) {
    // A code has one hexadecimal digit per dimension, counted from one, with the innermost
    // dimension in the lowest digit. Read from the low end, 0x1342 is 2, 4, 3, 1, which gives the
    // zero-based entries 1, 3, 2, 0.
    const auto order = bp::decode_dim_order(0x1342);
    ASSERT_TRUE(order);
    EXPECT_EQ(Bytes(order->entries, order->entries + order->count), (Bytes{1, 3, 2, 0}));
    // The digit 4 occurs twice and 3 not at all, so this is no permutation. A code of zero names
    // no dimension and is refused as well.
    EXPECT_FALSE(bp::decode_dim_order(0x1244));
    EXPECT_FALSE(bp::decode_dim_order(0));
}

TEST(DimOrder, StridesDecideAndTheCodeBreaksTies) {
    using Numbers = std::vector<uint32_t>;
    // Strides 60, 1, 15, 3 put dimension 1 innermost, then 3, 2 and 0, hence 0x1342. With equal
    // strides and sizes the code decides. If it was made for another number of dimensions, its low
    // digits are shifted to fit: D, F, E, C less 11 are 2, 4, 3, 1, and for five dimensions 2, 3,
    // 1 plus 2 are 4, 5, 3, followed by 2 and 1. Sixteen dimensions do not fit into 64 bits of
    // digits that count from one, so that row is refused, which value_or turns into 0.
    const struct {
        Numbers dims;
        Numbers strides;
        uint64_t code;
        uint64_t expected;
    } cases[] = {
        {{1, 3, 4, 5}, {60, 20, 5, 1}, 0, 0x1234},
        {{1, 3, 4, 5}, {60, 1, 15, 3}, 0, 0x1342},
        {{2, 1, 1, 2}, {1, 1, 1, 1}, 0, 0x1423},                 // smaller sizes first
        {{1, 1, 1, 1}, {1, 1, 1, 1}, 0x123456789ABCEFD, 0x1342}, // made for more dimensions
        {{1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}, 0x132, 0x12354},      // and for fewer
        {Numbers(16, 1), Numbers(16, 1), 0x1, 0},
    };
    for (const auto &test : cases)
        EXPECT_EQ(bp::dim_order_from_strides(test.dims, test.strides, test.code).value_or(0), test.expected)
            << &test - cases;
}

TEST(DataReference, TilesAndOffsets) {
    using Fields = std::array<uint32_t, 4>; // index, then the offsets of data, map and storage elements
    // For VPU_CMX_NN the index is a mask of tiles: no locale_index gives 1, tile 1 gives 2, tiles
    // 1 and 0 together give 3, and tile 2 is refused. VPU_DDR_Heap is refused with no index and
    // with two. Offsets have 32 bits, so the data index 0x100000007 comes out as 7.
    const struct {
        const char *tensor;
        std::optional<Fields> expected;
    } cases[] = {
        {"locale: VPU_CMX_NN", {{1, 0, 0, 0}}},
        {"locale: VPU_CMX_NN, locale_index: [1]", {{2, 0, 0, 0}}},
        {"locale: VPU_CMX_NN, locale_index: [1, 0]", {{3, 0, 0, 0}}},
        {"locale: VPU_CMX_NN, locale_index: [2]", {}},
        {"locale: VPU_DDR_Heap", {}},
        {"locale: VPU_DDR_Heap, locale_index: [0, 1]", {}},
        {"locale: GraphFile, locale_index: [0x10005], data: {}", {{5, 0xA763FFFF, 0, 0}}},
        {"locale_index: [0], data: {data_index: 0x100000007, sparsity_index: 8, storage_element_index: 9}",
         {{0, 7, 8, 9}}},
    };
    for (const auto &test : cases) {
        // The tensor is written as a network input just to get it through the schema's parser. The
        // pointer taken from it leads into blob, which must therefore outlive it.
        const Bytes blob = blobOf("{header: {net_input: [{" + std::string(test.tensor) + "}]}}");
        const auto *tensor = bp::schema::GetGraphFile(blob.data())->header()->net_input()->Get(0);
        nn::RelativeAddress address;
        ASSERT_EQ(nn::readRelativeAddress(*tensor, 0, address), test.expected.has_value()) << test.tensor;
        // After a refusal the contents of address are not specified here, and test.expected has no
        // value to compare with.
        if (!test.expected)
            continue;
        const Fields fields = {address.index, address.data_offset, address.sparsity_offset,
                               address.se_offset};
        EXPECT_EQ(fields, *test.expected) << test.tensor;
    }
}

TEST(TransferShape, LevelsAreGapsBetweenDimensions) {
    // The first stride is the size of an element, the others belong to the dimensions in order.
    // Expected are line stride, line width, plane stride, lines per plane and total bytes. In the
    // third row 8 bytes lie 32 apart, and 8 such lines fill 256 bytes but the next group starts at
    // 512: the second gap makes planes of 8 lines, 4 * 8 * 8 = 256 bytes in total. A third gap, as
    // at 8192 in the fifth row, cannot be expressed. Dimensions of size one make no gap, whatever
    // their stride.
    const struct {
        const char *dimensions;
        const char *strides;
        std::vector<uint32_t> expected; // empty: refused
    } cases[] = {
        {"1, 3, 8, 8", "1, 192, 64, 8, 1", {0, 0, 0, 0, 192}},
        {"1, 16, 8, 8", "1, 2048, 128, 16, 1", {16, 8, 0, 0, 1024}},
        {"1, 4, 8, 8", "1, 4096, 512, 32, 1", {32, 8, 512, 8, 256}},
        {"1, 4, 1, 8", "1, 256, 64, 32, 1", {64, 8, 0, 0, 32}}, // nothing is 32 bytes apart
        {"2, 4, 8, 8", "1, 8192, 512, 32, 1", {}},
        {"1, 4", "1, 1", {}},
        {"1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1",
         "1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1",
         {}},
        {"", "1", {}},
    };
    for (const auto &test : cases) {
        const Bytes blob = blobOf("{header: {net_input: [{dimensions: [" + std::string(test.dimensions) +
                                  "], strides: [" + test.strides + "]}]}}");
        const auto *tensor = bp::schema::GetGraphFile(blob.data())->header()->net_input()->Get(0);
        nn::TransferShape shape;
        // Equality of the two flags tests acceptance and refusal in one go, and the assertion
        // stops before the fields of a refused shape could be read.
        ASSERT_EQ(nn::readTransferShape(*tensor, shape), !test.expected.empty()) << test.strides;
        if (test.expected.empty())
            continue;
        EXPECT_EQ((std::vector<uint32_t>{shape.line_stride, shape.line_width, shape.plane_stride,
                                         shape.lines_per_plane, shape.total_length}),
                  test.expected);
    }
}

TEST(DmaDescriptor, RefusesWhatTheEnginesCannotDo) {
    // Starts from a transfer of 64 bytes that is accepted with its defaults, as the first
    // expectation shows, so that a refusal below comes from the change alone.
    const auto encodes = [](auto change) {
        nn::DmaTransaction transfer;
        transfer.length = 64;
        change(transfer);
        nn::DMADescriptor descriptor = {};
        return nn::dma_descriptor_from_transaction(transfer, descriptor);
    };
    EXPECT_TRUE(encodes([](auto &) {}));
    // The descriptor stores the number of planes less one, so 256 is stored as 255. More than one
    // plane needs a plane stride on at least one side, which is why 4 planes without any are
    // refused.
    EXPECT_TRUE(encodes([](auto &t) { t.planes = 256, t.src_plane_stride = 1; }));
    EXPECT_FALSE(encodes([](auto &t) { t.planes = 4; }));
    EXPECT_FALSE(encodes([](auto &t) { t.planes = 257, t.src_plane_stride = 1; }));
    // Zero planes would become -1 when stored less one. The width and stride are set so that the
    // planes matter.
    EXPECT_FALSE(encodes([](auto &t) { t.planes = 0, t.src_plane_stride = 1, t.src_width = 1; }));
    // 0x1000000 is 2^24, the first length that needs a 25th bit.
    EXPECT_FALSE(encodes([](auto &t) { t.length = 0x1000000; }));
    // The burst is stored less one as well, so 1 is the smallest value and 256 would be stored as
    // 255. Zero and 257 fall outside.
    EXPECT_TRUE(encodes([](auto &t) { t.burst = 1; }));
    EXPECT_FALSE(encodes([](auto &t) { t.burst = 0; }));
    EXPECT_FALSE(encodes([](auto &t) { t.burst = 257; }));
    // The lowest bits of the configuration word hold the type of the descriptor, which follows
    // from width and planes and is not for the caller to set.
    EXPECT_FALSE(encodes([](auto &t) { t.cfg = 1; }));
    EXPECT_FALSE(encodes([](auto &t) { t.cfg = nn::dmaDecompress, t.src_width = 1; }));
}

TEST(DmaDescriptor, OnlyLinesComeInPlanes) {
    // Without a width the transfer is of type 0, and its 4 planes and both strides are dropped. A
    // width with one plane gives type 1, still without plane strides. Only a width with several
    // planes gives type 2, where 3 planes are stored as 2.
    const struct {
        uint32_t width, planes;
        uint32_t type, expectedPlanes;
        int32_t strides[2];
    } cases[] = {{0, 4, 0, 0, {0, 0}}, {8, 1, 1, 0, {0, 0}}, {8, 3, 1, 2, {5, -6}}};
    for (const auto &test : cases) {
        nn::DmaTransaction transfer;
        transfer.length = 64;
        transfer.src_width = test.width;
        transfer.planes = test.planes;
        transfer.src_plane_stride = 5;
        transfer.dst_plane_stride = -6;
        transfer.burst = 16;
        nn::DMADescriptor descriptor = {};
        // Filling the field with ones shows which bits encoding clears: the low 40, where the link
        // belongs, and the topmost. Bits 40 to 62 keep what they had.
        descriptor.link_address = ~0ull;
        ASSERT_TRUE(nn::dma_descriptor_from_transaction(transfer, descriptor));
        EXPECT_EQ(descriptor.link_address, 0x7FFFFF0000000000u);
        // The burst of 16 appears as 15 from bit 2 on, and the type takes the lowest bits.
        EXPECT_EQ(descriptor.cfg_link, 63u << 19 | 15 << 2 | test.type);
        EXPECT_EQ(descriptor.planes_, test.expectedPlanes);
        EXPECT_EQ(descriptor.src_plane_stride, test.strides[0]);
        EXPECT_EQ(descriptor.dst_plane_stride, test.strides[1]);
    }
}

// The descriptor of the only transfer in the minimal network, between the given tensors.
class Transfer : public testing::Test {
protected:
    // The attributes are pasted into the task as they are, so a caller ends them with a comma, as
    // the text already does when there are none.
    static std::string network(const std::string &source, const std::string &destination,
                               const std::string &attributes = "") {
        return with(minimalNetwork, "content.1.task: {src: {" + source + "}, dst: {" + destination + "}, " +
                                        attributes + "}");
    }
    // 0x6C0 is the place of this network's descriptor in the image. A descriptor takes 128 bytes,
    // so a list that follows starts at 0x740.
    static nn::DMADescriptor descriptorOf(const std::string &text) {
        return Parser(blobOf(text), BP_FLAG_JRP).filled(BP_BUFFER_INFERENCE).at<nn::DMADescriptor>(0x6C0);
    }
    // Keeps apart the two moments at which a transfer can be refused: creation has to succeed
    // here, and the result is that of filling the image, where bounds are checked. Shapes that
    // cannot be encoded fail earlier and are tested with createResult.
    static uint32_t buildResult(const std::string &text, uint64_t flags = 0) {
        const Parser parser(blobOf(text), BP_FLAG_JRP | flags);
        EXPECT_EQ(parser.created(), BP_RESULT_SUCCESS);
        Buffer image(parser.size(BP_BUFFER_INFERENCE));
        return parser.fill(BP_BUFFER_INFERENCE, nullptr, image);
    }
};

constexpr char contiguous[] = "dimensions: [1, 2, 4, 8], strides: [1, 64, 32, 8, 1]";
constexpr char lines[] = "dimensions: [1, 2, 4, 8], strides: [1, 128, 64, 16, 1]";
constexpr char planes[] = "dimensions: [1, 2, 4, 8], strides: [1, 512, 256, 16, 1]";

TEST_F(Transfer, SidesAreBroughtIntoTheSamePlanes) {
    // Length counts the bytes of one plane, and lines holds width and stride of the source, then
    // of the destination. If one side has planes, the other is cut to match: a contiguous side
    // becomes 2 pieces of 32 bytes, 32 apart, while 4 lines at 16 bytes make planes 64 apart.
    const struct {
        const char *source;
        const char *destination;
        uint32_t length;
        uint32_t planes;
        nn::PlaneAttributes lines;
        int32_t planeStrides[2];
    } cases[] = {
        {contiguous, contiguous, 64, 1, {64, 64, 64, 64}, {0, 0}},
        {lines, contiguous, 64, 1, {8, 16, 64, 64}, {0, 0}},
        {planes, contiguous, 32, 2, {8, 16, 32, 32}, {256, 32}},
        {contiguous, planes, 32, 2, {32, 32, 8, 16}, {32, 256}},
        {lines, planes, 32, 2, {8, 16, 8, 16}, {64, 256}},
    };
    for (const auto &test : cases) {
        // The constant is enlarged because the source with planes reaches to 256 + 3 * 16 + 8 =
        // 312 bytes, beyond the usual 64.
        const nn::DMADescriptor descriptor =
            descriptorOf(with(network(test.source, test.destination), "binary_data.0.length: 1024"));
        EXPECT_EQ(descriptor.length, test.length) << &test - cases;
        EXPECT_EQ(descriptor.planes_ + 1, test.planes) << &test - cases;
        EXPECT_EQ(std::memcmp(&descriptor.attr2d, &test.lines, sizeof(test.lines)), 0) << &test - cases;
        EXPECT_EQ(descriptor.src_plane_stride, test.planeStrides[0]) << &test - cases;
        EXPECT_EQ(descriptor.dst_plane_stride, test.planeStrides[1]) << &test - cases;
    }
    // Both sides hold 64 bytes, but 2 planes of 4 lines meet 4 planes of 2 lines, and a descriptor
    // has one number of planes for both.
    const char fourPlanes[] = "dimensions: [1, 4, 2, 8], strides: [1, 512, 128, 16, 1]";
    EXPECT_EQ(createResult(network(planes, fourPlanes)), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST_F(Transfer, AttributesOfTheBlobsOwn) {
    // Attributes take precedence over the shapes: both tensors are contiguous with 64 bytes, yet
    // the descriptor gets the 16 bytes, the lines and the planes that are written here.
    const nn::DMADescriptor descriptor = descriptorOf(
        network(contiguous, contiguous,
                "attributes: {length: 16, src_width: 8, src_stride: 9, src_plane_stride: 20, dst_width: 4, "
                "dst_stride: 5, dst_plane_stride: 21, planes: 2}, "));
    const nn::PlaneAttributes lines = {8, 9, 4, 5};
    EXPECT_EQ(descriptor.length, 16u);
    EXPECT_EQ(descriptor.planes_, 1u);
    EXPECT_EQ(std::memcmp(&descriptor.attr2d, &lines, sizeof(lines)), 0);
    EXPECT_EQ(descriptor.src_plane_stride, 20);
    EXPECT_EQ(descriptor.dst_plane_stride, 21);
}

TEST_F(Transfer, LargeSizesDoNotWrap) {
    constexpr char small[] = "dimensions: [16], strides: [1, 1]";
    // The first size, 2^29 + 16 elements of a byte, would wrap to 128 bits, exactly the 16 bytes
    // of the other side, and so look like a match. A stride of 2^31 would turn negative in a
    // signed field of 32 bits. In the last row the source has to be cut into planes of 4096 * 2^20
    // = 2^32 bytes, which would wrap to a stride of zero.
    const struct {
        const char *source;
        const char *destination;
    } cases[] = {
        {"dimensions: [536870928], strides: [1, 1]", small},           // 16 bytes and 2^32 bits
        {"dimensions: [65536, 65552], strides: [1, 65552, 1]", small}, // 2^32 bytes and some
        {"dimensions: [4294967295, 4294967295, 4294967295], strides: [1, 1, 1, 1]", small},
        {small, "dimensions: [2, 8], strides: [1, 2147483648, 1]"}, // a step backwards
        {small, "dimensions: [2, 8], strides: [1, 1e30, 1]"},
        // A plane of 4096 lines, 2^20 bytes apart.
        {"dimensions: [8192, 8], strides: [1, 1048576, 1]",
         "dimensions: [2, 4096, 8], strides: [1, 131072, 16, 1]"},
    };
    for (const auto &test : cases)
        EXPECT_EQ(createResult(network(test.source, test.destination)), BP_RESULT_ERROR_WRONG_INPUT_FORMAT)
            << &test - cases;

    // A stride of 2^30 still fits the signed field, so large strides as such are not refused.
    constexpr char distant[] = "dimensions: [2, 8], strides: [1, 1073741824, 1]";
    EXPECT_EQ(descriptorOf(with(network(small, distant), "dst.locale: AbsoluteAddr")).attr2d.dst_stride,
              1 << 30);
    // Who describes the transfer may take a piece of a tensor of any size.
    EXPECT_EQ(
        createResult(network(
            cases[0].source, small,
            "attributes: {length: 16, src_width: 16, src_stride: 16, src_plane_stride: 0, dst_width: 16, "
            "dst_stride: 16, dst_plane_stride: 0, planes: 1}, ")),
        0u);
}

// The firmware finds the next task in the ring of 256 that the engine has on its tile.
TEST_F(Transfer, EnginesHaveRingsOfTheirOwn) {
    // Two more than the ring holds, so that the links run past its end: task 255 links to slot 0
    // and task 256 to slot 1.
    constexpr uint32_t count = 258;
    std::string tasks;
    for (uint32_t i = 0; i < count; i++)
        tasks += "{task_type: dma, task: {port: 3}}, ";
    const Parser parser(blobOf(with(minimalNetwork, "task_lists.1: {content: [" + tasks + "]}")),
                        BP_FLAG_JRP);
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
    // Stops here if the count is wrong, since the loop relies on that many descriptors in the
    // image.
    ASSERT_EQ(image.at<nn::MappedInference>(384).dmaTasks_[1].count, count);
    // The descriptors lie one after another in the image, without wrapping. Only the links refer
    // to the 256 slots of 128 bytes on the tile, and the last task has a link of zero.
    for (uint32_t i = 0; i < count; i++)
        EXPECT_EQ(image.at<nn::DMADescriptor>(0x740 + i * 128).link_address,
                  i + 1 < count ? 0x2E204400 + (i + 1) % 256 * 128 : 0)
            << i;
}

TEST_F(Transfer, DecompressionIsOneDimensional) {
    const nn::DMADescriptor descriptor =
        descriptorOf(network(contiguous, contiguous, "decompress: 1, critical: 1, order_forced: 1, "));
    // The lowest two bits are zero, which is type 0, although the same tensors without
    // decompression are described as lines.
    EXPECT_EQ(descriptor.cfg_link, 0x31F803FCu | 0x400 | 0x4000000);
    // A one-dimensional descriptor has its barriers in another place, and the usual place has to
    // stay empty.
    EXPECT_EQ(descriptor.barriers1d.prod_mask, 1u);
    EXPECT_EQ(descriptor.barriers.prod_mask, 0u);
    EXPECT_EQ(createResult(network(lines, contiguous, "decompress: 1, ")),
              BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST_F(Transfer, StaysInItsBuffers) {
    // Varies the source side and keeps the destination at one line of 64 bytes, so that a refusal
    // below is due to the source.
    const auto attributes = [](uint32_t length, uint32_t width, int32_t stride, uint32_t planes = 1,
                               int32_t planeStride = 0) {
        const std::string side = std::to_string(width) + ", src_stride: " + std::to_string(stride) +
                                 ", src_plane_stride: " + std::to_string(planeStride);
        return "attributes: {length: " + std::to_string(length) + ", src_width: " + side +
               ", dst_width: 64, dst_stride: 64, dst_plane_stride: 64, planes: " + std::to_string(planes) +
               "}, ";
    };
    // The source is the constant of 64 bytes.
    const auto result = [&](const std::string &attributes, const std::string &offset = "0",
                            uint64_t flags = 0) {
        // The offset is applied after the attributes and moves the start of the source within its
        // constant.
        return buildResult(
            with(network(contiguous, contiguous, attributes), "src.data.data_index: " + offset), flags);
    };
    constexpr uint32_t bad = BP_RESULT_ERROR_WRONG_INPUT_FORMAT;
    EXPECT_EQ(result(attributes(64, 64, 64)), 0u);
    EXPECT_EQ(result(attributes(65, 64, 64)), bad);
    // With this flag the same transfer of 65 bytes is let through while the image is filled.
    EXPECT_EQ(result(attributes(65, 64, 64), "0", BP_FLAG_DEFERRED_USER_BUFFERS), 0u);
    // Four lines of 8 bytes start at 0, 16, 32 and 48, so the last byte read is number 55. With a
    // stride of 19 the last line starts at 57 and ends at 65, one byte too far.
    EXPECT_EQ(result(attributes(32, 8, 16)), 0u);
    EXPECT_EQ(result(attributes(32, 8, 19)), bad);
    // The 33rd byte opens a fifth line at 4 * 15 = 60 and ends at 61. Counting that line in full
    // would give 68 and refuse a valid transfer. With a stride of 16 the byte lies at 64, just
    // outside.
    EXPECT_EQ(result(attributes(33, 8, 15)), 0u); // a started line counts as far as it goes
    EXPECT_EQ(result(attributes(33, 8, 16)), bad);
    // The last of 8 planes starts at 7 * 8 = 56 and ends at 64. At 9 bytes apart it would end at
    // 71.
    EXPECT_EQ(result(attributes(8, 8, 8, 8, 8)), 0u);
    EXPECT_EQ(result(attributes(8, 8, 8, 8, 9)), bad);
    EXPECT_EQ(result(attributes(64, 0, 5)), 0u); // one line
    EXPECT_EQ(result(attributes(1, 1, 1), "64"), bad);
    // The end of this one byte is 2^32, which would pass as 0 if it were computed in 32 bits.
    EXPECT_EQ(result(attributes(1, 1, 1), "0xFFFFFFFF"), bad);
    EXPECT_EQ(result(attributes(32, 8, -16)), bad); // goes below the start
    // A negative stride walks down from the offset: lines start at 48, 32, 16 and 0. From 47 the
    // last would start at -1.
    EXPECT_EQ(result(attributes(32, 8, -16), "48"), 0u);
    EXPECT_EQ(result(attributes(32, 8, -16), "47"), bad);
    // Two full lines and one byte of a third reach down by 32, so the started line counts for the
    // lower bound too.
    EXPECT_EQ(result(attributes(17, 8, -16), "32"), 0u);
    EXPECT_EQ(result(attributes(17, 8, -16), "31"), bad);
    // Zero planes cannot be encoded whatever the buffers are, so creation already fails.
    EXPECT_EQ(createResult(network(contiguous, contiguous, attributes(8, 8, 8, 0, 8))), bad);
}

} // namespace
