// An instruction counts the elements of a vector register in its own width, the analyzer's resources are
// parts of a fixed one.
#pragma once

#include "assembler/chips/chip_version.h"

#include <cstdint>
#include <string>
#include <string_view>

class VectorElements {
public:
    // The mnemonic's last suffix tells the width: CMU.CPIV.X16.
    VectorElements(std::string_view mnemonic, const ChipVersion &chip);

    int32_t toPartIndex(int32_t element) const;
    // V3.8 becomes V3.2 if the elements have four parts each.
    std::string toElementIndex(std::string name) const;

private:
    int32_t partsPerElement_; // 1 if the numbers are the same, or have nothing to do with each other
};
