#include "assembler/object/label_expressions.h"

#include "assembler/object/bytes.h"
#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <unordered_map>

namespace {

// The sum that an expression comes to: plus - minus + number, where the labels may be missing.
struct LabelSum {
    struct Label {
        uint32_t index = 0; // in localSymbols or elfSymbols
        bool isLocal = false;
        uint32_t section = 0;
        uint32_t offset = 0;
    };
    std::optional<Label> plus;
    std::optional<Label> minus;
    int64_t number = 0;
    bool isValid = true;
};

std::optional<LabelSum::Label> findLabel(const ObjectFile &object, std::string_view name) {
    std::optional<uint32_t> index = object.findLocalSymbol(name);
    if (index && object.localSymbols[*index].offset != Symbol::Undefined) {
        const Symbol &symbol = object.localSymbols[*index];
        return LabelSum::Label{*index, true, symbol.sectionIndex, symbol.offset};
    }
    index = object.findSymbol(name);
    if (index && object.elfSymbols[*index].value != ElfSymbol::Undefined) {
        const ElfSymbol &symbol = object.elfSymbols[*index];
        return LabelSum::Label{*index, false, symbol.sectionIndex, symbol.value};
    }
    return std::nullopt;
}

bool isExpression(const Symbol &symbol) {
    return symbol.offset == Symbol::Undefined && classifySymbolExpression(symbol.name) != 0;
}

// Nothing if a label isn't defined, which is reported.
std::optional<LabelSum> evaluate(Log::LogContext &log, const ObjectFile &object,
                                 std::string_view expression) {
    LabelSum sum;
    bool isNegative = false;
    const Tokenizer tokens(expression, {"+-"});
    for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next()) {
        const std::string_view term = trim(token.token());
        int32_t number = 0;
        if (parseInt32(term, number)) {
            sum.number += isNegative ? -int64_t(number) : number;
        } else if (term.empty()) {
            sum.isValid = false;
        } else {
            const std::optional<LabelSum::Label> label = findLabel(object, term);
            if (!label) {
                log.report(Log::ERR_UNDEFINED_LOCAL_SYMBOL(term));
                return std::nullopt;
            }
            std::optional<LabelSum::Label> &place = isNegative ? sum.minus : sum.plus;
            sum.isValid &= !place;
            place = label;
        }
        isNegative = token.delimiterBefore() == '-';
    }
    sum.isValid &= sum.plus.has_value();
    return sum;
}

void storeNumber(Log::LogContext &log, ObjectFile &object, const Relocation &reference, int64_t number,
                 SourceLocation place) {
    const uint32_t width = reference.width / 8;
    patch(object.sections[reference.sectionIndex].data, reference.offset, static_cast<uint64_t>(number),
          width);
    // Signed or not, what is left has to be the number.
    if (width < 4 && (number >= int64_t(1) << 8 * width || number < -(int64_t(1) << (8 * width - 1))))
        log.report(Log::WARN_CONVERSION_WITH_POSSIBLE_LOSS_OF_DATA(place, "int", dataWidthName(width)));
}

// True if the reference is settled and needs no relocation any more.
bool settle(Log::LogContext &log, ObjectFile &object, Relocation &reference, const LabelSum &sum,
            SourceLocation place) {
    if (reference.kind != RelocationKind::LocalData || !sum.isValid) {
        log.report(Log::ERR_INVALID_EXPRESSION(place));
        return true;
    }
    const int64_t number = sum.number + reference.addend;
    if (!sum.minus) {
        reference.kind = sum.plus->isLocal ? RelocationKind::LocalData : RelocationKind::Data;
        reference.symbolIndex = sum.plus->index;
        reference.addend = static_cast<int32_t>(number);
        return false;
    }
    if (sum.plus->section != sum.minus->section) {
        const std::string &expression = object.localSymbols[reference.symbolIndex].name;
        log.report(Log::ERR_SYMBOLS_FROM_DIFFERENT_SECTIONS(place, expression));
    } else {
        storeNumber(log, object, reference, int64_t(sum.plus->offset) - sum.minus->offset + number, place);
    }
    return true;
}

} // namespace

void resolveLocalSymbols(Log::LogContext &log, ObjectFile &object, std::string_view sourceName) {
    std::unordered_map<uint32_t, LabelSum> sums; // by the expression's index in localSymbols
    for (uint32_t index = 0; index != object.localSymbols.size(); ++index) {
        if (!isExpression(object.localSymbols[index]))
            continue;
        const std::optional<LabelSum> sum = evaluate(log, object, object.localSymbols[index].name);
        if (!sum)
            return;
        sums.emplace(index, *sum);
    }

    std::erase_if(object.relocations, [&](Relocation &reference) {
        const SourceLocation place{reference.file == InternedString() ? sourceName : reference.file.text(),
                                   reference.line};
        const auto sum = isLocal(reference.kind) ? sums.find(reference.symbolIndex) : sums.end();
        if (sum != sums.end() && settle(log, object, reference, sum->second, place))
            return true;
        // There are relocations for words only.
        const bool isNarrow = isData(reference.kind) && reference.width < 32;
        if (isNarrow)
            log.report(Log::ERR_INVALID_EXPRESSION(place));
        return isNarrow;
    });

    for (uint32_t index = 0; index != object.localSymbols.size(); ++index) {
        const Symbol &symbol = object.localSymbols[index];
        if (symbol.offset == Symbol::Undefined && isLocalLabelName(symbol.name) && !sums.contains(index))
            log.report(Log::ERR_UNDEFINED_LOCAL_SYMBOL(symbol.name));
    }
}
