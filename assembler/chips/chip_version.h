// The chips the assembler knows, and their names.
#pragma once

#include <cstdint>
#include <string_view>

// Chips with one instruction set and one timing.
enum class ChipFamily : uint8_t {
    KT7310, // the first generation's first chip, which lacks some of its instructions
    KT7x5x,
    KT7x8x,
    CV6130xx,
    CV6470xx,
    CV8120xx,
    CV9240xx,
};

struct ChipVersion {
    std::string_view name;
    ChipFamily family;
    bool hasVectorUnit = true;

    bool isKT7310() const { return family == ChipFamily::KT7310; }
    bool isFirstGeneration() const { return family == ChipFamily::KT7310 || family == ChipFamily::KT7x5x; }
};

// The chip of that name, in any case and with white space around it; null if there is none.
const ChipVersion *parseChipVersion(std::string_view text);
