#include "assembler/object/label_expressions.h"

#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <unordered_map>

namespace {

// The sum that an expression comes to: plus - minus + number, where the labels may be missing.
struct LabelSum {
    struct Label {
        uint32_t index = 0; // in localSymbols or elfSymbols
        bool isLocal = false;
        uint32_t offset = 0;
    };
    std::optional<Label> plus;
    std::optional<Label> minus;
    int32_t number = 0;
    bool isValid = true;
};

std::optional<LabelSum::Label> findLabel(const ObjectFile &object, std::string_view name) {
    const int32_t local = object.findLocalSymbol(name);
    if (local >= 0 && object.localSymbols[local].offset != Symbol::Undefined)
        return LabelSum::Label{static_cast<uint32_t>(local), true, object.localSymbols[local].offset};
    const int32_t symbol = object.findSymbol(name);
    if (symbol >= 0 && object.elfSymbols[symbol].value != ElfSymbol::Undefined)
        return LabelSum::Label{static_cast<uint32_t>(symbol), false, object.elfSymbols[symbol].value};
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
            sum.number += isNegative ? -number : number;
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

void storeNumber(ObjectFile &object, const Relocation &reference, int64_t number) {
    uint8_t *bytes = object.sections[reference.sectionIndex].data.data() + reference.offset;
    for (int bit = 0; bit < reference.width; bit += 8)
        *bytes++ = static_cast<uint8_t>(number >> bit);
}

// True if the reference is settled and needs no relocation any more.
bool settle(Log::LogContext &log, ObjectFile &object, Relocation &reference, const LabelSum &sum,
            SourceLocation place) {
    if (reference.kind != RelocationKind::LocalData || !sum.isValid) {
        log.report(Log::ERR_INVALID_EXPRESSION(place));
        return true;
    }
    const int32_t number = sum.number + reference.addend;
    if (sum.minus) {
        storeNumber(object, reference, int64_t(sum.plus->offset) - sum.minus->offset + number);
        return true;
    }
    reference.kind = sum.plus->isLocal ? RelocationKind::LocalData : RelocationKind::Data;
    reference.symbolIndex = sum.plus->index;
    reference.addend = number;
    return false;
}

bool isLocal(RelocationKind kind) {
    return kind >= RelocationKind::LocalLoadLow && kind <= RelocationKind::LocalData;
}

bool isData(RelocationKind kind) {
    return kind == RelocationKind::LocalData || kind == RelocationKind::Data;
}

} // namespace

void resolveLabelExpressions(Log::LogContext &log, ObjectFile &object, std::string_view sourceName) {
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
