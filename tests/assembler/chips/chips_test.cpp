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

} // namespace
