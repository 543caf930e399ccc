// A set of ASCII characters, which the compiler can make from a literal.
#pragma once

#include <cstdint>

class CharacterSet {
public:
    constexpr CharacterSet(const char *characters) {
        for (; *characters != '\0'; ++characters)
            bits_[*characters >> 6 & 1] |= uint64_t{1} << (*characters & 63);
    }

    constexpr bool contains(char character) const {
        const uint8_t code = static_cast<uint8_t>(character);
        return code < 128 && (bits_[code >> 6] >> (code & 63) & 1) != 0;
    }
    bool operator==(const CharacterSet &) const = default;

private:
    uint64_t bits_[2] = {};
};
