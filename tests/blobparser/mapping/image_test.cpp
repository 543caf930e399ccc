// What is written for a small network, byte for byte.
#include "support.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

class ExpectedImage {
public:
    explicit ExpectedImage(uint64_t size) : words_(size / 4) {}
    void words(uint32_t offset, std::initializer_list<uint32_t> values) {
        std::copy(values.begin(), values.end(), words_.begin() + offset / 4);
    }
    // Addresses and counts of 64 bits whose upper half is 0.
    void longs(uint32_t offset, std::initializer_list<uint32_t> values) {
        for (const uint32_t value : values) {
            words(offset, {value, 0});
            offset += 8;
        }
    }
    const std::vector<uint32_t> &all() const { return words_; }

private:
    std::vector<uint32_t> words_;
};

uint32_t bitsOf(float value) {
    uint32_t bits;
    std::memcpy(&bits, &value, 4);
    return bits;
}

TEST(Image, MinimalNetworkWithBothEngines) {
    const char transfer[] =
        "{task_type: dma, task: {port: 1, "
        "src: {dimensions: [32], strides: [1, 1], locale: VPU_CMX_NN, locale_index: [1]}, "
        "dst: {dimensions: [32], strides: [1, 1], locale: VPU_DDR_Heap, locale_index: [0], "
        "data: {data_index: 64}}}}";
    const Parser parser(blobOf(with(minimalNetwork, "content.3: " + std::string(transfer))), BP_FLAG_JRP);
    ASSERT_EQ(parser.created(), BP_RESULT_SUCCESS);
    bp_buffer_info_t info = {};
    info.constants = 0x20000000;
    info.scratch = 0x30000000;
    info.inference = 0x10000000;
    const Buffer image = parser.filled(BP_BUFFER_INFERENCE, &info);

    ExpectedImage expected(0x800);
    expected.words(0x000, {8192, 4096, 0x01020000}); // slice, scratch, one barrier and two slices
    expected.words(0x010, {100, 200, 300, 400});
    expected.longs(0x020, {11, 12, 13, 14, 15});
    expected.longs(0x020 + 20 * 8, {16});
    expected.words(0x0E8, {bitsOf(1), bitsOf(2), bitsOf(3), bitsOf(4), bitsOf(5)});
    expected.words(0x0E8 + 20 * 4, {bitsOf(6)});
    expected.words(0x14C, {bitsOf(0.5)});
    expected.longs(0x150, {0x10000180, 1});

    constexpr uint32_t mapped = 0x180;
    expected.words(mapped, {0x60000});
    expected.longs(mapped + 0x08, {0x100006C0, 1, 0x10000740, 1}); // DMA tasks of both engines
    expected.longs(mapped + 0x28, {0x10000540, 1});                // invariants
    expected.longs(mapped + 0x38, {0x10000680, 1});                // variants
    expected.longs(mapped + 0x48, {0x100007C0, 1});                // barriers
    expected.longs(mapped + 0x58, {0x100006C0, 0, 0x100006C0, 0}); // kernel ranges, invocations

    constexpr uint32_t invariant = 0x540;
    expected.words(invariant + 0x08, {0x20000, 0, 0x20000, 0, 0x20000});
    expected.words(invariant + 0x2C, {0x80000000, 0x40218220});            // z_config, kernel_pad_cfg
    expected.words(invariant + 0x3C, {0x2E015000, 0x20008, 16, 0, 0x811}); // weight_start to tensor_mode
    expected.words(invariant + 0x5C, {0x2E014000, 0x2E014000, 0x2E014000, 0x2E014000}); // act_offset
    expected.words(invariant + 0x6C, {0x200, 0x602, 0x2E014000, 0x04020002}); // base offsets to odu_cfg
    expected.words(invariant + 0x88, {0x1E007, 7});                           // te_dim
    expected.words(invariant + 0xA0, {0x2E014400, 0x2E014400});               // base_adr
    expected.words(invariant + 0xBC, {0x503});                                // mpe_cfg
    expected.words(invariant + 0xC8, {7, 0, 0x10000, 0, 0x10000});            // ppe_cfg to ppe_prelu
    expected.words(invariant + 0xE4, {0xFF});                                 // upper clamp
    expected.words(invariant + 0x100, {8});                                   // ppe_fp_cfg
    expected.words(invariant + 0x108, {1, 0, 0, 0, 0x0101});                  // waits for barrier 0
    expected.words(invariant + 0x120, {0x00010001, 1});

    constexpr uint32_t variant = 0x680;
    expected.words(variant, {0x20008, 16, 0, 0, 0x40080010, 0x1E007, 7, 0, 0, 16, 16});
    expected.words(variant + 0x2C, {0x2E00C400, 0, 0x2E015000, 0xFFFFFFFF});

    constexpr uint32_t dma = 0x6C0;
    expected.longs(dma + 0x08, {0x21F803FD, 0x20000000, 0x2E014800});
    expected.words(dma + 0x20, {64, 0, 0, 0, 64, 64, 64, 64});
    expected.longs(dma + 0x40, {1, 0}); // updates barrier 0
    expected.words(dma + 0x50, {1});

    constexpr uint32_t secondEngine = 0x740;
    expected.longs(secondEngine + 0x08, {0x21F803FD, 0x2E214000, 0x30000040});
    expected.words(secondEngine + 0x20, {32, 0, 0, 0, 32, 32, 32, 32});
    expected.words(secondEngine + 0x50, {0x10000}); // uses none of the barriers, of which there is one

    expected.words(0x7C0, {0x0001FFFF, 0x00000001}); // barrier 0: one producer, one consumer

    ASSERT_EQ(image.size(), 0x800u);
    for (uint32_t offset = 0; offset < image.size(); offset += 4)
        EXPECT_EQ(image.at<uint32_t>(offset), expected.all()[offset / 4]) << "at " << std::hex << offset;
    // Its device addresses don't get in the way of the blob's own.
    EXPECT_EQ(parser.filled(BP_BUFFER_CONSTANTS).at<uint64_t>(56), 8u);
}

} // namespace
