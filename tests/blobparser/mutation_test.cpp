// Damaged blobs: whatever they hold, nothing crashes and nothing is written outside the caller's buffers.
#include "support.h"

#include <gtest/gtest.h>

namespace {

constexpr uint64_t allFlags = BP_FLAG_BINARY_DATA | BP_FLAG_KERNEL_DATA | BP_FLAG_COPY_KERNEL_DATA |
                              BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS;

// Every call that reads the blob. Returns whether the parser took it.
bool useAll(const Bytes &blob, uint64_t flags) {
    const Parser parser(blob, flags);
    if (parser.created())
        return false;
    uint64_t inputs = 0;
    uint64_t outputs = 0;
    bpParserGetInputCount(parser.get(), &inputs);
    bpParserGetOutputCount(parser.get(), &outputs);
    const std::vector<uint64_t> addresses(std::max(inputs, outputs), 0x40000000);
    bp_buffer_info_t info = {};
    info.inputs = info.outputs = addresses.data();
    info.profiling = 0x50000000;
    bp_buffer_info_io_t infoIo = {};
    infoIo.inputs = infoIo.outputs = addresses.data();
    for (uint32_t kind = 0; kind <= BP_BUFFER_PATCH_TABLE; kind++) {
        // A damaged size can be large: then the buffer is too small.
        Buffer buffer(std::min<uint64_t>(parser.size(kind), 1 << 16));
        parser.fill(kind, kind == BP_BUFFER_INFERENCE_IO ? static_cast<void *>(&infoIo) : &info, buffer);
        EXPECT_TRUE(buffer.guardsHold());
    }
    bp_tensor_desc_t desc;
    for (const auto get : {bpParserGetInputTensorDesc, bpParserGetInputTensorDesc2,
                           bpParserGetOutputTensorDesc, bpParserGetOutputTensorDesc2})
        get(parser.get(), 0, &desc);
    return true;
}

class Mutation : public testing::TestWithParam<uint64_t> {};

TEST_P(Mutation, EveryByteAndEveryLength) {
    const uint64_t flags = GetParam();
    const Bytes blob = blobOf(minimalNetwork);
    ASSERT_TRUE(useAll(blob, flags));
    for (size_t length = 0; length < blob.size(); length++)
        EXPECT_FALSE(useAll(Bytes(blob.begin(), blob.begin() + length), flags)) << length;
    size_t accepted = 0;
    for (size_t place = 0; place < blob.size(); place++) {
        for (int change = 1; change < 256; change++) {
            Bytes damaged = blob;
            damaged[place] ^= change;
            accepted += useAll(damaged, flags);
        }
    }
    EXPECT_GT(accepted, 0u);
}

INSTANTIATE_TEST_SUITE_P(Paths, Mutation, testing::Values(BP_FLAG_JRP | allFlags, allFlags));

} // namespace
