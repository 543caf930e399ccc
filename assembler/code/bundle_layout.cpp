/*
 * Picks the first layout that fits a bundle's units and packs their words into it. A table built
 * at compile time maps each set of units to a position in fixedLayouts, or to none, and then
 * generalLayout takes them. computeBundleLayout() reads that table; bundleSize() and
 * encodeBundle() then walk the layout's units from the lowest bit up and skip those without a
 * word, so both come to the same size.
 */
#include "assembler/code/bundle_layout.h"

#include <bit>

namespace {

constexpr int lowByteBits = 8; // of an instruction word: what kind of instruction it is

constexpr BundleLayout pairLayout(uint8_t code, FunctionalUnit high, FunctionalUnit low) {
    return {code, 8, 4, 2, {low, high}};
}

constexpr BundleLayout wordLayout(uint8_t subLayout, FunctionalUnit highest, FunctionalUnit high,
                                  FunctionalUnit low, FunctionalUnit lowest) {
    // The low four bits are 0xE for this whole family and the high four tell its members apart:
    // subLayout 2 gives the code 0x2E.
    return {static_cast<uint8_t>(0xE | subLayout << 4), 16, 8, 4, {lowest, low, high, highest}};
}

// In the order of preference.
constexpr std::array fixedLayouts = {
    pairLayout(1, CMU, VAU),
    pairLayout(2, LSU0, VAU),
    pairLayout(3, PEU, VAU),
    pairLayout(4, LSU0, CMU),
    pairLayout(5, PEU, BRU),
    pairLayout(6, IAU, CMU),
    pairLayout(7, BRU, CMU),
    pairLayout(8, PEU, CMU),
    pairLayout(9, LSU1, LSU0),
    pairLayout(10, IAU, LSU0),
    pairLayout(11, PEU, LSU0),
    pairLayout(12, IAU, SAU),
    pairLayout(13, PEU, IAU),
    wordLayout(0, LSU1, LSU0, CMU, VAU),
    wordLayout(1, PEU, LSU0, CMU, VAU),
    wordLayout(2, IAU, LSU0, CMU, VAU),
    wordLayout(3, SAU, LSU0, CMU, VAU),
    wordLayout(4, IAU, SAU, CMU, VAU),
    wordLayout(5, IAU, LSU1, LSU0, VAU),
    wordLayout(6, IAU, LSU1, LSU0, CMU),
    wordLayout(7, PEU, LSU1, LSU0, CMU),
    wordLayout(8, SAU, LSU1, LSU0, CMU),
    wordLayout(9, IAU, SAU, LSU0, CMU),
    wordLayout(10, PEU, BRU, IAU, CMU),
    wordLayout(11, IAU, SAU, LSU1, LSU0),
    wordLayout(12, BRU, IAU, LSU1, LSU0),
    wordLayout(13, PEU, IAU, LSU1, LSU0),
    wordLayout(14, PEU, IAU, SAU, LSU0),
};

// The code of the pair layout in which a unit stands when it is alone; the partner's size code is 0 then.
constexpr std::array<uint8_t, FunctionalUnitCount> homeLayouts = {7, 1, 6, 2, 9, 5, 12, 3};

constexpr uint32_t unitsOf(const BundleLayout &layout) {
    uint32_t units = 0;
    for (size_t i = 0; i < layout.unitCount; ++i)
        units |= 1u << layout.units[i];
    return units;
}

constexpr uint8_t noFixedLayout = fixedLayouts.size();

// The position in fixedLayouts for every set of units.
constexpr auto layoutPositions = [] {
    std::array<uint8_t, 1 << FunctionalUnitCount> positions{};
    for (uint32_t units = 0; units < positions.size(); ++units) {
        uint8_t position = 0;
        // A layout fits if it has all the units; it may have more. Pairs stand first, so two units
        // get the 8-bit header if a pair has both.
        while (position < noFixedLayout && (unitsOf(fixedLayouts[position]) & units) != units)
            ++position;
        // A single unit can fit several pairs, so its home layout overrides the search. Pair codes
        // start at 1 and positions at 0, hence the subtraction.
        if (std::has_single_bit(units))
            position = homeLayouts[std::countr_zero(units)] - 1;
        positions[units] = position;
    }
    return positions;
}();

uint64_t sizeCode(FunctionalUnit unit, uint64_t word) {
    return word >> (unit == SAU || unit == VAU ? 4 : 6) & 3;
}

} // namespace

const BundleLayout generalLayout = {0xF, 24, 8, 8, {VAU, CMU, LSU0, LSU1, SAU, IAU, BRU, PEU}};

const BundleLayout &computeBundleLayout(const UnitWords &words) {
    uint8_t position = layoutPositions[words.units()];
    return position == noFixedLayout ? generalLayout : fixedLayouts[position];
}

int slotWidth(const SlotWidthTable &widths, FunctionalUnit unit, uint64_t word) {
    uint64_t size = sizeCode(unit, word);
    // The table has three widths for each unit, for the size codes 1 to 3; code 0 has no entry and
    // takes no bits.
    return size == 0 ? 0 : widths[3 * unit + size - 1];
}

uint32_t bundleSize(const BundleLayout &layout, const UnitWords &words, const SlotWidthTable &widths) {
    int bits = layout.headerBits;
    for (int i = 0; i < layout.unitCount; ++i)
        if (FunctionalUnit unit = layout.units[i]; words.has(unit))
            bits += slotWidth(widths, unit, words[unit]);
    return static_cast<uint32_t>(bits + 7) / 8;
}

void EncodedBundle::setBits(int position, uint64_t value) {
    static_assert(std::endian::native == std::endian::little);
    const int shift = position % 64;
    bits_[position / 64] |= value << shift;
    // What doesn't fit goes on in the next word: 0xFF at position 60 leaves 0xF in each of the
    // two. A shift by 64 would be undefined, so a shift of 0 is left out, and a spill of zero
    // doesn't touch a word that may lie behind the array.
    if (shift != 0 && value >> (64 - shift) != 0)
        bits_[position / 64 + 1] |= value >> (64 - shift);
}

EncodedBundle encodeBundle(const BundleLayout &layout, const UnitWords &words, const SlotWidthTable &widths,
                           uint32_t padBytes) {
    EncodedBundle bundle;
    // padBytes lands in bits 4 to 7, which are free only in generalLayout; with other layouts it
    // has to be 0.
    uint64_t header = layout.code | padBytes << 4;
    int position = layout.headerBits;
    for (int i = 0; i < layout.unitCount; ++i) {
        const FunctionalUnit unit = layout.units[i];
        if (!words.has(unit))
            continue;
        const uint64_t word = words[unit];
        const int width = slotWidth(widths, unit, word);
        // i counts absent units too, so a size code has a fixed place in the header, while the
        // words close up without gaps.
        header |= sizeCode(unit, word) << (layout.firstSizeBit + 2 * i);
        bundle.unitStart[unit] = static_cast<uint8_t>(position);
        bundle.setBits(position, word >> lowByteBits & ((uint64_t{1} << width) - 1));
        position += width;
    }
    bundle.setBits(0, header);
    bundle.size = static_cast<uint32_t>(position + 7) / 8;
    return bundle;
}
