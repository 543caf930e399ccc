#include "assembler/chips/chip_version.h"

#include "assembler/text/tokens.h"

namespace {

constexpr ChipVersion kt7310{"kt7310", ChipFamily::KT7310};
constexpr ChipVersion kt7350{"kt7350", ChipFamily::KT7x5x};
constexpr ChipVersion kt7355{"kt7355", ChipFamily::KT7x5x};
constexpr ChipVersion kt7650{"kt7650", ChipFamily::KT7x5x};
constexpr ChipVersion kt7655{"kt7655", ChipFamily::KT7x5x};
constexpr ChipVersion kt7285{"kt7285", ChipFamily::KT7x8x};
constexpr ChipVersion kt7380{"kt7380", ChipFamily::KT7x8x};
constexpr ChipVersion kt7680{"kt7680", ChipFamily::KT7x8x};
constexpr ChipVersion kt7685{"kt7685", ChipFamily::KT7x8x};
constexpr ChipVersion cv6130xx{"6130xx", ChipFamily::CV6130xx};
constexpr ChipVersion cv6130xxnn{"6130xx-nn", ChipFamily::CV6130xx, false};
constexpr ChipVersion cv6470xx{"6470xx", ChipFamily::CV6470xx};
constexpr ChipVersion cv6470xxnn{"6470xx-nn", ChipFamily::CV6470xx, false};
constexpr ChipVersion cv8120xx{"8120xx", ChipFamily::CV8120xx};
constexpr ChipVersion cv9240xx{"9240xx", ChipFamily::CV9240xx};

struct AcceptedName {
    std::string_view text;
    const ChipVersion &chip;
};

// A family's wildcard stands for one chip of it. "6470xx-nn" is no name that users know.
constexpr AcceptedName acceptedNames[] = {
    {"kt7310", kt7310},        {"kt7350", kt7350},        {"kt7355", kt7355},
    {"kt7650", kt7650},        {"kt7x5x", kt7650},        {"kt7655", kt7655},
    {"kt7680", kt7680},        {"kt7x8x", kt7680},        {"kt7285", kt7285},
    {"kt7685", kt7685},        {"kt7380", kt7380},        {"6130a0", cv6130xx},
    {"6130b0", cv6130xx},      {"6130xx", cv6130xx},      {"6210xx", cv6130xx},
    {"6130a0-nn", cv6130xxnn}, {"6130b0-nn", cv6130xxnn}, {"6130xx-nn", cv6130xxnn},
    {"6210xx-nn", cv6130xxnn}, {"8120xx", cv8120xx},      {"8130xx", cv8120xx},
    {"6520xx-nn", cv6470xxnn}, {"6530xx-nn", cv6470xxnn}, {"6540xx-nn", cv6470xxnn},
    {"6470xx", cv6470xx},      {"6520xx", cv6470xx},      {"6540xx", cv6470xx},
    {"6550xx", cv6470xx},      {"6560xx", cv6470xx},      {"9240xx", cv9240xx},
    {"9250xx", cv9240xx},      {"9260xx", cv9240xx},
};

} // namespace

const ChipVersion *parseChipVersion(std::string_view text) {
    const std::string_view name = trim(text);
    for (const AcceptedName &accepted : acceptedNames)
        if (equalsIgnoreCase(name, accepted.text))
            return &accepted.chip;
    return nullptr;
}
