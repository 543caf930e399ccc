#include "assembler/text/operands.h"

namespace {

constexpr int maximumDigits = 9; // no number with so few is out of range

bool isSeparator(char character) {
    return character == ' ' || character == ',';
}

// Fills in the operand that begins there, and returns its end.
const char *take(Operand &operand, const char *const begin, const char *const end) {
    const char letter = begin == end ? '\0' : static_cast<char>(*begin | 0x20);
    const bool isRegister = letter == 'i' || letter == 'v';
    const char *const digits = begin + isRegister;
    const char *position = digits;
    int32_t value = 0;
    for (; position != end; ++position) {
        const auto digit = static_cast<uint8_t>(*position - '0');
        if (digit > 9 || position - digits == maximumDigits)
            break;
        value = value * 10 + digit;
    }
    const bool isPlain = position != digits && (position == end || isSeparator(*position));
    if (!isPlain)
        while (position != end && !isSeparator(*position))
            ++position;
    operand.text = {begin, static_cast<size_t>(position - begin)};
    operand.value = value;
    operand.kind = !isPlain        ? Operand::Other
                   : !isRegister   ? Operand::Decimal
                   : letter == 'i' ? Operand::IntegerRegister
                                   : Operand::VectorRegister;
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
