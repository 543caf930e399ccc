// The names of chips, and those of their registers.
#include "assembler/chips/platform.h"

#include <gtest/gtest.h>

namespace {

TEST(Chips, AcceptedNames) {
    EXPECT_EQ(parseChipVersion(" KT7X5X\t")->name, "kt7650");
    EXPECT_EQ(parseChipVersion("6210xx-nn")->name, "6130xx-nn");
    EXPECT_EQ(parseChipVersion("9260xx")->family, ChipFamily::CV9240xx);
    for (const std::string_view unknown : {"6470xx-nn", "6530xx", "", "kt73100", "kt731"})
        EXPECT_EQ(parseChipVersion(unknown), nullptr) << unknown;
    EXPECT_EQ(makePlatform(*parseChipVersion("kt7310"), 0).delaySlots, 0);
    EXPECT_EQ(makePlatform(*parseChipVersion("6540xx-nn")).forms, tables::FormTableId::CV6470xx_nn);
}

TEST(Chips, RegisterNamesFollowThePlatform) {
    const AsmPlatform first = makePlatform(*parseChipVersion("kt7350"));
    const AsmPlatform fourth = makePlatform(*parseChipVersion("8120xx"));
    std::string_view name;
    for (const std::string_view text : {"i7", "I3.15", "V3.l", "V3.", "V+3", "V3, V4"})
        EXPECT_TRUE(isRegisterName(name, text, first)) << text;
    EXPECT_EQ(name, "V3");
    for (const std::string_view text : {"V32", "I3.16", "V3.X", "V", "V.1", "I-1", "V3.-1", " V3"})
        EXPECT_FALSE(isRegisterName(name, text, first)) << text;
    EXPECT_TRUE(isRegisterName(name, "V3.63", fourth));
    EXPECT_FALSE(isRegisterName(name, "V3.64", fourth));
}

TEST(Chips, SpecialRegistersHaveTheirNumbers) {
    const struct {
        const char *chip;
        size_t first;
        std::vector<std::string_view> names;
    } runs[] = {
        {"kt7350", 9, {"S_ACC", "V_ACC0", "V_ACC1", "V_ACC2", "V_ACC3"}},
        {"kt7350", 24, {"ISR_STAT", "ISR_RA", "ISR_SA", "P_CFG", "P_SVID"}},
        {"6540xx", 6, {"V_ACC00", "V_ACC01", "V_ACC02", "V_ACC03", "V_ACC10", "V_ACC11", "V_ACC12"}},
        {"6540xx", 21, {"S_ACC0", "S_ACC1", "C_STATE", "ISR_STAT", "ISR_RA", "ISR_SA"}},
        {"9250xx", 16, {"S_ACC0", "S_ACC1", "S_STS", "S_CCR", "C_STS"}},
        {"9250xx", 21, {"C_CCR0", "C_CCR1", "C_CCR2", "C_CCR3", "C_CCR4", "C_CCR5", "C_CCR6", "C_CCR7"}},
        {"9250xx", 46, {"V_ACC0_14", "V_ACC0_15", "V_ACC1_0", "V_ACC1_1"}},
    };
    for (const auto &[chip, first, names] : runs) {
        const RegisterNameTable table = makePlatform(*parseChipVersion(chip)).specialRegisterNames;
        for (size_t index = 0; index != names.size(); ++index)
            EXPECT_EQ(table[first + index], names[index]) << chip;
    }
}

} // namespace
