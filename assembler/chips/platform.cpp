#include "assembler/chips/platform.h"

#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

using tables::FormTableId;

constexpr SlotWidthTable firstGenerationWidths = {
    16, 20, 24, // BRU
    16, 20, 28, // CMU
    16, 20, 24, // IAU
    20, 24, 32, // LSU0
    20, 24, 32, // LSU1
    4,  8,  12, // PEU
    16, 20, 24, // SAU
    16, 20, 24, // VAU
};

constexpr SlotWidthTable secondGenerationWidths = {
    16, 20, 24, // BRU
    16, 24, 28, // CMU
    16, 20, 24, // IAU
    20, 24, 32, // LSU0
    20, 24, 32, // LSU1
    4,  8,  12, // PEU
    16, 20, 24, // SAU
    16, 20, 24, // VAU
};

constexpr SlotWidthTable fourthGenerationWidths = {
    16, 20, 24, // BRU
    16, 24, 28, // CMU
    16, 20, 24, // IAU
    24, 28, 32, // LSU0
    24, 28, 32, // LSU1
    4,  8,  12, // PEU
    16, 20, 24, // SAU
    16, 20, 24, // VAU
};

AsmPlatform firstGeneration() {
    AsmPlatform platform{FormTableId::Kalmira2, firstGenerationWidths, firstGenerationRegisters};
    platform.firstGenerationAlignmentRules = true;
    return platform;
}

AsmPlatform secondGeneration(FormTableId forms) {
    return {forms, secondGenerationWidths, secondGenerationRegisters};
}

AsmPlatform fourthGeneration(FormTableId forms) {
    AsmPlatform platform{forms, fourthGenerationWidths, fourthGenerationRegisters};
    platform.maxElementIndex = 63;
    return platform;
}

AsmPlatform platformOf(const ChipVersion &chip) {
    switch (chip.family) {
    case ChipFamily::KT7x8x:
        return secondGeneration(FormTableId::KT7x8x);
    case ChipFamily::CV6130xx:
        return secondGeneration(chip.hasVectorUnit ? FormTableId::CV6130xx : FormTableId::CV6130xx_nn);
    case ChipFamily::CV6470xx:
        return secondGeneration(chip.hasVectorUnit ? FormTableId::CV6470xx : FormTableId::CV6470xx_nn);
    case ChipFamily::CV8120xx:
        return fourthGeneration(FormTableId::CV8120xx);
    case ChipFamily::CV9240xx:
        return fourthGeneration(FormTableId::CV9240xx);
    case ChipFamily::KT7310:
    case ChipFamily::KT7x5x:
        break;
    }
    return firstGeneration();
}

} // namespace

AsmPlatform makePlatform(const ChipVersion &chip, std::optional<int32_t> delaySlots) {
    AsmPlatform platform = platformOf(chip);
    if (delaySlots)
        platform.delaySlots = *delaySlots;
    return platform;
}

bool isRegisterName(std::string_view &registerText, std::string_view text, const AsmPlatform &platform) {
    if (text.size() < 2)
        return false;
    registerText = text.substr(0, text.find_first_of(" ,"));
    const char file = registerText.empty() ? '\0' : toUpper(registerText[0]);
    if (file != 'I' && file != 'V')
        return false;
    const size_t point = std::min(registerText.find('.'), registerText.size());
    int32_t number = 0;
    if (!parseDecimalInt32(registerText.substr(1, point - 1), number) || number < 0 ||
        number > platform.maxRegisterNumber)
        return false;
    if (point == registerText.size())
        return true;
    const std::string_view part = registerText.substr(point + 1);
    int32_t element = 0;
    if (parseInt32(part, element))
        return element >= 0 && element <= platform.maxElementIndex;
    return part.empty() || equalsIgnoreCase(part, "L") || equalsIgnoreCase(part, "H");
}
