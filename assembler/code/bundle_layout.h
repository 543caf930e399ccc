// How instructions share a bundle. From its lowest bit up, a bundle is a header, which tells the layout and
// the size of each instruction, then the instructions' words without their low byte, and zero bytes if it is
// padded.
#pragma once

#include "assembler/chips/platform.h"

#include <array>
#include <cstdint>

// The instruction word of each unit; 0 where the unit is free.
using UnitWords = std::array<uint64_t, FunctionalUnitCount>;

// A layout's place for the instructions of up to eight units. The size codes, two bits each, follow one
// another in the header in the order of the units, and so do the words behind it.
struct BundleLayout {
    uint8_t code;
    uint8_t headerBits;
    uint8_t firstSizeBit;
    uint8_t unitCount;
    std::array<FunctionalUnit, FunctionalUnitCount> units;
};

// Holds any set of units, and is the only layout that can be padded.
extern const BundleLayout generalLayout;
constexpr uint32_t maximumPadBytes = 15;

// The shortest layout for these units.
const BundleLayout &computeBundleLayout(const UnitWords &words);

// Bits of an instruction in its bundle: its unit and the size code in its low byte decide.
int slotWidth(const SlotWidthTable &widths, FunctionalUnit unit, uint64_t word);

// Bytes of the bundle without padding.
uint32_t bundleSize(const BundleLayout &layout, const UnitWords &words, const SlotWidthTable &widths);

struct EncodedBundle {
    static constexpr size_t MaximumBytes = 48;

    // Bits that were 0 until now; value has no more than width bits.
    void setBits(int position, uint64_t value);

    alignas(uint64_t) std::array<uint8_t, MaximumBytes> bytes{};
    uint32_t size = 0; // in bytes
    std::array<int, FunctionalUnitCount>
        unitStart{}; // the bit at which each unit's word without low byte begins
};

EncodedBundle encodeBundle(const BundleLayout &layout, const UnitWords &words, const SlotWidthTable &widths,
                           uint32_t padBytes);
