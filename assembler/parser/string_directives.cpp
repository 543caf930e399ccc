// Directives that write texts, repeated values and whole files.
#include "assembler/object/bytes.h"
#include "assembler/parser/parser.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Returns -1 for anything but a digit, which takeByte uses to find the end of a number.
int hexDigit(char character) {
    if (isDigit(character))
        return character - '0';
    char letter = toUpper(character);
    return letter >= 'A' && letter <= 'F' ? letter - 'A' + 10 : -1;
}

int octalDigit(char character) {
    return character >= '0' && character <= '7' ? character - '0' : -1;
}

// The two strings run in parallel: the letter at index 3, n, gives the byte at index 3, a line
// feed. Other characters stand for themselves, which covers the quote and the backslash.
char simpleEscape(char character) {
    constexpr std::string_view letters = "abfnrtv";
    constexpr std::string_view bytes = "\a\b\f\n\r\t\v";
    size_t index = letters.find(character);
    return index == std::string_view::npos ? character : bytes[index];
}

// Takes the number at the text's start, of at most so many digits. Nothing if there is none or it is no byte.
std::optional<char> takeByte(std::string_view &text, int base, size_t maxDigits) {
    int value = 0;
    size_t count = 0;
    for (; count < std::min(maxDigits, text.size()); ++count) {
        int digit = base == 8 ? octalDigit(text[count]) : hexDigit(text[count]);
        if (digit < 0)
            break;
        // Held at 256, the first value that is no byte, so a long run of digits can't overflow the
        // int. Octal 777 goes 7, 63, 256 and is refused; 377 ends at 255 and passes.
        value = std::min(value * base + digit, 256);
    }
    text.remove_prefix(count);
    if (count == 0 || value > 255)
        return std::nullopt;
    return static_cast<char>(value);
}

// Copies plain text up to the next backslash, then decodes one escape, until nothing is left. One
// bad number discards the whole result.
std::optional<std::string> decodeEscapes(std::string_view text) {
    std::string decoded;
    decoded.reserve(text.size());
    while (!text.empty()) {
        size_t escape = std::min(text.find('\\'), text.size());
        decoded += text.substr(0, escape);
        text.remove_prefix(escape);
        // Either all text is used up or a single backslash is left at the end, which is dropped.
        if (text.size() < 2)
            break;
        char kind = text[1];
        // An octal digit is part of the number, so only the backslash goes; otherwise the letter
        // goes too.
        text.remove_prefix(octalDigit(kind) < 0 ? 2 : 1);
        if (kind != 'x' && octalDigit(kind) < 0) {
            decoded += simpleEscape(kind);
            continue;
        }
        // Octal stops after three digits, so \1012 is the byte 65 and then a 2. Hexadecimal takes
        // every digit that follows: \x41 is 65, but \x414 is too large and an error.
        std::optional<char> byte = kind == 'x' ? takeByte(text, 16, text.size()) : takeByte(text, 8, 3);
        if (!byte)
            return std::nullopt;
        decoded += *byte;
    }
    return decoded;
}

} // namespace

// Empty if an escape sequence is wrong.
std::string Parser::unescapeString(std::string_view text, const SourceLine &line) {
    std::optional<std::string> decoded = decodeEscapes(text);
    if (!decoded)
        log_.report(Log::ERR_INVALID_ESCAPE_SEQUENCE(line.location()));
    return decoded.value_or("");
}

void Parser::directiveAscii(std::string_view operands, bool isTerminated, const SourceLine &line) {
    if (operands.empty())
        return log_.report(Log::ERR_EXPRESSION_NOT_DEFINED(line.location(), firstWord(line.text())));
    Tokenizer tokens(operands, operandDelimiters);
    for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next()) {
        std::string text = unescapeString(token.token(), line);
        // Each string gets its own zero, not just the last. A string with a wrong escape comes
        // back empty but is terminated all the same.
        if (isTerminated)
            text += '\0';
        if (text.empty())
            continue;
        // Text made up of zeros only, such as an empty string with its terminator, is announced to
        // allowData as such and goes through appendZeros.
        bool isZero = text.find_first_not_of('\0') == std::string::npos;
        if (!allowData(text.size(), isZero, line))
            return;
        if (isZero)
            appendZeros(text.size());
        else
            object_.current().data.insert(object_.current().data.end(), text.begin(), text.end());
        // What follows a string isn't aligned again unless it asks for it.
        section_.alignment = 0;
        // Starting from 0, the state ends up at exactly 1, while the section keeps the largest
        // alignment it ever had: with 8 before, the state is 1 and the section still 8.
        raiseAlignment(1);
    }
}

// Takes REPEAT[, SIZE[, VALUE]], with 1 and 0 as defaults for the last two. The operands are
// evaluated to plain numbers first, so the tokens below need only be parsed.
void Parser::directiveFill(std::string_view operands, const SourceLine &line) {
    SourceLocation location = line.location();
    if (operands.empty())
        return log_.report(Log::ERR_EXPRESSION_NOT_DEFINED(location, firstWord(line.text())));
    std::optional<std::string_view> numbers = evaluateGroups(operands, line);
    if (!numbers)
        return;
    int32_t repeat = 0;
    int32_t size = 1;
    int32_t valueInRange = 0;
    uint64_t value = 0;
    Tokenizer tokens(*numbers, operandDelimiters);
    TokenIterator token = tokens.begin();
    if (!parseInt32(token.token(), repeat))
        return log_.report(Log::ERR_INVALID_FILL_PARAM_REPEAT(location));
    token.next();
    if (token != tokens.end()) {
        if (!parseInt32(token.token(), size))
            return log_.report(Log::ERR_INVALID_FILL_PARAM_SIZE(location));
        token.next();
    }
    if (token != tokens.end() &&
        (!parseInt32(token.token(), valueInRange) || !parseUInt64(token.token(), value)))
        return log_.report(Log::ERR_INVALID_FILL_PARAM_VALUE(location));

    // Signs are dropped, in 64 bits because -2147483648 has no positive counterpart in 32. With
    // the width capped at 8 the product below can't overflow either: -3 and 12 give 3 values of 8
    // bytes, 24 in all.
    uint64_t count = std::abs(int64_t{repeat});
    uint32_t width = static_cast<uint32_t>(std::min<int64_t>(std::abs(int64_t{size}), 8));
    if (count * width == 0 || !allowFill(count * width, value == 0, line))
        return;
    if (value == 0)
        return appendZeros(count * width);
    std::vector<uint8_t> &data = object_.current().data;
    size_t position = data.size();
    data.resize(position + count * width);
    // The data grew by a multiple of the width, so the position meets the end exactly: 3 values of
    // width 2 are written at 0, 2 and 4 from the old end.
    for (; position != data.size(); position += width)
        patch(data, position, value, width);
}

void Parser::directiveIncbin(std::string_view operands, const SourceLine &line) {
    SourceLocation location = line.location();
    if (operands.empty())
        return log_.report(Log::ERR_INVALID_INCBIN_SYNTAX(location));
    // Opened even if the line is wrong, so that no object is written over the file.
    const std::optional<std::string> path = findIncludeFile(operands, options_.includePaths, line.file());
    auto [file, isCounted] = path ? reader_.open(*path) : SourceReader::OpenedFile{};
    // A data section needs a label before the file. The cost is charged before the message, which
    // is left out once the limit is reached.
    if (section_.kind == DataSection && object_.dataLabelCount == 0) {
        if (reader_.limits.allowData(ExpansionLimits::fileCost(operands), location))
            log_.report(Log::ERR_INVALID_NAME_INCBIN(location));
        return;
    }
    // Pads only after the label check, so a refused line adds no bytes. The alignment is used up
    // by this and cleared.
    if (section_.alignment != 0)
        padTo(section_.alignment, line);
    section_.alignment = 0;

    if (reader_.limits.isSpent())
        return;
    if (isCounted && !reader_.limits.allowData(ExpansionLimits::fileCost(operands), location))
        return;
    if (!file.isOpen())
        return log_.report(Log::ERR_FILEERR_FILE_NOT_FOUND(location, operands));
    // A regular file tells its size, so one that is too large is refused before a byte of it is
    // added. Others are held back only by the check on each block.
    if (std::optional<platform::RegularFile> regular = file.regularFile();
        regular && !allowData(regular->size, false, line))
        return;
    char buffer[64 * 1024];
    while (size_t read = file.read(buffer, sizeof buffer)) {
        // Each block is checked again, as a file may have no known size. Blocks added before a
        // refusal stay in the section.
        if (!allowData(read, false, line) || (isCounted && !reader_.limits.allowData(read, location)))
            return;
        object_.current().data.insert(object_.current().data.end(), buffer, buffer + read);
    }
    // A read of 0 ends the loop both at the end of the file and on an error; only this tells them
    // apart.
    if (file.hasFailed())
        log_.report(Log::ERR_FILEERR_FILE_NOT_FOUND(location, operands));
}
