#include "assembler/analyzer/vector_elements.h"

#include "assembler/text/numbers.h"

#include <algorithm>

using enum tables::FieldKind;

namespace {

constexpr int32_t defaultWidth = 32;

// What stands from the first number behind the operation on: 16 for CMU.CPIV.X16, 32.F16.U8S for
// CMU.CP.32.F16.U8S.
std::string_view widthsOf(std::string_view mnemonic) {
    constexpr size_t operationStart = 5; // behind the shortest unit name, its dot and a letter
    const size_t dot = mnemonic.find('.', operationStart);
    const size_t digit = mnemonic.find_first_of("0123456789", std::min(dot, mnemonic.size()));
    return mnemonic.substr(std::min(digit, mnemonic.size()));
}

int32_t toBytes(std::string_view width) {
    int32_t bits = defaultWidth;
    parseDecimalInt32(width, bits);
    return std::max(bits / 8, 1);
}

int32_t elementBytes(const tables::EncodingField &field, int32_t vectorBytes) {
    if (field.kind == VectorElement || field.kind == VectorElementIsZero)
        return vectorBytes >> field.width;
    return field.kind == VectorHalf ? vectorBytes / 2 : 0;
}

} // namespace

uint8_t operandElementBytes(std::span<const tables::InstructionForm> forms, size_t operand,
                            int32_t vectorBytes) {
    int32_t bytes = 0;
    for (tables::InstructionForm form : forms)
        for (size_t i = 0; i < form.fieldCount(); ++i)
            if (form.field(i).value == operand)
                bytes = std::max(bytes, elementBytes(form.field(i), vectorBytes));
    if (bytes > 0 && operand == 0) {
        // Some older forms have room for more elements than there are. The first number is the result's
        // width.
        const std::string_view widths = widthsOf(forms.front().mnemonic());
        bytes = std::max(bytes, toBytes(widths.substr(0, widths.find('.'))));
    }
    return static_cast<uint8_t>(bytes);
}

int32_t elementBytes(std::string_view mnemonic) {
    return toBytes(widthsOf(mnemonic));
}
