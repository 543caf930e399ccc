// Damaged blobs: whatever they hold, nothing crashes and nothing is written outside the caller's buffers.
#include "support.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// Feeds damaged blobs to the parser and to the calls that read from it. Each entry of damages
// becomes one test: it passes useAll the whole blob, then every shorter prefix, then copies in
// which one byte is XORed with one mask. useAll stops when the parser refuses a blob; otherwise it
// fills the buffer kinds in turn and looks at the guards around them. Results of the calls after
// creation are ignored, since an error is as good an outcome as success.
constexpr uint64_t allFlags = BP_FLAG_BINARY_DATA | BP_FLAG_KERNEL_DATA | BP_FLAG_COPY_KERNEL_DATA |
                              BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS;

// Every call that reads the blob. Returns whether the parser took it.
bool useAll(const Bytes &blob, uint64_t flags) {
    const Parser parser(blob, flags);
    // created() gives a result code, so nonzero means the blob was refused.
    if (parser.created())
        return false;
    uint64_t inputs = 0;
    uint64_t outputs = 0;
    bpParserGetInputCount(parser.get(), &inputs);
    bpParserGetOutputCount(parser.get(), &outputs);
    // One list serves inputs and outputs, so it needs the larger count: 2 and 1 give 2 entries.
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

struct Damage {
    const char *name;
    // Only a reference: the string has to outlive the tests, so no temporary may be passed here.
    const std::string &network;
    uint64_t flags;
    std::vector<uint8_t> changes;
};

void PrintTo(const Damage &damage, std::ostream *out) {
    *out << damage.name;
}

std::vector<uint8_t> changesFrom(int first, int last) {
    std::vector<uint8_t> changes;
    // The counter is an int because a uint8_t wraps from 255 to 0, and a loop up to 255 would
    // never end.
    for (int change = first; change <= last; change++)
        changes.push_back(change);
    return changes;
}

class Mutation : public testing::TestWithParam<Damage> {};

TEST_P(Mutation, EveryByteAndEveryLength) {
    const Damage &damage = GetParam();
    const Bytes blob = blobOf(damage.network);
    // A blob refused even when whole would make the prefix loop below prove nothing.
    ASSERT_TRUE(useAll(blob, damage.flags));
    for (size_t length = 0; length < blob.size(); length++)
        EXPECT_FALSE(useAll(Bytes(blob.begin(), blob.begin() + length), damage.flags)) << length;
    size_t accepted = 0;
    for (size_t place = 0; place < blob.size(); place++) {
        for (const uint8_t change : damage.changes) {
            Bytes damaged = blob;
            // A mask of 0 would change nothing; the masks 1 to 255 together give every other value
            // of the byte.
            damaged[place] ^= change;
            accepted += useAll(damaged, damage.flags);
        }
    }
    // If all were refused, the filling code would never have met a blob with a changed byte.
    EXPECT_GT(accepted, 0u);
}

// All changes of the small network, in parts that can run side by side.
const Damage damages[] = {
    {"Minimal1", minimalNetwork, BP_FLAG_JRP | allFlags, changesFrom(1, 63)},
    {"Minimal2", minimalNetwork, BP_FLAG_JRP | allFlags, changesFrom(64, 127)},
    {"Minimal3", minimalNetwork, BP_FLAG_JRP | allFlags, changesFrom(128, 191)},
    {"Minimal4", minimalNetwork, BP_FLAG_JRP | allFlags, changesFrom(192, 255)},
    {"MinimalGeneric", minimalNetwork, allFlags, changesFrom(1, 255)},
    {"Kernels", kernelNetwork, BP_FLAG_JRP | allFlags, {1, 2, 4, 8, 16, 32, 64, 128, 255}},
    {"KernelsDeferred",
     kernelNetwork,
     BP_FLAG_JRP | BP_FLAG_DEFERRED_USER_BUFFERS | BP_FLAG_RELAXED_KERNELS,
     {1, 4, 128, 255}},
    {"KernelsGeneric", kernelNetwork, allFlags, {1, 2, 4, 8, 16, 32, 64, 128, 255}},
};

INSTANTIATE_TEST_SUITE_P(Blobs, Mutation, testing::ValuesIn(damages),
                         [](const auto &info) { return std::string(info.param.name); });

} // namespace
