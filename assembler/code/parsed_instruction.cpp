#include "assembler/code/parsed_instruction.h"

#include "assembler/tables/timings.h"
#include "assembler/text/numbers.h"

using enum tables::ClassFlags;

namespace {

constexpr uint16_t allLanes = 0xFFFF;
constexpr int32_t lanePairs = 8;

// Each bit of the number stands for two lanes.
uint16_t lanesOfSet(std::string_view text) {
    int32_t set = 0;
    if (!parseInt32(text, set))
        return allLanes;
    uint32_t lanes = 0;
    for (int32_t pair = 0; pair < lanePairs; ++pair)
        if (set >> pair & 1)
            lanes |= 3u << 2 * pair;
    return static_cast<uint16_t>(lanes);
}

// [DDEE]: four lanes for each letter, the first one highest.
uint16_t lanesOfPattern(std::string_view text) {
    uint32_t disabled = 0;
    for (size_t i = 1; i <= 4 && i < text.size(); ++i)
        disabled = disabled << 4 | (text[i] == 'D' ? 0xFu : 0u);
    return static_cast<uint16_t>(~disabled);
}

// The two lanes of an element, as in V4.3.
uint16_t lanesOfElement(std::string_view text) {
    int32_t element = 0;
    parseInt32(text.substr(text.find('.') + 1), element);
    return 0 <= element && element < lanePairs ? static_cast<uint16_t>(3u << 2 * element) : uint16_t{0};
}

} // namespace

uint16_t laneMaskOf(uint64_t classFlags, const Operands &operands) {
    if (classFlags & LaneSet)
        return operands.count() > 0 ? lanesOfSet(operands[0].text()) : allLanes;
    if (classFlags & LanePattern)
        return operands.count() > 2 ? lanesOfPattern(operands[2].text()) : allLanes;
    if (classFlags & LaneNumber)
        return operands.count() > 0 ? lanesOfElement(operands[0].text()) : allLanes;
    return allLanes;
}
