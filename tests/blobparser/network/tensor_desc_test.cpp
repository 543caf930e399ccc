// Descriptors of inputs and outputs.
#include "support.h"

#include <gtest/gtest.h>

namespace {

using Get = decltype(bpParserGetInputTensorDesc);

// The descriptor is filled with 0xEE first, so a field that the call leaves alone shows up as a
// wrong value instead of a lucky zero. A failed call is reported but doesn't stop the test.
bp_tensor_desc_t descOf(const Parser &parser, Get get, uint64_t index = 0) {
    bp_tensor_desc_t desc;
    std::memset(&desc, 0xEE, sizeof(desc));
    EXPECT_EQ(get(parser.get(), index, &desc), BP_RESULT_SUCCESS);
    return desc;
}

std::string header(const std::string &fields) {
    return "{header: {" + fields + "}}";
}

// The first and the fourth case have the same strides, but the first also gives an order, and they
// end in layouts 3 and 4. Equal strides count as if they were descending, so the fifth case gets
// the layout of the third. Strides start with the element size, which means that six of them
// describe five dimensions. The unknown type 21 gives 0.
TEST(TensorDesc, DeviceTensors) {
    const struct {
        const char *tensor;
        uint32_t layout;
        uint32_t type;
    } cases[] = {
        {"order: 0x1342, strides: [2, 1000, 2, 100, 50], data_dtype: FP16", 3, 2},
        {"order: 0x4321, data_dtype: FP8", 0, 0},
        {"strides: [2, 1000, 500, 100, 2], data_dtype: U4", 3, 11},
        {"strides: [2, 1000, 2, 100, 50], data_dtype: 21", 4, 0},
        {"strides: [1, 1, 1, 1, 1]", 3, 0},
        {"strides: [1, 9, 3, 4, 2, 1]", 2, 0},
        {"strides: [1, 9, 3]", 0, 0},
    };
    for (const auto &test : cases) {
        const Parser parser(blobOf(header("net_input: [{" + std::string(test.tensor) + "}]")), 0);
        const bp_tensor_desc_t desc = descOf(parser, bpParserGetInputTensorDesc);
        EXPECT_EQ(desc.device_layout, test.layout) << test.tensor;
        EXPECT_EQ(desc.device_data_type, test.type) << test.tensor;
        // Without a network tensor there is no scale, but the field is still written.
        EXPECT_EQ(desc.scale, 0);
    }
}

TEST(TensorDesc, NetworkTensorsAddLayoutAndQuantisation) {
    const Parser parser(
        blobOf(header("net_output: [{name: 'device', dimensions: [2, 3]}, {name: 'second'}], "
                      "out_tensor_desc: [{name: 'network', strides: [0, 2, 3, 1], data_dtype: U8, "
                      "quant_zero: [128], quant_mult: [3], quant_shift: [8]}, {quant_mult: [3]}]")),
        0);
    const bp_tensor_desc_t desc = descOf(parser, bpParserGetOutputTensorDesc);
    EXPECT_STREQ(desc.name, "network");
    // The network tensor has no dimensions here, so these come from the device tensor, while its
    // name replaces the one from the device.
    EXPECT_EQ(desc.dim_count, 2u);
    EXPECT_EQ(desc.dims[1], 3u);
    EXPECT_EQ(desc.network_layout, 4u);
    EXPECT_EQ(desc.network_data_type, 5u);
    // The scale is 2 to the power of the shift, divided by the multiplier: 256 / 3.
    EXPECT_FLOAT_EQ(desc.scale, 256 / 3.0f);
    EXPECT_EQ(desc.zero_point, 128);
    const bp_tensor_desc_t second = descOf(parser, bpParserGetOutputTensorDesc, 1);
    // The second network tensor has no name, so the device's name stays.
    EXPECT_STREQ(second.name, "second");
    EXPECT_EQ(second.scale, 1); // without a zero point there is no quantisation
    EXPECT_EQ(second.zero_point, 0);
    uint64_t count = 0;
    EXPECT_EQ(bpParserGetOutputCount(parser.get(), &count), BP_RESULT_SUCCESS);
    EXPECT_EQ(count, 2u);
}

TEST(TensorDesc, SecondLists) {
    const std::string fields =
        "net_input: [{name: 'first', order: 0x1234}], in_tensor_info: [{second_name: 'b', "
        "data_type: 14, sizes: [0x100000005, 6], names: ['x', 'yz']}, {name: 'c'}]";
    // One parser without the flag is made before and one after the parser under test. A setting
    // shared between parsers would be overwritten by the later one.
    const Parser plain(blobOf(header(fields)), 0);
    // Other parsers with other flags don't change what this one does.
    const Parser parser(blobOf(header(fields)), BP_FLAG_NAME_FALLBACK);
    const Parser later(blobOf(header(fields)), 0);
    const bp_tensor_desc_t desc = descOf(parser, bpParserGetInputTensorDesc2);
    // The entry in in_tensor_info has no name of its own. The flag lets the one from net_input
    // take its place, and the plain parser below returns an empty name.
    EXPECT_STREQ(desc.name, "first");
    EXPECT_STREQ(desc.second_name, "b");
    EXPECT_EQ(desc.device_data_type, 5u);
    // The layout comes from the order of the net_input with the same index. Index 1 has no such
    // partner and gets 0.
    EXPECT_EQ(desc.device_layout, 4u);
    // Only the low 32 bits of 0x100000005 are kept.
    EXPECT_EQ(desc.dims[0], 5u);
    EXPECT_EQ(desc.dim_count, 2u);
    EXPECT_EQ(desc.name_count, 2u);
    EXPECT_STREQ(desc.names[1], "yz");
    EXPECT_STREQ(descOf(plain, bpParserGetInputTensorDesc2).name, "");
    EXPECT_EQ(descOf(parser, bpParserGetInputTensorDesc2, 1).device_layout, 0u);

    uint64_t count = 0;
    EXPECT_EQ(bpParserGetInputCount(parser.get(), &count), BP_RESULT_SUCCESS);
    // The count is that of net_input. The second list has two entries, so index 1 is refused by
    // the first call below but was accepted by bpParserGetInputTensorDesc2 above.
    EXPECT_EQ(count, 1u);
    bp_tensor_desc_t unused;
    EXPECT_EQ(bpParserGetInputTensorDesc(parser.get(), 1, &unused), BP_RESULT_ERROR_INVALID_ARGUMENT);
    EXPECT_EQ(bpParserGetInputTensorDesc2(parser.get(), 2, &unused), BP_RESULT_ERROR_INVALID_ARGUMENT);
}

TEST(TensorDesc, EmptySecondListsAreFilledForKind3) {
    const Bytes blob = blobOf(header("net_output: [{name: 'a'}, {name: 'b'}], out_tensor_info: []"));
    // The same blob is read as kind 3 here and as kind 2 below. Only kind 3 builds the second list
    // from net_output, using the name for both names; with kind 2 even index 0 is out of range.
    const bp_tensor_desc_t desc = descOf(Parser(blob, 0, 3), bpParserGetOutputTensorDesc2, 1);
    EXPECT_STREQ(desc.name, "b");
    EXPECT_STREQ(desc.second_name, "b");
    bp_tensor_desc_t unused;
    EXPECT_EQ(bpParserGetOutputTensorDesc2(Parser(blob, 0, 2).get(), 0, &unused),
              BP_RESULT_ERROR_INVALID_ARGUMENT);
}

TEST(TensorDesc, ProfilingSizeSkipsZeros) {
    const auto size = [](const char *tensors) {
        return Parser(blobOf(header("profiling_output: [" + std::string(tensors) + "]")), 0)
            .size(BP_BUFFER_PROFILING);
    };
    // The zeros are left out of the product: 1 * 3 * 5 = 15 elements of 2 bytes.
    EXPECT_EQ(size("{dimensions: [1, 0, 3, 0, 5], data_dtype: FP16}"), 30u);
    EXPECT_EQ(
        size("{dimensions: [0, 0]}, {dimensions: [2], data_dtype: I4}, {dimensions: [9], data_dtype: BIN}"),
        8u + 2);
}

TEST(TensorDesc, Limits) {
    const std::string name256 = "'" + std::string(256, 'n') + "'";
    const std::string name257 = "'" + std::string(257, 'n') + "'";
    const Parser longest(blobOf(header("net_input: [{name: " + name256 + "}]")), 0);
    const bp_tensor_desc_t desc = descOf(longest, bpParserGetInputTensorDesc);
    // The comparison is given the length, because a name this long may leave no room for a
    // terminating zero.
    EXPECT_EQ(std::string(desc.name, 256), std::string(256, 'n'));
    // A long name has its own error in net_input and in_tensor_desc, but in in_tensor_info it is a
    // wrong format. Six dimensions are refused although each is 1, so their number matters and not
    // the size. The profiling tensor has 2 to the power of 64 elements, which no longer fits into
    // 64 bits.
    const struct {
        std::string fields;
        uint32_t result;
    } cases[] = {
        {"net_input: [{name: " + name257 + "}]", BP_RESULT_ERROR_LONG_NODE_NAME},
        {"net_input: [{}], in_tensor_desc: [{name: " + name257 + "}]", BP_RESULT_ERROR_LONG_NODE_NAME},
        {"net_output: [{dimensions: [1, 1, 1, 1, 1, 1]}]", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"profiling_output: [{dimensions: [65536, 65536, 65536, 65536]}]",
         BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"in_tensor_info: [{name: " + name257 + "}]", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"in_tensor_info: [{names: [" + name257 + "]}]", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
        {"out_tensor_info: [{sizes: [1, 1, 1, 1, 1, 1]}]", BP_RESULT_ERROR_WRONG_INPUT_FORMAT},
    };
    for (const auto &test : cases)
        EXPECT_EQ(createResult(header(test.fields), 0), test.result) << test.fields;
}

} // namespace
