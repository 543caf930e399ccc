// An instruction counts the elements of a vector register in its own width, the timings take the register for
// 16 parts: bytes, or words where it has 64 bytes. (In the first generation both count words.)
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class VectorElements {
public:
    // The mnemonic's last suffix tells the width: CMU.CPIV.X16.
    VectorElements(std::string_view mnemonic, int32_t bytesPerPart);

    int32_t toPartIndex(int32_t element) const;
    // V3.8 becomes V3.2 if the elements have four parts each.
    std::string toElementIndex(std::string name) const;

private:
    int32_t partsPerElement_; // 1 for elements smaller than a part, whose numbers stay as they are
};
