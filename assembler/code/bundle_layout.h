// How instructions share a bundle. From its lowest bit up, a bundle is a header, which tells the layout and
// the size of each instruction, then the instructions' words without their low byte, and zero bytes if it is
// padded.
#pragma once

#include "assembler/chips/platform.h"

#include <array>
#include <cstddef>
#include <cstdint>

// The instruction words of a bundle. There are millions of bundles, so nothing is cleared that isn't read.
class UnitWords {
public:
    UnitWords() {}

    void set(FunctionalUnit unit, uint64_t word) {
        words_[unit] = word;
        units_ |= 1u << unit;
    }
    bool has(FunctionalUnit unit) const { return (units_ >> unit & 1) != 0; }
    uint64_t operator[](FunctionalUnit unit) const { return words_[unit]; } // only for units that have one
    uint32_t units() const { return units_; }                               // a bit for each

private:
    std::array<uint64_t, FunctionalUnitCount> words_;
    uint32_t units_ = 0;
};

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

class EncodedBundle {
public:
    static constexpr size_t MaximumBytes = 32; // without padding

    EncodedBundle() {}

    // Sets bits that were 0 until now.
    void setBits(int position, uint64_t value);
    const uint8_t *bytes() const { return reinterpret_cast<const uint8_t *>(bits_.data()); }

    uint32_t size = 0; // in bytes, without padding
    // The bit at which the word, without its low byte, of each unit begins that has one.
    std::array<uint8_t, FunctionalUnitCount> unitStart;

private:
    std::array<uint64_t, MaximumBytes / 8> bits_{};
};

EncodedBundle encodeBundle(const BundleLayout &layout, const UnitWords &words, const SlotWidthTable &widths,
                           uint32_t padBytes);
