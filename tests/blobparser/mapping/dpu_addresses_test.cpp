// What an image adds to the registers of the minimal network's only task: addresses in the tiles' memory.
#include "support.h"

#include <gtest/gtest.h>

#include "device/image.h"

namespace {

using R = nn::DPUInvariantRegisters;

// Expected addresses are one of these bases plus an offset from the network's text, such as tile0
// + 0x3800. The bases are 0x200000 apart.
constexpr uint32_t tile0 = 0x2E014000;
constexpr uint32_t tile1 = 0x2E214000;

// Builds the minimal network with the given changes and reads the registers of the invariant at
// 0x540. That offset is fixed, so a change that moves the invariants in the image would make this
// read something else.
R registersOf(const std::string &changes) {
    const Parser parser(blobOf(with(minimalNetwork, changes)), BP_FLAG_JRP);
    return parser.filled(BP_BUFFER_INFERENCE).at<nn::DPUInvariant>(0x540).registers_;
}

TEST(DpuAddresses, SparseInput) {
    const R registers = registersOf(
        "input.data: {sparsity_index: 0x3000, storage_element_index: 0x3800, storage_element_size: 16}");
    EXPECT_EQ(registers.se_sp_addr[0][0], tile0 + 0x3800);
    EXPECT_EQ(registers.se_sp_addr[0][1], tile0 + 0x3000);
    // The input is on one tile, so the second pair holds no address on tile 1.
    EXPECT_EQ(registers.se_sp_addr[1][0], 0x20000u);
    EXPECT_EQ(registers.se_sp_addr[1][1], 0u);
}

TEST(DpuAddresses, SparseInputOnBothTiles) {
    const R registers =
        registersOf("invariant: {input_split: 1, whole_input: {dimensions: [1, 16, 16, 8]}, input: "
                    "{locale_index: [0, 1], "
                    "data: {data_index: 0x100, sparsity_index: 0x3000, storage_element_index: 0x3800, "
                    "storage_element_size: 16}}}");
    // Even the last act_offset counts from tile 0, while se_sp_addr has an address on each tile.
    EXPECT_EQ(registers.act_offset[3], tile0 + 0x100);
    EXPECT_EQ(registers.se_sp_addr[0][0], tile0 + 0x3800);
    EXPECT_EQ(registers.se_sp_addr[0][1], tile0 + 0x3000);
    EXPECT_EQ(registers.se_sp_addr[1][1], tile1 + 0x3000);
}

TEST(DpuAddresses, Outputs) {
    const struct {
        const char *tiles;
        uint32_t base;
        // With both tiles, base is the first tile and cast is their distance plus 1: 0x200000 + 1.
        uint32_t cast;
    } cases[] = {{"[0]", tile0, 0}, {"[1]", tile1, 0}, {"[0, 1]", tile0, 0x200001}};
    for (const auto &test : cases) {
        const R registers = registersOf(
            "output: {data: {sparsity_index: 0x2000}, locale_index: " + std::string(test.tiles) + "}");
        EXPECT_EQ(registers.base_adr[0], test.base + 0x400) << test.tiles;
        EXPECT_EQ(registers.base_adr[1], test.base + 0x400) << test.tiles;
        EXPECT_EQ(registers.sp_base, test.base + 0x2000) << test.tiles;
        EXPECT_EQ(registers.odu_cast[0], test.cast) << test.tiles;
    }
}

// An address of the blob's own can name the other tiles in bits 22 and 23, too.
TEST(DpuAddresses, BroadcastCodes) {
    // Bits 22 and 23 form a code that base_adr loses; for a code other than 0, bits 20 and 21
    // become 3 minus the code. 0x2E414400 has code 1, and 3 - 1 = 2 gives 0x2E214400. Code 0
    // leaves the address as it is, without a cast.
    const uint32_t cases[][3] = {// address, base_adr and odu_cast
                                 {0x2E014400, 0x2E014400, 0},
                                 {0x2E414400, 0x2E214400, 0x200001},
                                 {0x2E814400, 0x2E114400, 0x200001},
                                 {0x2EC14400, 0x2E014400, 0x200001}};
    for (const auto &[address, base, cast] : cases) {
        const R registers = registersOf(
            "output: {locale: AbsoluteAddr, data: {data_index: " + std::to_string(address) + "}}");
        EXPECT_EQ(registers.base_adr[0], base) << address;
        EXPECT_EQ(registers.odu_cast[0], cast) << address;
    }
}

TEST(DpuAddresses, OperandsInEitherOrder) {
    // Ends in an open key, so that each call below can add the input's place.
    const std::string operands =
        "invariant: {dpu_task_type: 5, weights: {data: {data_index: 0x1000, "
        "sparsity_index: 0x3000, storage_element_index: 0x3800}}}, input.data.data_index: ";
    const R second = registersOf(operands + "0x1400");
    // act_offset takes the lower address, and the other operand starts at its distance in units of
    // 16 bytes: (0x1400 - 0x1000) / 16 = 0x40. Below, the input at 0xC00 is the lower one, so
    // weight_start gets the 0x40.
    EXPECT_EQ(second.act_offset[0], tile0 + 0x1000);
    EXPECT_EQ(second.weight_start, 0u);
    EXPECT_EQ(second.tensor_start, 0x40u);
    EXPECT_EQ(second.elop_se_addr, tile0 + 0x3800);
    EXPECT_EQ(second.elop_sparsity_addr, tile0 + 0x3000);
    const R first = registersOf(operands + "0xC00");
    EXPECT_EQ(first.act_offset[0], tile0 + 0xC00);
    EXPECT_EQ(first.weight_start, 0x40u);
    EXPECT_EQ(first.tensor_start, 0u);
}

} // namespace
