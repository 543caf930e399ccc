/*
 * Turns the words and bracket patterns that may stand as operands into the numbers of their
 * fields. Names are looked up in constant tables where the position is the code, so the order of
 * the entries is part of the encoding. Patterns are read letter by letter against the alphabet of
 * their field's kind. The parsers keep no state and give nothing for text they don't know, which
 * leaves the message to the caller.
 */
#include "assembler/code/keyword_operands.h"

#include "assembler/text/tokens.h"

#include <algorithm>
#include <array>
#include <functional>
#include <span>

namespace {

constexpr std::array<std::string_view, 11> floatConstants = {"0.5", "1.0", "2.0",  "3.0",   "SQT2", "RQT2",
                                                             "PI",  "E",   "10.0", "128.0", "255.0"};
constexpr std::array<std::string_view, 5> memoryWindows = {"WINDOW_A", "WINDOW_B", "WINDOW_C", "WINDOW_D",
                                                           "VEXLA_LOCAL"};
// The conditions 9 to 13 have no name of their own.
constexpr std::array<std::string_view, 15> peuConditions = {"NONE", "EQ", "GT", "GTE", "LT", "LTE", "NA", "O",
                                                            "UO",   "NA", "NA", "NA",  "NA", "NA",  "NEQ"};
constexpr std::string_view slotLetters = "ISCV01";
constexpr uint32_t numberedRegisterCount = 32; // T0 to T31

// Gives the first match, so "NA", which fills several entries of the conditions, comes out as 6.
// The comparison passed in decides whether case matters.
template <typename Equal>
std::optional<uint32_t> find(std::span<const std::string_view> names, std::string_view text, Equal equal) {
    auto found = std::ranges::find_if(names, [&](std::string_view name) { return equal(name, text); });
    if (found == names.end())
        return std::nullopt;
    return static_cast<uint32_t>(found - names.begin());
}

// "T" and a number without leading zeros. The "T" may be a small letter.
std::optional<uint32_t> parseNumberedRegister(std::string_view text) {
    // "T0" passes, "T05" doesn't. The limit of three characters also keeps the number below 100,
    // so it can't overflow.
    if (text.size() < 2 || text.size() > 3 || toUpper(text[0]) != 'T' || (text[1] == '0' && text.size() > 2))
        return std::nullopt;
    uint32_t number = 0;
    for (char digit : text.substr(1)) {
        if (!isDigit(digit))
            return std::nullopt;
        number = number * 10 + static_cast<uint32_t>(digit - '0');
    }
    return number < numberedRegisterCount ? std::optional(number) : std::nullopt;
}

struct PatternSyntax {
    size_t length; // letters between the brackets
    uint32_t bits; // for each letter
    // A letter's position is its code. A small letter fills a gap, as none matches it.
    std::string_view letters;
};

// Length times bits is the width of the parsed value. The widest is Octal8 with 8 * 3 = 24 bits,
// which fits the uint32_t of parseLanePattern.
PatternSyntax syntaxOf(tables::FieldKind kind) {
    using enum tables::FieldKind;
    switch (kind) {
    case Combine:
        return {4, 1, "DE"};
    case SwizzleOrConstant:
        return {4, 3, "ZDxx0123"};
    case Signs1:
        return {1, 1, "PN"};
    case Signs2:
        return {2, 1, "PN"};
    case Signs4:
        return {4, 1, "PN"};
    case Signs8:
        return {8, 1, "PN"};
    case LaneOperations2:
        return {2, 2, "UVZ1"};
    case LaneOperations4:
        return {4, 2, "UVZ1"};
    case Octal4:
        return {4, 3, "01234567"};
    case Octal8:
        return {8, 3, "01234567"};
    case Lanes4:
        return {4, 2, "0123"};
    default:
        return {2, 1, "01"}; // Lanes2
    }
}

} // namespace

std::optional<uint32_t> parseAccumulator(std::string_view text, std::string_view file) {
    // The length is compared first, so back() is never reached with empty text.
    bool isNamed = text.size() == file.size() + 1 && equalsIgnoreCase(text.substr(0, file.size()), file);
    if (!isNamed || (text.back() != '0' && text.back() != '1'))
        return std::nullopt;
    return text.back() - '0';
}

std::optional<uint32_t> parseFloatConstant(std::string_view text) {
    bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+'))
        text.remove_prefix(1);
    std::optional<uint32_t> index = find(floatConstants, text, std::equal_to());
    // The sign is bit 4, above the indexes 0 to 10: "-1.0" gives 1 | 0x10 = 17, "+1.0" gives 1.
    return index && isNegative ? *index | 0x10 : index;
}

std::optional<uint32_t> parseMemoryWindow(std::string_view text) {
    return find(memoryWindows, text, equalsIgnoreCase);
}

std::optional<uint32_t> parsePeuCondition(std::string_view text) {
    return find(peuConditions, text, equalsIgnoreCase);
}

std::optional<uint32_t> parseTrfRegister(std::string_view text, RegisterNameTable names) {
    std::optional<uint32_t> named = find(names, text, equalsIgnoreCase);
    return named ? named : parseNumberedRegister(text);
}

std::optional<uint32_t> parseSlotsLiteral(std::string_view text) {
    if (text.size() < 2 || text.front() != '[' || text.back() != ']')
        return std::nullopt;
    uint32_t slots = 0;
    for (char letter : text.substr(1, text.size() - 2)) {
        size_t position = slotLetters.find(toUpper(letter));
        // [VI] gives 8 | 1 = 9, in either order, and [] the empty set 0. A letter that comes twice
        // is refused.
        if (position == std::string_view::npos || (slots & (1u << position)))
            return std::nullopt;
        slots |= 1u << position;
    }
    return slots;
}

std::optional<uint32_t> parseLanePattern(std::string_view text, tables::FieldKind kind) {
    PatternSyntax syntax = syntaxOf(kind);
    size_t end = syntax.length + 1; // of the closing bracket
    if (text.size() <= end || text.front() != '[' || text[end] != ']')
        return std::nullopt;
    // The text may go on behind the bracket, but only with a delimiter.
    if (text.size() > end + 1 && !isTokenDelimiter(text[end + 1]))
        return std::nullopt;
    uint32_t value = 0;
    for (char letter : text.substr(1, syntax.length)) {
        size_t code = syntax.letters.find(toUpper(letter));
        if (code == std::string_view::npos)
            return std::nullopt;
        // [DDEE] as Combine gives binary 0011, which is 3. [ZD01] as SwizzleOrConstant has the
        // codes 0, 1, 4 and 5, which give 1 * 64 + 4 * 8 + 5 = 101.
        value = value << syntax.bits | static_cast<uint32_t>(code);
    }
    return value;
}

bool isReservedOperandName(std::string_view name, RegisterNameTable specialRegisters) {
    auto isIn = [&](std::span<const std::string_view> names) { return find(names, name, std::equal_to()); };
    // The capital T is tested here because parseNumberedRegister takes a small one too: this line
    // reserves T5 but not t5.
    return isIn(specialRegisters) || isIn(memoryWindows) || isIn(peuConditions) ||
           (name.starts_with('T') && parseNumberedRegister(name));
}
