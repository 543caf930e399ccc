#include "assembler/text/operands.h"

namespace {

constexpr size_t maximumDigits = 9; // no number with so few is out of range

bool isSeparator(char character) {
    return character == ' ' || character == ',';
}

// Fills in the operand that begins there, and returns its end.
const char *take(Operand &operand, const char *const begin, const char *const end) {
    const char letter = begin == end ? '\0' : static_cast<char>(*begin | 0x20);
    const bool isRegister = letter == 'i' || letter == 'v';
    const char *const digits = begin + isRegister;
    const char *position = digits;
    uint32_t value = 0;
    for (; position != end; ++position) {
        const auto digit = static_cast<uint32_t>(*position - '0');
        if (digit > 9)
            break;
        value = value * 10 + digit;
    }
    const auto count = static_cast<size_t>(position - digits);
    operand.begin = begin;
    operand.value = static_cast<int32_t>(value);
    operand.kind = !isRegister     ? Operand::Decimal
                   : letter == 'i' ? Operand::IntegerRegister
                                   : Operand::VectorRegister;
    if (count == 0 || count > maximumDigits || (position != end && !isSeparator(*position))) {
        operand.kind = Operand::Other;
        while (position != end && !isSeparator(*position))
            ++position;
    }
    operand.length = static_cast<uint32_t>(position - begin);
    return position;
}

} // namespace

Operands::Operands(std::string_view text) {
    if (text.empty())
        return;
    const char *position = text.data();
    const char *const end = position + text.size();
    Operand uncounted;
    for (;;) {
        position = take(count_ < Capacity ? operands_[count_] : uncounted, position, end);
        ++count_;
        if (position == end)
            return;
        while (position != end && isSeparator(*position))
            ++position;
    }
}
