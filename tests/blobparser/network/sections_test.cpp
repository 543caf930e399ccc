// Constants and kernel data in the caller's buffers.
#include "support.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(Sections, ScratchSizeComesFromTheFirstEntry) {
    const auto scratch = [](const std::string &sizes) {
        return Parser(blobOf("{header: {resources: {memory_sizes: [" + sizes + "]}}}"), 0)
            .size(BP_BUFFER_SCRATCH);
    };
    // The entry of another kind is passed over, and the second one of kind 1 has no effect.
    EXPECT_EQ(scratch("{kind: 3, size: 7}, {kind: 1, size: 4096}, {kind: 1, size: 8192}"), 4096u);
    // A first entry that can't be used gives 0. The search doesn't go on to the 8192 behind it.
    EXPECT_EQ(scratch("{kind: 1, size: -1}, {kind: 1, size: 8192}"), 0u);
    EXPECT_EQ(scratch("{kind: 1, size: 1e300}"), 0u);
    // An image has 32 bits for it.
    const std::string sizes = "memory_sizes.0: {kind: 1, size: ";
    EXPECT_EQ(createResult(with(minimalNetwork, sizes + "4294967295}")), BP_RESULT_SUCCESS);
    EXPECT_EQ(createResult(with(minimalNetwork, sizes + "4294967296}")), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST(Sections, ConstantsAreAlignedAndFilledUpWithZeros) {
    // The second section has no data, the third less than its length.
    const std::string text = "{binary_data: [{length: 8, data: [0x0807060504030201]}, {length: 64}, "
                             "{length: 65, data: [0x1111111111111111]}]}";
    // The second section takes no room at all, so the third starts at 64. Its 65 bytes are rounded
    // up to 128, which makes 192 in total.
    const Parser parser(blobOf(text), BP_FLAG_BINARY_DATA);
    ASSERT_EQ(parser.size(BP_BUFFER_CONSTANTS), 64u + 128u);
    Buffer constants(192, 0xEE);
    ASSERT_EQ(parser.fill(BP_BUFFER_CONSTANTS, nullptr, constants), BP_RESULT_SUCCESS);
    EXPECT_EQ(constants.at<uint64_t>(0), 0x0807060504030201u);
    // The gap between two sections isn't written, so the fill of the buffer is still there.
    EXPECT_EQ(constants.at<uint8_t>(8), 0xEE);
    EXPECT_EQ(constants.at<uint64_t>(64), 0x1111111111111111u);
    EXPECT_EQ(constants.at<uint64_t>(72), 0u);
    // The third section covers the bytes 64 to 128. After its 8 bytes of data zeros follow up to
    // its length, and from 129 on the buffer is untouched.
    EXPECT_EQ(constants.at<uint8_t>(128), 0);
    EXPECT_EQ(constants.at<uint8_t>(129), 0xEE);
    EXPECT_EQ(Parser(blobOf(text), 0).size(BP_BUFFER_CONSTANTS), 0u);
}

TEST(Sections, ElementWidthsOfGeneration3) {
    // The largest 64-bit number stands for a blob that was refused, so that one comparison covers
    // both outcomes.
    const auto size = [](const std::string &type, const std::string &length) {
        const Parser parser(blobOf(with(minimalNetwork, type + ", length: " + length)), BP_FLAG_JRP);
        return parser.created() ? ~0ull : parser.size(BP_BUFFER_CONSTANTS);
    };
    // 40 elements of 2 bytes are 80 bytes, rounded up to 128.
    EXPECT_EQ(size("underlying_type: FP16", "40"), 128u);
    // With two elements to a byte this would be 33 bytes and fit into 64. The 128 shows that each
    // one takes a whole byte.
    EXPECT_EQ(size("underlying_type: I4", "65"), 128u);
    EXPECT_EQ(size("underlying_type: 100", "65"), 0u);
    // Eight times this length is 2 to the power of 64 plus 8, which would wrap around to a
    // harmless looking 8.
    EXPECT_EQ(size("underlying_type: FP64", "0x2000000000000001"), ~0ull);
    EXPECT_EQ(size("underlying_type: U8", "0x80000001"), ~0ull);
    // This is the largest size accepted here; the line above asks for one byte more.
    EXPECT_EQ(size("underlying_type: U8", "0x80000000"), 0x80000000u);
}

TEST(Sections, KernelDataIsAlignedAsReferencesAsk) {
    std::string bytes = "1";
    for (int i = 1; i < 100; i++)
        bytes += ", 1";
    const std::string hundred = "{length: 100, data: [" + bytes + "]}";
    const std::string ten = "{length: 10, data: [2, 2, 2, 2, 2, 2, 2, 2, 2, 2]}";
    const auto parserOf = [&](const std::string &references, const std::string &sections) {
        return Parser(
            blobOf("{header: {act_kernel_runtime: {" + references + "}}, kernel_data: [" + sections + "]}"),
            BP_FLAG_KERNEL_DATA);
    };
    // The reference names section 0, which moves that section to a multiple of 1024. Sections
    // without such a reference go to multiples of 32.
    const std::string text = "kernel: {kernel_text: {locale: GFEmbeddedKernel, locale_offset: 0}}";
    // An aligned position still moves by a whole step.
    EXPECT_EQ(parserOf(text, hundred).size(BP_BUFFER_KERNEL_DATA), 1024u + 100 + 28);
    // The first section ends at 100, the next starts at 128 and ends at 138, and the total is
    // rounded up to 160.
    EXPECT_EQ(parserOf("", hundred + "," + ten).size(BP_BUFFER_KERNEL_DATA), 128u + 10 + 22);
    // A reference with another locale doesn't count, so the section stays at 0.
    const std::string other = "kernel: {kernel_text: {locale: KernelsBuffer}}";
    EXPECT_EQ(parserOf(other, ten).size(BP_BUFFER_KERNEL_DATA), 32u);

    const Parser parser = parserOf(text, ten + "," + ten);
    Buffer buffer(parser.size(BP_BUFFER_KERNEL_DATA), 0xEE);
    ASSERT_EQ(parser.fill(BP_BUFFER_KERNEL_DATA, nullptr, buffer), BP_RESULT_SUCCESS);
    EXPECT_EQ(std::count(buffer.data(), buffer.data() + buffer.size(), 2), 20);
    // Unlike with constants, the gaps are written too, including the 1024 bytes in front of the
    // first section.
    EXPECT_EQ(std::count(buffer.data(), buffer.data() + buffer.size(), 0xEE), 0);
    EXPECT_EQ(buffer.at<uint8_t>(1024), 2);
    // The first section ends at 1034, and the next multiple of 32 is 1056.
    EXPECT_EQ(buffer.at<uint8_t>(1056), 2);
}

TEST(Sections, WrongKernelSectionsAreRefused) {
    const char *const lengthBeyondData = "kernel_data.0.length: 4";
    // The low 32 bits are 3, the true length of the data. Only the call with BP_FLAG_KERNEL_DATA
    // below looks at more than these and refuses it.
    const char *const lowBitsOnly = "kernel_data.0.length: 0x100000003";
    // There are five sections, so 5 is the first index without one.
    const char *const indexBeyondSections = "kernel_args.locale_offset: 5";
    EXPECT_EQ(createResult(with(kernelNetwork, lengthBeyondData)), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    EXPECT_EQ(createResult(with(kernelNetwork, lowBitsOnly)), BP_RESULT_SUCCESS);
    EXPECT_EQ(createResult(with(kernelNetwork, indexBeyondSections)), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    for (const char *edits : {lengthBeyondData, lowBitsOnly, indexBeyondSections})
        EXPECT_EQ(createResult(with(kernelNetwork, edits), BP_FLAG_KERNEL_DATA),
                  BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST(Sections, CopiedKernelDataIsTheSame) {
    const Buffer direct = Parser(blobOf(kernelNetwork), BP_FLAG_JRP).filled(BP_BUFFER_KERNEL_DATA);
    const Buffer copied =
        Parser(blobOf(kernelNetwork), BP_FLAG_JRP | BP_FLAG_COPY_KERNEL_DATA).filled(BP_BUFFER_KERNEL_DATA);
    ASSERT_EQ(direct.size(), copied.size());
    EXPECT_EQ(std::memcmp(direct.data(), copied.data(), direct.size()), 0);
    // The bytes 1, 2, 3 read as a little-endian number, with a zero from the gap behind them as
    // the highest byte.
    EXPECT_EQ(direct.at<uint32_t>(1024), 0x030201u);
}

} // namespace
