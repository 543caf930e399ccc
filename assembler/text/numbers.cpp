#include "assembler/text/numbers.h"

#include "assembler/text/tokens.h"

#include <bit>
#include <charconv>
#include <system_error>

namespace {

// White space and a sign may stand before a number, as in formatted input. True for a minus.
bool takeSign(std::string_view &text) {
    text = trimLeft(text);
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+'))
        text.remove_prefix(1);
    return isNegative;
}

bool parseDigits(std::string_view text, int base, uint64_t &value) {
    uint64_t digits = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), digits, base);
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    value = digits;
    return true;
}

// Digits alone, the usual case.
bool parsePlainDecimal(std::string_view text, uint64_t &value) {
    constexpr size_t alwaysFits = 19;
    if (text.empty() || text.size() > alwaysFits)
        return false;
    uint64_t number = 0;
    for (const char digit : text) {
        if (!isDigit(digit))
            return false;
        number = 10 * number + static_cast<uint64_t>(digit - '0');
    }
    value = number;
    return true;
}

bool parseSingle(std::string_view text, uint32_t &bits) {
    const bool isNegative = takeSign(text);
    if (text.empty() || (!isDigit(text[0]) && text[0] != '.')) // no "inf" or "nan"
        return false;
    float value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (end != text.data() + text.size() || error == std::errc::invalid_argument)
        return false;
    if (error == std::errc::result_out_of_range) {
        // Too small is a zero, too large is no number.
        double wide = 0;
        std::from_chars(text.data(), text.data() + text.size(), wide);
        if (wide == 0 || wide > 1)
            return false;
        value = 0;
    }
    bits = std::bit_cast<uint32_t>(isNegative ? -value : value);
    return true;
}

bool storeInt32(uint64_t number, int32_t &value) {
    constexpr uint64_t lowest = uint64_t(1) << 31;
    if (number + lowest > 0xFFFFFFFF + lowest)
        return false;
    value = static_cast<int32_t>(number);
    return true;
}

uint32_t integerToSingle(uint64_t number) {
    return std::bit_cast<uint32_t>(static_cast<float>(static_cast<int64_t>(number)));
}

// Half subnormals become a zero, a NaN the quiet one of its sign.
uint32_t halfToSingle(uint32_t half) {
    const uint32_t sign = (half & 0x8000) << 16;
    const uint32_t exponent = half >> 10 & 0x1F;
    const uint32_t fraction = half & 0x3FF;
    if (exponent == 0)
        return sign;
    if (exponent == 31)
        return sign | (fraction == 0 ? 0x7F800000 : 0x7FC00000);
    return sign | (exponent + 112) << 23 | fraction << 13;
}

} // namespace

std::string_view numberTypeName(NumberType type) {
    switch (type) {
    case NumberType::Binary:
        return "Binary";
    case NumberType::Decimal:
        return "Decimal";
    case NumberType::Hexadecimal:
        return "Hexadecimal";
    case NumberType::F16:
        return "F16";
    case NumberType::F32:
    case NumberType::F32Suffix:
        return "F32";
    }
    return "";
}

std::string_view dataWidthName(uint32_t bytes) {
    if (bytes <= 1)
        return "byte";
    if (bytes == 2)
        return "short";
    return bytes <= 4 ? "int" : "longlong";
}

bool parseNumber(std::string_view text, uint64_t &value, NumberType &type) {
    const auto accept = [&type](bool isNumber, NumberType found) {
        if (isNumber)
            type = found;
        return isNumber;
    };
    if (parsePlainDecimal(text, value))
        return accept(true, NumberType::Decimal);
    if (text.empty() || text[0] > '9') // a word
        return false;
    if (text.size() > 1 && text[0] == '0' && toUpper(text[1]) == 'X')
        return accept(parseDigits(text.substr(2), 16, value), NumberType::Hexadecimal);
    if (text.size() > 1 && text[0] == '0' && toUpper(text[1]) == 'B')
        return accept(parseDigits(text.substr(2), 2, value), NumberType::Binary);
    const std::string_view suffix = text.size() < 3 ? "" : text.substr(text.size() - 3);
    const bool isF16 = equalsIgnoreCase(suffix, "F16");
    const bool isF32 = equalsIgnoreCase(suffix, "F32");
    if (!isF16 && !isF32 && text.find('.') == std::string_view::npos)
        return accept(parseDecimal64(text, value), NumberType::Decimal);
    uint32_t single = 0;
    if (!parseSingle(isF16 || isF32 ? text.substr(0, text.size() - 3) : text, single))
        return false;
    value = isF16 ? floatToHalf(single) : single;
    type = isF16 ? NumberType::F16 : isF32 ? NumberType::F32Suffix : NumberType::F32;
    return true;
}

bool parseUInt64(std::string_view text, uint64_t &value) {
    NumberType type;
    return parseNumber(text, value, type);
}

bool parseInt32(std::string_view text, int32_t &value) {
    uint64_t number;
    return parseUInt64(text, number) && storeInt32(number, value);
}

bool parseInt32AndKind(std::string_view text, int32_t &value, bool &isDecimal) {
    uint64_t number;
    NumberType type;
    if (!parseNumber(text, number, type))
        return false;
    isDecimal = type != NumberType::Binary && type != NumberType::Hexadecimal;
    return storeInt32(number, value);
}

bool parseDecimal64(std::string_view text, uint64_t &value) {
    if (parsePlainDecimal(text, value))
        return true;
    const bool isNegative = takeSign(text);
    if (!parseDigits(text, 10, value))
        return false;
    if (isNegative)
        value = 0 - value;
    return true;
}

bool parseDecimalInt32(std::string_view text, int32_t &value) {
    uint64_t number;
    return parseDecimal64(text, number) && storeInt32(number, value);
}

bool parseHalf(std::string_view text, uint16_t &half, NumberType &type) {
    uint64_t value;
    if (!parseNumber(text, value, type))
        return false;
    switch (type) {
    case NumberType::F16:
        half = static_cast<uint16_t>(value);
        break;
    case NumberType::F32:
    case NumberType::F32Suffix:
        half = floatToHalf(static_cast<uint32_t>(value));
        break;
    default:
        half = floatToHalf(integerToSingle(value));
        break;
    }
    return true;
}

bool parseFloat32(std::string_view text, uint32_t &single, NumberType &type) {
    uint64_t value;
    if (!parseNumber(text, value, type))
        return false;
    switch (type) {
    case NumberType::F16:
        single = halfToSingle(static_cast<uint32_t>(value));
        break;
    case NumberType::F32:
    case NumberType::F32Suffix:
        single = static_cast<uint32_t>(value);
        break;
    default:
        single = integerToSingle(value);
        break;
    }
    return true;
}

uint16_t floatToHalf(uint32_t single) {
    const uint32_t sign = single >> 16 & 0x8000;
    const uint32_t exponent = single >> 23 & 0xFF;
    const uint32_t fraction = single & 0x7FFFFF;
    if (exponent == 255)
        return static_cast<uint16_t>(fraction == 0 ? sign | 0x7C00 : 0x7E00);
    if (exponent < 113)
        return static_cast<uint16_t>(sign);

    // A carry out of the fraction raises the exponent by itself.
    uint32_t half = (exponent - 112) << 10 | fraction >> 13;
    const uint32_t dropped = fraction & 0x1FFF;
    if (dropped > 0x1000 || (dropped == 0x1000 && (half & 1) != 0))
        ++half;
    return static_cast<uint16_t>(sign | (half < 0x7C00 ? half : 0x7C00));
}
