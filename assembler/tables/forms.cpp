/*
 * Gives access to instruction forms that lie in index-linked tables. A form's number picks its
 * entry in packedForms, which leads to the mnemonic's text and, by way of fieldLists, to the
 * fields. Each form table is a stretch of sortedForms that findForms searches by halves, so its
 * forms have to be sorted by mnemonic.
 */
#include "assembler/tables/forms.h"

#include <algorithm>

namespace tables {

namespace {

struct PackedForm {
    uint32_t firstField; // in fieldLists
    uint16_t mnemonic;
    uint8_t fieldCount;
};

struct FormTable {
    uint16_t first; // in sortedForms
    uint16_t count;
};

// mnemonicTexts and mnemonicStarts, fields, fieldLists, packedForms, sortedForms, and formTables: one for
// each FormTableId.
#include "forms.inc"

std::string_view mnemonicText(size_t number) {
    // A text ends where the next one starts, so mnemonicStarts needs one entry more than there are
    // mnemonics.
    return {mnemonicTexts + mnemonicStarts[number],
            static_cast<size_t>(mnemonicStarts[number + 1] - mnemonicStarts[number])};
}

} // namespace

std::string_view InstructionForm::mnemonic() const {
    return mnemonicText(packedForms[number_].mnemonic);
}

size_t InstructionForm::fieldCount() const {
    return packedForms[number_].fieldCount;
}

EncodingField InstructionForm::field(size_t index) const {
    // With a firstField of 10, index 2 reads fieldLists[12]. The index has to be below
    // fieldCount(), or it reaches past this form's list.
    return fields[fieldLists[packedForms[number_].firstField + index]];
}

int InstructionForm::width() const {
    int width = 0;
    for (size_t i = 0; i < fieldCount(); ++i)
        width += field(i).width;
    return width;
}

std::span<const InstructionForm> forms(FormTableId table) {
    const FormTable &list = formTables[static_cast<size_t>(table)];
    return {sortedForms + list.first, list.count};
}

std::span<const InstructionForm> findForms(FormTableId table, std::string_view mnemonic) {
    std::span<const InstructionForm> all = forms(table);
    auto first = std::ranges::lower_bound(all, mnemonic, {}, &InstructionForm::mnemonic);
    auto last = first;
    // If the mnemonic is missing, first stands at a greater one or at the end, so the span stays
    // empty.
    while (last != all.end() && last->mnemonic() == mnemonic)
        ++last;
    return {first, last};
}

bool hasMnemonic(FormTableId table, std::string_view mnemonic) {
    return !findForms(table, mnemonic).empty();
}

} // namespace tables
