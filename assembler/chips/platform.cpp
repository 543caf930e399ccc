#include "assembler/chips/platform.h"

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
