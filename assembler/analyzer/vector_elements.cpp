#include "assembler/analyzer/vector_elements.h"

#include "assembler/text/numbers.h"

#include <algorithm>

namespace {

constexpr int32_t vectorParts = 16;
constexpr size_t operationStart = 5; // behind the shortest unit name, its dot and a letter

int32_t elementWidthOf(std::string_view mnemonic) {
    constexpr int32_t defaultWidth = 32;
    const size_t dot = mnemonic.find('.', operationStart);
    const size_t digit = mnemonic.find_first_of("0123456789", std::min(dot, mnemonic.size()));
    int32_t width = defaultWidth;
    if (digit != std::string_view::npos)
        parseDecimalInt32(mnemonic.substr(digit), width);
    return width;
}

} // namespace

VectorElements::VectorElements(std::string_view mnemonic, int32_t bytesPerPart)
    : partsPerElement_(std::max(elementWidthOf(mnemonic) / (8 * bytesPerPart), 1)) {}

int32_t VectorElements::toPartIndex(int32_t element) const {
    const int64_t part = int64_t{element} * partsPerElement_;
    return part < vectorParts ? static_cast<int32_t>(part) : element;
}

std::string VectorElements::toElementIndex(std::string name) const {
    const size_t dot = name.find('.');
    int32_t part = 0;
    if (dot == std::string::npos || !parseInt32(std::string_view(name).substr(dot + 1), part) ||
        part >= vectorParts)
        return name;
    return name.substr(0, dot + 1) + std::to_string(part / partsPerElement_);
}
