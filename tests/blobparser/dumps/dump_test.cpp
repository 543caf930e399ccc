// The text files that show an image, the kernel data and a patch table.
#include "support.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "mapping/patch_table.h"
#include "platform/process.h"

namespace {

// Null for the parser or the name is passed on as null, so that tests can reach the cases without
// them. The cast is needed because the interface takes the data through a plain void pointer.
uint32_t dump(const Parser *parser, uint32_t kind, const char *name, const Buffer &buffer) {
    uint64_t size = buffer.size();
    void *data = const_cast<uint8_t *>(buffer.data());
    return bpParserDumpBuffer(parser ? parser->get() : nullptr, kind, name ? &name : nullptr, &size, &data);
}

// Dumps go to a folder of the test's own.
class Dump : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::create_directory(folder_);
        std::filesystem::current_path(folder_);
    }
    void TearDown() override {
        // The order matters: the process leaves the folder before it is deleted, since some
        // platforms refuse to remove a current directory and later tests need a valid one.
        std::filesystem::current_path(before_);
        std::filesystem::remove_all(folder_);
    }

private:
    // Taken when the fixture is constructed, which is before SetUp changes the directory.
    const std::filesystem::path before_ = std::filesystem::current_path();
    // The process number keeps test processes that run at the same time out of each other's files.
    const std::filesystem::path folder_ =
        platform::temporaryFolder() / ("dump_test." + std::to_string(platform::processId()));
};

// Looks for whole lines in any order. The newline put before the text lets its first line match,
// and the one after each line rejects a line that merely begins the same way.
void expectLines(const std::string &text, const std::vector<std::string> &lines) {
    for (const std::string &line : lines)
        EXPECT_NE(("\n" + text).find("\n" + line + "\n"), std::string::npos) << line;
}

TEST_F(Dump, Image) {
    const Parser parser(blobOf(minimalNetwork), BP_FLAG_JRP);
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
    ASSERT_EQ(dump(&parser, BP_BUFFER_INFERENCE, "image.txt", image), BP_RESULT_SUCCESS);
    const std::string text = takeFile("image.txt");
    expectLines(text,
                {"    ResourceRequirements", "        .nn_slice_count_    : 2", "    .activity_factor: 0.5",
                 "    .scalability[0][4]:5", "    .ticks[4][0]:16", "[0]: -----------------------",
                 "    MappedInference:", "            .link_address              : 0x0",
                 "                .burst_length     : 255",
                 "            .dst                       : 0x2e014800",
                 "            .te_dim1.te_dim1                          :  7",
                 "            .weight_start                             : 0x2e015000",
                 "            .se_sp_addr[1]              : 131072",
                 "        .invariant_          : 0x000000002E00C400", "        .wload_id_  : -1",
                 "        .next_same_id_  : -1", "        .actKRanges.size: 0", ".stack_frames[3] : 0x0"});

    // A value this small would appear as 1e-05 in a stream's default format, but the dump has to
    // write it out in decimals.
    const Parser rare(blobOf(with(minimalNetwork, "activity_factor: 0.00001")), BP_FLAG_JRP);
    ASSERT_EQ(dump(&rare, BP_BUFFER_INFERENCE, "image.txt", rare.filled(BP_BUFFER_INFERENCE)),
              BP_RESULT_SUCCESS);
    expectLines(takeFile("image.txt"), {"    .activity_factor: 0.00001"});

    // Whatever the counts in a buffer say, only the buffer is read.
    Buffer damaged = parser.filled(BP_BUFFER_INFERENCE);
    // The count lies 0x30 bytes into the MappedInference at 384. Two is just more than the buffer
    // holds, while 2^63 times an even element size wraps to zero in 64 bits, so a check on the
    // product alone would accept it.
    for (const uint64_t count : {2ull, 0x8000000000000000ull, ~0ull}) {
        std::memcpy(damaged.data() + 384 + 0x30, &count, 8);
        EXPECT_EQ(dump(&parser, BP_BUFFER_INFERENCE, "image.txt", damaged), BP_RESULT_ERROR_INVALID_ARGUMENT);
    }
    // The buffer ends before offset 384, where the MappedInference would start.
    EXPECT_EQ(dump(&parser, BP_BUFFER_INFERENCE, "image.txt", Buffer(100)), BP_RESULT_ERROR_INVALID_ARGUMENT);
}

TEST_F(Dump, AfterABuildItExplainsAddresses) {
    // With the dump flag, filling the image writes dump.txt by itself.
    const Parser parser(blobOf(kernelNetwork), BP_FLAG_JRP | BP_FLAG_DUMP_INFERENCE);
    // The addresses are not in ascending order, and the dump must still recognise 0x4000 as input
    // 1. The destination 0x3040 is shown as offset 0x40 from the scratch buffer.
    const uint64_t inputs[] = {0x5000, 0x4000};
    bp_buffer_info_t info = {};
    info.scratch = 0x3000;
    info.inputs = inputs;
    info.input_count = 2;
    // A count without an array must not be followed, so the destination that belongs to the output
    // is printed as a plain 0x0.
    info.output_count = 1; // the array isn't there
    parser.filled(BP_BUFFER_INFERENCE, &info);
    expectLines(takeFile("dump.txt"),
                {"            .src (input index)            : 1, offset:0",
                 "            .dst (scratch offset)      : 0x40",
                 "            .dst                       : 0x0", "        .act_kernel_invocations[_0]: "});

    const uint64_t output = 0x6000;
    // Now that the array exists, the same destination is explained as output 0. The structure
    // keeps a pointer, so output has to live through the next fill.
    info.outputs = &output;
    parser.filled(BP_BUFFER_INFERENCE, &info);
    expectLines(takeFile("dump.txt"), {"            .dst   (ouput index)       : 0, offset:0"});
}

TEST_F(Dump, KernelData) {
    const Parser parser(blobOf(kernelNetwork), BP_FLAG_JRP);
    // The table comes from what the parser knows about the kernels, so an empty buffer is enough.
    const Buffer none(0);
    ASSERT_EQ(dump(&parser, BP_BUFFER_KERNEL_DATA, "kernels.csv", none), BP_RESULT_SUCCESS);
    // The text and code sections start at multiples of 1024, the last two sections right where
    // there is room, as 3104 = 3072 + 32 shows. The comparison covers the whole file, so the
    // wording must match to the letter.
    const std::string expected =
        "locale index, kernel_data_type, data_offset, alignment, kernel_data_buffer_offset, aligned\n"
        "0,kernel_text ,0,1024,1024, aligned to 1024\n"
        "1,kernel_text ,0,1024,2048, aligned to 1024\n"
        "2,data_section ,0,1024,3072, aligned to 1024\n"
        "3,vexla_stacks ,0,1,3104, no alignement required\n"
        "4,invocation_args ,0,1,3200, no alignement required\n"
        "Note: aligned = (kernel_data_buffer_offset + data_offset) %1024\n";
    EXPECT_EQ(takeFile("kernels.csv"), expected);
    // Another way of handling the kernel data must not change the reported layout.
    const Parser generic(blobOf(kernelNetwork), BP_FLAG_KERNEL_DATA);
    ASSERT_EQ(dump(&generic, BP_BUFFER_KERNEL_DATA, "kernels.csv", none), BP_RESULT_SUCCESS);
    EXPECT_EQ(takeFile("kernels.csv"), expected);
    // This kind has no default file name, unlike the patch table below.
    EXPECT_EQ(dump(&parser, BP_BUFFER_KERNEL_DATA, nullptr, none), BP_RESULT_ERROR_INVALID_ARGUMENT);
}

TEST_F(Dump, PatchTableReadsOnlyHandlesThatAreAddresses) {
    // The first entry's handle is the address of this variable, so the dump can read 0xABC through
    // it.
    const uint64_t descriptor = 0xABC;
    Buffer table(3 * 64);
    auto *entries = reinterpret_cast<bp::JRP::AddressPatchEntry *>(table.data());
    entries[0] = {16, reinterpret_cast<uint64_t>(&descriptor), 32, 0, 0, 0, 1, 0, 0, ~0ull, 8, 0};
    // Here the handle is the plain number 0x10. Reading through it would crash, so the dump has to
    // print the number itself.
    entries[1] = {-1, 0x10, 0, 0, 0, 5, 1, 0, 0, 0xFF, 4, 0};
    entries[2].op = 7;
    // A patch table needs neither a parser nor a name, and goes to a file with a fixed name.
    ASSERT_EQ(dump(nullptr, BP_BUFFER_PATCH_TABLE, nullptr, table), BP_RESULT_SUCCESS);
    const std::string text = takeFile("dump_address_patch_buffer.txt");
    expectLines(text, {"[0]", "\t op type: NONE", "\t dst.resource_offset: 16 (0x10)",
                       "\t src0.resource_offset: 32 (0x20)", "\t dst type: host parsed inference",
                       "\t mask: 0xffffffffffffffff", "\t size: 8", "\t src0.desc_handle: 0x10",
                       "\t dst type: kernel data", "\t op type: CONDITIONAL_MINMAX_RELATIVE_OFFSET2",
                       "\t src1.desc_desc_handle: 0x0"});
    // Searched as part of a line, because the handle printed with it is an address that differs
    // from run to run.
    EXPECT_NE(text.find("(buffer address: 0xabc)\n"), std::string::npos);
}

TEST_F(Dump, WhatCannotBeWrittenFails) {
    const Parser parser(blobOf(minimalNetwork), BP_FLAG_JRP | BP_FLAG_DUMP_INFERENCE);
    const Buffer buffer(64);
    constexpr char nowhere[] = "no such folder/dump.txt";
    EXPECT_EQ(dump(&parser, BP_BUFFER_RESERVED, "x", buffer), BP_RESULT_ERROR_INVALID_ARGUMENT);
    // An image cannot be dumped without a parser, so the missing handle is reported as such.
    EXPECT_EQ(dump(nullptr, BP_BUFFER_INFERENCE, "x", buffer), BP_RESULT_ERROR_INVALID_HANDLE);
    for (const uint32_t kind : {BP_BUFFER_KERNEL_DATA, BP_BUFFER_PATCH_TABLE})
        EXPECT_EQ(dump(&parser, kind, nowhere, buffer), BP_RESULT_ERROR_INVALID_ARGUMENT);
    // A folder of this name keeps the automatic dump from opening its file.
    std::filesystem::create_directory("dump.txt"); // a build doesn't depend on its dump
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE);
    // Asked for directly, a dump that cannot be written is an error, in contrast to the one made
    // during the build.
    EXPECT_EQ(dump(&parser, BP_BUFFER_INFERENCE, nowhere, image), BP_RESULT_ERROR_INVALID_ARGUMENT);
}

} // namespace
