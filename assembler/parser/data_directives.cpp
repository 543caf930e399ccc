// Directives that write numbers and references to symbols, and the way all data takes into a section.
#include "assembler/parser/parser.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

uint32_t significantBytes(uint64_t value) {
    uint32_t bytes = 0;
    for (; value != 0; value >>= 8)
        ++bytes;
    return bytes;
}

} // namespace

struct Parser::DataItem {
    std::optional<Literal> number;
    std::string_view symbol; // without a number
    int32_t addend = 0;
};

bool Parser::allowData(uint64_t size, bool isZero, const SourceLine &line) {
    std::string_view fault;
    if (size == 0)
        return true;
    if (object_.currentSection == 0)
        fault = "Data outside of a section";
    else if (object_.current().type == NoBitsSection && !isZero)
        fault = "Data in a section without contents";
    else if (!object_.hasRoomFor(size))
        fault = "The object would be larger than 2 GiB";
    else
        return true;
    log_.report(Log::ERR_FILEERR_GENERAL_STRING(line.location(), fault));
    return false;
}

// The same for bytes that the line doesn't spell out.
bool Parser::allowFill(uint64_t size, bool isZero, const SourceLine &line) {
    return allowData(size, isZero, line) &&
           (object_.current().type == NoBitsSection || reader_.limits.allowData(size, line.location()));
}

void Parser::appendZeros(uint64_t count) {
    Section &section = object_.current();
    if (section.type == NoBitsSection)
        section.reservedSize += static_cast<uint32_t>(count);
    else
        section.data.resize(section.data.size() + count);
}

void Parser::appendValue(uint64_t value, uint32_t width) {
    if (object_.current().type == NoBitsSection)
        return appendZeros(width);
    std::vector<uint8_t> &data = object_.current().data;
    for (uint32_t byte = 0; byte < width; ++byte)
        data.push_back(static_cast<uint8_t>(value >> 8 * byte));
}

void Parser::padTo(uint32_t alignment, const SourceLine &line) {
    uint64_t padding = (alignment - object_.location() % alignment) % alignment;
    if (padding != 0 && allowFill(padding, true, line))
        appendZeros(padding);
}

void Parser::directiveIntegers(std::string_view operands, uint32_t width, const SourceLine &line) {
    if (operands.empty())
        return log_.report(Log::ERR_EXPRESSION_NOT_DEFINED(line.location(), firstWord(line.text())));
    std::optional<std::string_view> numbers = evaluateGroups(operands, line);
    if (!numbers || !reader_.limits.allowItemsOf(*numbers, line.location(), ExpansionLimits::ReferenceCost))
        return;
    literals_.clear();
    Tokenizer tokens(*numbers, operandDelimiters);
    for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next()) {
        Literal &literal = literals_.emplace_back();
        if (!parseNumber(token.token(), literal.value, literal.type))
            return writeDataList(operands, *numbers, width, line);
    }
    writeIntegers(width, line);
}

void Parser::writeIntegers(uint32_t width, const SourceLine &line) {
    bool isZero = true;
    for (const Literal &literal : literals_)
        isZero &= literal.value == 0;
    if (!allowData(literals_.size() * width, isZero, line) ||
        !reader_.limits.allowItems(literals_.size(), line.location(), width))
        return;
    for (const Literal &literal : literals_) {
        reportConversion(literal, width, line);
        appendValue(literal.value, width);
    }
}

void Parser::reportConversion(const Literal &literal, uint32_t width, const SourceLine &line) {
    if (!isInteger(literal.type)) {
        log_.report(
            Log::WARN_TYPE_MISMATCH(line.location(), numberTypeName(literal.type), dataWidthName(width)));
    } else if (uint32_t bytes = significantBytes(literal.value); bytes > width) {
        log_.report(Log::WARN_CONVERSION_WITH_POSSIBLE_LOSS_OF_DATA(line.location(), dataWidthName(bytes),
                                                                    dataWidthName(width)));
    }
}

// A list with symbols in it. Nothing is written unless all of it can be read.
void Parser::writeDataList(std::string_view operands, std::string_view evaluated, uint32_t width,
                           const SourceLine &line) {
    if (!reader_.limits.allowItems(std::count(operands.begin(), operands.end(), ',') + 1, line.location()))
        return;
    std::vector<DataItem> items;
    constexpr TokenDelimiters commas{",", TokenDelimiters::PlainQuotes};
    Tokenizer parts(operands, commas);
    // A group that could be evaluated had no comma in it, so the parts of both texts are the same.
    TokenIterator number(evaluated, commas);
    for (TokenIterator part = parts.begin(); part != parts.end(); part.next(), number.next()) {
        std::optional<DataItem> item = parseDataItem(trim(part.token()), trim(number.token()), line);
        if (!item)
            return;
        items.push_back(*item);
    }
    if (!allowData(items.size() * width, false, line))
        return;
    for (const DataItem &item : items) {
        if (item.number) {
            reportConversion(*item.number, width, line);
            appendValue(item.number->value, width);
        } else {
            writeReference(item, width, line);
        }
    }
}

std::optional<Parser::DataItem> Parser::parseDataItem(std::string_view text, std::string_view evaluated,
                                                      const SourceLine &line) {
    Literal literal;
    if (!parseNumber(evaluated, literal.value, literal.type))
        return parseReference(text, line);
    DataItem item;
    item.number = literal;
    return item;
}

std::optional<Parser::DataItem> Parser::parseReference(std::string_view text, const SourceLine &line) {
    DataItem item;
    // Only a plus separates the symbol from its offset: "a-4" is a name, or a difference of labels.
    size_t plus = text.find('+');
    item.symbol = trim(text.substr(0, plus));
    if (plus != std::string_view::npos && !parseInt32(trim(text.substr(plus + 1)), item.addend)) {
        log_.report(Log::ERR_SYMBOL_ARITHMETICS(line.location(), text));
        return std::nullopt;
    }
    if (item.symbol.empty()) {
        log_.report(Log::ERR_INVALID_EXPRESSION(line.location()));
        return std::nullopt;
    }
    return item;
}

void Parser::writeReference(const DataItem &item, uint32_t width, const SourceLine &line) {
    const auto [index, isLocal] = object_.referTo(log_, item.symbol, line.location());
    object_.relocations.push_back({.offset = object_.location(),
                                   .sectionIndex = object_.currentSection,
                                   .addend = item.addend,
                                   .symbolIndex = index,
                                   .line = line.line(),
                                   .file = line.file(),
                                   .width = static_cast<uint8_t>(8 * width),
                                   .kind = isLocal ? RelocationKind::LocalData : RelocationKind::Data});
    object_.current().holdsContent = true;
    appendZeros(width);
}

void Parser::directiveFloat32(std::string_view operands, const SourceLine &line) {
    writeFloats<uint32_t>(operands, parseFloat32, NumberType::F32, NumberType::F16, line);
}

void Parser::directiveFloat16(std::string_view operands, const SourceLine &line) {
    writeFloats<uint16_t>(operands, parseHalf, NumberType::F16, NumberType::F32Suffix, line);
}

// A literal that says it is of the other type is converted, as is an integer, and both are told.
template <typename Bits>
void Parser::writeFloats(std::string_view operands, bool (*parse)(std::string_view, Bits &, NumberType &),
                         NumberType own, NumberType other, const SourceLine &line) {
    SourceLocation location = line.location();
    if (operands.empty())
        return log_.report(Log::ERR_EXPRESSION_NOT_DEFINED(location, firstWord(line.text())));
    Tokenizer tokens(operands, operandDelimiters);
    for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next()) {
        Bits bits = 0;
        NumberType type{};
        if (!parse(token.token(), bits, type))
            return log_.report(Log::ERR_INVALID_EXPRESSION(location));
        if (!allowData(sizeof bits, bits == 0, line) || !reader_.limits.allowItems(1, location, sizeof bits))
            return;
        if (type == other)
            log_.report(Log::WARN_TYPE_MISMATCH(location, numberTypeName(other), numberTypeName(own)));
        else if (isInteger(type))
            log_.report(
                Log::WARN_CONVERSION_WITH_POSSIBLE_LOSS_OF_DATA(location, "longlong", numberTypeName(own)));
        appendValue(bits, sizeof bits);
    }
}

void Parser::directiveBreak(const SourceLine &line) {
    if (allowData(1, false, line))
        appendValue(1, 1);
}

void Parser::directiveLabel(std::string_view operands, const SourceLine &line) {
    if (operands.empty())
        return log_.report(Log::ERR_EXPRESSION_NOT_DEFINED(line.location(), firstWord(line.text())));
    std::optional<DataItem> item = parseReference(operands, line);
    if (item && allowData(4, false, line) && reader_.limits.allowItems(1, line.location()))
        writeReference(*item, 4, line);
}
