#include "assembler/messages/message.h"

#include <charconv>
#include <ostream>

namespace Log {
namespace {

void appendNumber(std::string &out, uint64_t number) {
    char digits[20];
    out.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

// Replaces the directives of a definition's format, each by the next value.
void appendFormatted(std::string &out, std::string_view format, const LogMessage::Values &values) {
    const Value *value = values.data();
    for (size_t at = 0; at < format.size(); ++at) {
        if (format[at] != '%') {
            out += format[at];
            continue;
        }
        int digits = 0;
        while (format[++at] >= '0' && format[at] <= '9')
            digits = digits * 10 + (format[at] - '0');
        switch (format[at]) {
        case 's':
            value->appendText(out);
            break;
        case 'X':
            value->appendHexadecimal(out, digits);
            break;
        default:
            value->appendDecimal(out);
            break;
        }
        ++value;
    }
}

} // namespace

void Value::appendDecimal(std::string &out) const {
    if (isNegative_)
        out += '-';
    appendNumber(out, isNegative_ ? 0 - number_ : number_);
}

void Value::appendHexadecimal(std::string &out, int minimumDigits) const {
    const uint64_t number = isNegative_ ? static_cast<uint32_t>(number_) : number_;
    int digits = minimumDigits;
    while (digits < 16 && number >> (4 * digits) != 0)
        ++digits;
    for (int shift = 4 * (digits - 1); shift >= 0; shift -= 4)
        out += "0123456789ABCDEF"[number >> shift & 0xF];
}

size_t LogMessage::sizeOfValues() const {
    size_t size = location_.file.size();
    for (const Value &value : values_)
        size += value.textSize();
    return size;
}

std::string LogMessage::text() const {
    std::string text;
    appendFormatted(text, definition_.format, values_);
    if (definition_.trimmed)
        text.erase(text.find_last_not_of(" \t\n\v\f\r") + 1);
    return text;
}

std::string LogMessage::toString() const {
    std::string line;
    switch (severity()) {
    case Severity::Error:
        line = "orvaAsm: ERROR: ";
        break;
    case Severity::Warning:
        line = "orvaAsm: WARNING ";
        appendNumber(line, static_cast<uint64_t>(warningNumber()));
        line += ": ";
        break;
    case Severity::Note:
        line = "orvaAsm: NOTE: ";
        break;
    case Severity::Info:
        line = "orvaAsm: INFO: ";
        break;
    case Severity::Raw:
        break;
    }
    line += text();
    if (isLocated_) {
        line += " in file <";
        line += location_.file;
        line += "> at line ";
        appendNumber(line, location_.line);
    }
    return line;
}

std::ostream &operator<<(std::ostream &stream, const LogMessage &message) {
    return stream << message.toString();
}

} // namespace Log
