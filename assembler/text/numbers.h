// Number literals. Every parser takes the whole text, reports nothing, and leaves its output alone if the
// text is no such number. A floating literal travels as the bits of an IEEE 754 single or half.
#pragma once

#include <cstdint>
#include <string_view>

enum class NumberType : uint32_t {
    Binary,      // 0b101
    Decimal,     // -12, the value in two's complement
    Hexadecimal, // 0x1F
    F16,         // 1.5F16: half bits
    F32,         // 1.5: single bits
    F32Suffix,   // 1.5F32: the same
};
constexpr bool isInteger(NumberType type) {
    return type <= NumberType::Hexadecimal;
}

// "Binary", "Decimal", "Hexadecimal", "F16", "F32".
std::string_view numberTypeName(NumberType type);
// The type that a number of so many bytes has in messages: "byte", "short", "int" or "longlong".
std::string_view dataWidthName(uint32_t bytes);

bool parseNumber(std::string_view text, uint64_t &value, NumberType &type);
bool parseUInt64(std::string_view text, uint64_t &value);

// The 32-bit parsers accept -2147483648 to 4294967295 and give the low 32 bits.
bool parseInt32(std::string_view text, int32_t &value);
// Also tells a decimal or floating literal from a binary or hexadecimal one, even if the number is out of
// range.
bool parseInt32AndKind(std::string_view text, int32_t &value, bool &isDecimal);

bool parseDecimal64(std::string_view text, uint64_t &value);
bool parseDecimalInt32(std::string_view text, int32_t &value);

// Any literal as a half or a single; integers are converted.
bool parseHalf(std::string_view text, uint16_t &half, NumberType &type);
bool parseFloat32(std::string_view text, uint32_t &single, NumberType &type);

// To nearest, ties to even. Magnitudes below the smallest normal half become a zero.
uint16_t floatToHalf(uint32_t single);
