#include "assembler/text/operands.h"

namespace {

constexpr size_t maximumDigits = 9; // no number with so few is out of range

bool isDigit(char character) {
    return character >= '0' && character <= '9';
}

Operand classify(const char *begin, const char *end) {
    Operand operand{{begin, static_cast<size_t>(end - begin)}, Operand::Other, 0};
    const char letter = begin == end ? '\0' : static_cast<char>(*begin | 0x20);
    const char *digits = letter == 'i' || letter == 'v' ? begin + 1 : begin;
    const size_t count = static_cast<size_t>(end - digits);
    if (count == 0 || count > maximumDigits)
        return operand;
    int32_t value = 0;
    for (const char *digit = digits; digit != end; ++digit) {
        if (!isDigit(*digit))
            return operand;
        value = value * 10 + (*digit - '0');
    }
    operand.kind = digits == begin ? Operand::Decimal
                   : letter == 'i' ? Operand::IntegerRegister
                                   : Operand::VectorRegister;
    operand.value = value;
    return operand;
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
            operands_[count_] = classify(begin, position);
        ++count_;
        if (position == end)
            return;
        while (position != end && isSeparator(*position))
            ++position;
    }
}
