#include "assembler/text/operands.h"

namespace {

constexpr size_t maximumDigits = 9; // no number with so few is out of range

bool isDigit(char character) {
    return character >= '0' && character <= '9';
}

// Fills in place: a copy would have to wait for these few stores.
void classify(Operand &operand, const char *begin, const char *end) {
    operand.text = {begin, static_cast<size_t>(end - begin)};
    operand.kind = Operand::Other;
    const char letter = begin == end ? '\0' : static_cast<char>(*begin | 0x20);
    const bool isRegister = letter == 'i' || letter == 'v';
    const char *const digits = begin + isRegister;
    const size_t count = static_cast<size_t>(end - digits);
    if (count == 0 || count > maximumDigits)
        return;
    int32_t value = 0;
    for (const char *digit = digits; digit != end; ++digit) {
        if (!isDigit(*digit))
            return;
        value = value * 10 + (*digit - '0');
    }
    operand.value = value;
    operand.kind = !isRegister     ? Operand::Decimal
                   : letter == 'i' ? Operand::IntegerRegister
                                   : Operand::VectorRegister;
}

} // namespace

Operands::Operands(std::string_view text) {
    auto isSeparator = [](char character) { return character == ' ' || character == ','; };
    const char *position = text.data();
    const char *const end = position + text.size();
    while (position != end || count_ > 0) {
        const char *begin = position;
        while (position != end && !isSeparator(*position))
            ++position;
        if (count_ < Capacity)
            classify(operands_[count_], begin, position);
        ++count_;
        if (position == end)
            return;
        while (position != end && isSeparator(*position))
            ++position;
    }
}
