// The exports and how they check their arguments.
#include "platform/library.h"
#include "support.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(Interface, LibraryExportsTheInterface) {
    const platform::Library library(LIBRARY);
    ASSERT_TRUE(library) << library.error();
    for (const char *name :
         {"bpParserCreate", "bpParserDestroy", "bpParserDumpBuffer", "bpParserGetBuffer",
          "bpParserGetInputCount", "bpParserGetInputTensorDesc", "bpParserGetInputTensorDesc2",
          "bpParserGetOutputCount", "bpParserGetOutputTensorDesc", "bpParserGetOutputTensorDesc2",
          "bpParserMergeInferences"})
        EXPECT_TRUE(library.entry<void()>(name)) << name;
    // This mangled C++ name is the bp::parser_t constructor that takes a blob descriptor and an
    // unsigned long. It must not resolve: what lies behind the C functions isn't exported.
    EXPECT_FALSE(library.entry<void()>("_ZN2bp8parser_tC1ERK14bp_blob_desc_tm"));
}

TEST(Interface, CreationChecksItsArguments) {
    const Bytes blob = blobOf(minimalNetwork);
    bp_parser_t *parser = nullptr;
    const bp_blob_desc_t none{nullptr, blob.size(), 2};
    // The descriptor claims 2^31 - 1 bytes over a much shorter array, so a parser that believed
    // the size would read past the end. The expected answer is a format error.
    const bp_blob_desc_t large{blob.data(), 0x7FFFFFFF, 2};
    const bp_blob_desc_t otherKind{blob.data(), blob.size(), 3};
    // The null result pointer outranks the unsupported kind: the same descriptor gets its own
    // error further down, where there is a place for the parser.
    EXPECT_EQ(bpParserCreate(&otherKind, 0, nullptr), BP_RESULT_ERROR_INVALID_ARGUMENT);
    EXPECT_EQ(bpParserCreate(nullptr, 0, &parser), BP_RESULT_ERROR_INVALID_ARGUMENT);
    EXPECT_EQ(bpParserCreate(&none, 0, &parser), BP_RESULT_ERROR_INVALID_ARGUMENT);
    EXPECT_EQ(bpParserCreate(&large, 0, &parser), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    EXPECT_EQ(bpParserCreate(&otherKind, BP_FLAG_JRP, &parser), BP_RESULT_ERROR_UNSUPPORTED_BLOB_KIND);
    // None of the failed calls may leave a handle behind, or a caller could go on to use it.
    EXPECT_EQ(parser, nullptr);
    EXPECT_EQ(bpParserDestroy(nullptr), BP_RESULT_ERROR_INVALID_HANDLE);
}

TEST(Interface, BlobsMayBeginAnywhereAndBePadded) {
    const Bytes blob = blobOf(minimalNetwork);
    const Buffer expected = Parser(blob, BP_FLAG_JRP).filled(BP_BUFFER_INFERENCE);
    // These shifts move the blob off its alignment, so the parser can't rely on the caller's
    // address. The 0xFF bytes in front have to be skipped, and the image has to come out the same
    // as without them.
    for (const size_t padding : {1, 2, 7}) {
        Bytes padded(padding, 0xFF);
        padded.insert(padded.end(), blob.begin(), blob.end());
        const Parser parser(padded, BP_FLAG_JRP);
        ASSERT_EQ(parser.created(), BP_RESULT_SUCCESS);
        const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
        EXPECT_EQ(std::memcmp(image.data(), expected.data(), image.size()), 0);
    }
    // With padding and no blob after it, the search for a start has to end at the given size and
    // fail.
    EXPECT_EQ(Parser(Bytes(100, 0xFF), 0).created(), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST(Interface, FillsCheckTheirArguments) {
    const Parser jrp(blobOf(minimalNetwork), BP_FLAG_JRP);
    const Parser direct(blobOf(minimalNetwork),
                        BP_FLAG_JRP | BP_FLAG_DIRECT_INFERENCE | BP_FLAG_DIRECT_KERNEL_DATA);
    const Parser generic(blobOf(minimalNetwork), BP_FLAG_BINARY_DATA);
    bp_buffer_info_t info = {};
    // Direct fills need the kernel data's address besides the inference's, so info alone is
    // refused there and both is accepted. The unchecked fill of the same parser does without
    // either.
    info.inference = 64;
    bp_buffer_info_t both = info;
    both.kernel_data = 1024;
    constexpr uint32_t bad = BP_RESULT_ERROR_INVALID_ARGUMENT;
    const struct {
        const Parser &parser;
        uint32_t kind;
        void *info;
        // 32 separates the kinds: an inference buffer is refused at that offset, checked or not,
        // while constants are accepted.
        int offset; // of the target from an aligned address
        uint32_t result;
    } cases[] = {
        {jrp, BP_BUFFER_SCRATCH, &info, 0, bad},
        {jrp, BP_BUFFER_RESERVED, &info, 0, bad},
        {jrp, BP_BUFFER_PROFILING, &info, 0, bad},
        {jrp, BP_BUFFER_INFERENCE_IO, nullptr, 0, bad},
        {jrp, BP_BUFFER_INFERENCE, &info, 32, bad},
        {jrp, BP_BUFFER_INFERENCE_UNCHECKED, &info, 32, bad},
        {jrp, BP_BUFFER_CONSTANTS, nullptr, 32, 0},
        {jrp, BP_BUFFER_INFERENCE, nullptr, 0, 0},
        {jrp, BP_BUFFER_PATCH_TABLE, nullptr, 0, bad},
        {jrp, 9, &info, 0, bad},
        {direct, BP_BUFFER_INFERENCE, nullptr, 0, bad},
        {direct, BP_BUFFER_INFERENCE, &info, 0, bad},
        {direct, BP_BUFFER_INFERENCE, &both, 0, 0},
        {direct, BP_BUFFER_INFERENCE_UNCHECKED, nullptr, 0, 0},
        {generic, BP_BUFFER_INFERENCE, &info, 0, bad},
        {generic, BP_BUFFER_INFERENCE_IO, &info, 0, bad},
        {generic, BP_BUFFER_PATCH_TABLE, &info, 0, bad},
        {generic, BP_BUFFER_INFERENCE_UNCHECKED, nullptr, 0, 0},
    };
    for (const auto &test : cases) {
        Buffer buffer(4096);
        uint64_t size = 2048;
        uint64_t target = reinterpret_cast<uint64_t>(buffer.data()) + test.offset;
        EXPECT_EQ(bpParserGetBuffer(test.parser.get(), test.kind, test.info, &size, &target), test.result)
            << &test - cases;
        // A null target is refused even in the rows that have just succeeded.
        target = 0;
        EXPECT_EQ(bpParserGetBuffer(test.parser.get(), test.kind, test.info, &size, &target), bad);
    }
    // The handle is checked first: with the same null size and target, a null handle gives its own
    // result and a live one an argument error.
    EXPECT_EQ(bpParserGetBuffer(nullptr, 0, nullptr, nullptr, nullptr), BP_RESULT_ERROR_INVALID_HANDLE);
    EXPECT_EQ(bpParserGetBuffer(jrp.get(), 0, nullptr, nullptr, nullptr), bad);
}

TEST(Interface, ShortBuffersStayUntouched) {
    const Parser parser(blobOf(kernelNetwork), BP_FLAG_JRP);
    ASSERT_EQ(parser.created(), BP_RESULT_SUCCESS);
    bp_buffer_info_t info = {};
    bp_buffer_info_io_t infoIo = {};
    parser.filled(BP_BUFFER_INFERENCE, &info);
    const struct {
        uint32_t kind;
        void *info;
        uint32_t result;
    } cases[] = {{BP_BUFFER_INFERENCE_IO, &infoIo, BP_RESULT_ERROR_OUT_OF_MEMORY},
                 {BP_BUFFER_INFERENCE, &info, BP_RESULT_ERROR_OUT_OF_MEMORY},
                 {BP_BUFFER_INFERENCE_UNCHECKED, &info, BP_RESULT_SUCCESS},
                 {BP_BUFFER_KERNEL_DATA, nullptr, BP_RESULT_ERROR_INVALID_ARGUMENT},
                 {BP_BUFFER_PATCH_TABLE, &info, BP_RESULT_ERROR_INVALID_ARGUMENT}};
    for (const auto &test : cases) {
        // One byte short, and prefilled so that a stray write shows. The unchecked fill reports
        // success here although it, too, has to leave the bytes alone, so its result doesn't tell
        // that the buffer was filled.
        Buffer buffer(parser.size(test.kind) - 1, 0x77);
        EXPECT_EQ(parser.fill(test.kind, test.info, buffer), test.result) << test.kind;
        EXPECT_TRUE(buffer.guardsHold());
        EXPECT_EQ(std::count(buffer.data(), buffer.data() + buffer.size(), 0x77), buffer.size()) << test.kind;
    }
}

} // namespace
