/*
 * Fits an instruction's operands to one of its operation's encoding forms and builds the
 * instruction word. encode tries the forms in order; for each, tryForm starts a fresh result and
 * hands the fields it can't pack directly to a method for their kind, which packs bits or tells
 * how the operand failed. This first round is mostly silent. If no form fits, one is tried again
 * with isExplaining_ set, and the methods report what they had kept back. They share instruction_,
 * encoded_ and isExplaining_, so encode has to set these first.
 */
#include "assembler/code/operand_encoder.h"

#include "assembler/code/keyword_operands.h"
#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <bit>
#include <string>

using tables::FieldKind;
using enum tables::FieldKind;

namespace {

// A symbol's value has no room in a narrower field, such as that of a memory window.
constexpr int minimumSymbolWidth = 5;

// Relies on the order of the enumerators: a kind that is moved or inserted in FieldKind may change
// which of the ranges below it belongs to.
constexpr bool isIn(FieldKind kind, FieldKind first, FieldKind last) {
    return first <= kind && kind <= last;
}

// A width of 5 gives 31, a width of 0 gives 0. The width must stay below 32, where the shift is no
// longer defined.
constexpr uint32_t maximumOf(int width) {
    return (uint32_t{1} << width) - 1;
}

// How messages write what a register field or a number field expects.
std::string_view expectedOperandFormat(FieldKind kind) {
    switch (kind) {
    case IntegerRead:
    case IntegerWrite:
        return "I<regNo>";
    case VectorRead:
    case VectorWrite:
        return "V<regNo>";
    case IntegerPartRead:
    case IntegerPartWrite:
    case IntegerElement:
    case IntegerHalf:
    case IntegerHalfOneHot:
        return "I<regNo>.<subregNo>";
    case VectorPartRead:
    case VectorPartWrite:
    case VectorElement:
    case VectorElementIsZero:
    case VectorHalf:
        return "V<regNo>.<subregNo>";
    case Unsigned:
        return "0x";
    case UnsignedLessOne:
        return "0xi";
    case UnsignedLog2:
        return "0xl";
    case UnsignedPositive:
        return "0xp";
    case SignedBy2:
        return "0X2";
    case SignedBy4:
        return "0X4";
    case SignedBy8:
        return "0X8";
    case SignedBy16:
        return "0X16";
    case SignedBy32:
        return "0X32";
    default:
        return "0X";
    }
}

// The signed kinds follow each other by powers of two, so the distance from Signed is the
// exponent: SignedBy8 is 3 away and gives 1 << 3 = 8. The assertion below fails if a kind is put
// between them.
int32_t divisorOf(FieldKind kind) {
    return 1 << (static_cast<int>(kind) - static_cast<int>(Signed));
}
static_assert(static_cast<int>(SignedBy32) - static_cast<int>(Signed) == 5);

} // namespace

bool OperandEncoder::encode(ParsedInstruction &instruction) {
    instruction_ = &instruction;
    encoded_ = &instruction.encoded;
    isExplaining_ = false;
    const std::vector<EncodingForm> &forms = instruction.operation->forms;
    const EncodingForm *blamed = nullptr;
    for (const EncodingForm &form : forms) {
        Fit fit = tryForm(form);
        if (fit == Fit::Yes)
            return true;
        // No means that the operands don't have the shape of this form, so it says little about
        // the mistake. The first form with another verdict is the one worth explaining.
        if (fit != Fit::No && !blamed)
            blamed = &form;
        // Refused ends the search, though an earlier form that was OutOfRange keeps the blame.
        if (fit == Fit::Refused)
            break;
    }
    // The same checks run again on the same operands, this time with messages. Without a blamed
    // form the last one has to serve, so an operation needs at least one form.
    isExplaining_ = true;
    tryForm(blamed ? *blamed : forms.back());
    return false;
}

// The result is replaced as a whole at the start, so a symbol, a label or bits that a failed form
// left behind can't leak into the next one.
OperandEncoder::Fit OperandEncoder::tryForm(const EncodingForm &form) {
    *encoded_ = {.word = form.constantBits, .readsVectorRegister = form.readsVectorRegister};
    for (const OperandField &field : form.fields) {
        const Operand &operand = instruction_->operands[field.operand];
        // The short way for operands that were already parsed. The cast makes a negative value
        // huge, so it fails the limit and goes to encodeField, which judges it in full.
        if (operand.kind == field.plainKind && static_cast<uint32_t>(operand.value) < field.plainLimit)
            pack(field, static_cast<uint32_t>(operand.value));
        else if (Fit fit = encodeField(field); fit != Fit::Yes)
            return fit;
    }
    // A branch's label isn't part of the form's operand count, so it adds one. The count is
    // checked after the fields, so a field that fails is told of before a wrong count.
    if (Fit fit = checkOperandCount(form.operandCount + !encoded_->label.empty()); fit != Fit::Yes)
        return fit;
    // Bits above the slot would not fit the unit's place in the bundle.
    return encoded_->word >> form.slotBits == 0 ? Fit::Yes
                                                : checkSlotWidth(form.fields.front(), form.slotBits);
}

OperandEncoder::Fit OperandEncoder::encodeField(const OperandField &field) {
    const Operand &operand = instruction_->operands[field.operand];
    if (isIn(field.kind, Unsigned, SignedBy32))
        return operand.kind == Operand::Decimal ? encodeNumber(field, operand.value, true)
                                                : encodeImmediate(field);
    if (isIn(field.kind, IntegerRead, VectorHalf)) {
        // A plain operand of another kind can't fit; the details matter only for the message.
        const bool isOfOtherKind = operand.kind != Operand::Other && operand.kind != field.plainKind;
        return isOfOtherKind && !isExplaining_ ? Fit::No : encodeRegister(field);
    }
    if (field.kind != BranchSize)
        return encodeKeyword(field);
    // Its bits are known once the delay slots or the label are.
    encoded_->branchSizeField = {field.position, field.width};
    if (instruction_->operation->endsAtLabel)
        encoded_->label = operand.text();
    return Fit::Yes;
}

OperandEncoder::Fit OperandEncoder::encodeImmediate(const OperandField &field) {
    int32_t value = 0;
    bool isDecimal = false;
    if (parseInt32AndKind(operandOf(field), value, isDecimal))
        return encodeNumber(field, value, isDecimal);
    return encodeSymbol(field);
}

// Reached when the operand is no number. An operation that takes no symbols passes the first two
// checks with an empty symbol and ends in the message about an invalid number.
OperandEncoder::Fit OperandEncoder::encodeSymbol(const OperandField &field) {
    const Operation &operation = *instruction_->operation;
    std::string_view operand = operandOf(field);
    std::string_view symbol = operation.takesSymbols ? firstToken(operand, operandDelimiters) : "";
    if (operation.takesSymbols && symbol.empty())
        return reject(Fit::Refused, Log::ERR_INVALID_OPERATION, operation.mnemonic);
    // A register's name in this place isn't a symbol, but another form may well take a register
    // here, so the verdict is No and the search goes on.
    if (operation.takesSymbols && isReservedOperandName(symbol, platform_.specialRegisterNames))
        return reject(Fit::No, Log::ERR_REGISTERNAME, symbol, expectedOperandFormat(field.kind));
    if (!operation.takesSymbols || field.width < minimumSymbolWidth)
        return reject(Fit::No, Log::ERR_FILEERR_INVALID_NUMBER, operand);
    encoded_->symbol = symbol;
    encoded_->symbolField = {field.position, field.width};
    // The symbol's value isn't known yet, so the field is filled with 0 and its place is kept in
    // symbolField. The 0 goes through the usual checks: kinds that don't accept 0, such as
    // UnsignedPositive, don't accept a symbol either.
    return encodeNumber(field, 0, false);
}

OperandEncoder::Fit OperandEncoder::encodeNumber(const OperandField &field, int32_t value, bool isDecimal) {
    std::string_view operand = operandOf(field);
    uint32_t bits = static_cast<uint32_t>(value);
    if (instruction_->operation->takesSymbols) {
        RelocationKind half = instruction_->operation->symbolRelocation;
        // Such an operation loads half of a 32-bit value. Of 0x12345678, LoadLow keeps 0x5678 and
        // LoadHigh 0x1234. With LoadHigh, a number that has nothing in its upper half is taken as
        // the half itself: 0x1234 stays 0x1234.
        if (half == RelocationKind::LoadLow || (half == RelocationKind::LoadHigh && bits >> 16 != 0))
            value = static_cast<int32_t>(half == RelocationKind::LoadLow ? bits & 0xFFFF : bits >> 16);
    }
    // The range applies to the quotient: a SignedBy4 field of 8 bits takes the decimal multiples
    // of 4 from -512 to 508.
    if (isIn(field.kind, Signed, SignedBy32))
        return encodeSigned(field, value / divisorOf(field.kind), isDecimal);

    if (field.kind == UnsignedLessOne) {
        // The field holds one less than the number, so 5 bits reach from 1 to 32, and 0 has no
        // code.
        if (value <= 0)
            return reject(Fit::OutOfRange, Log::ERR_INVALID_INC_OP, operand);
        --value;
    } else if (field.kind == UnsignedLog2) {
        // The field holds the exponent: 64 is stored as 6. As bits is unsigned, negative numbers
        // fail here as well; 0 fails the next check, as it has no bit set.
        if (bits > 128)
            return reject(Fit::OutOfRange, Log::ERR_FILEERR_INVALID_NUMBER, operand);
        if (!std::has_single_bit(bits))
            return reject(Fit::OutOfRange, Log::ERR_NOT_POWER_OF_TWO, operand);
        value = std::countr_zero(bits);
    } else if (field.kind == UnsignedPositive && value == 0) {
        return reject(Fit::OutOfRange, Log::ERR_NOT_STRICTLY_POSITIVE);
    }
    if (value < 0 || static_cast<uint32_t>(value) > maximumOf(field.width))
        return reject(Fit::OutOfRange, Log::ERR_INVALID_UNSIGNED_OPERAND, maximumOf(field.width), operand);
    pack(field, static_cast<uint32_t>(value));
    return Fit::Yes;
}

// A decimal number is a value with a sign, a hexadecimal or binary one the field's bits.
OperandEncoder::Fit OperandEncoder::encodeSigned(const OperandField &field, int32_t value, bool isDecimal) {
    // With 8 bits, decimals run from -128 to 127 and other numbers from 0 to 255. The width has to
    // be 1 to 30, as 2 * half overflows at 31.
    int32_t half = 1 << (field.width - 1);
    int32_t lowest = isDecimal ? -half : 0;
    int32_t highest = isDecimal ? half - 1 : 2 * half - 1;
    if (value < lowest || value > highest)
        return reject(Fit::OutOfRange, Log::ERR_INVALID_SIGNED_OPERAND, static_cast<uint32_t>(half),
                      static_cast<uint32_t>(half - 1), operandOf(field));
    // The mask cuts off the sign bits above the field: -1 in 8 bits becomes 0xFF and leaves the
    // neighbouring fields alone.
    pack(field, static_cast<uint32_t>(value) & maximumOf(field.width));
    return Fit::Yes;
}

// An operand such as I5.2 can serve two fields: IntegerPartRead takes the 5 in front of the dot,
// IntegerElement the 2 behind it.
OperandEncoder::Fit OperandEncoder::encodeRegister(const OperandField &field) {
    char file =
        isIn(field.kind, IntegerRead, IntegerPartWrite) || isIn(field.kind, IntegerElement, IntegerHalfOneHot)
            ? 'I'
            : 'V';
    std::string_view name;
    if (!isRegisterName(name, operandOf(field), platform_) || toUpper(name.front()) != file)
        return rejectName(field, name);
    // Without a dot this is the length of the name, so the substr calls below then take all that
    // is left.
    size_t dot = std::min(name.find('.'), name.size());
    bool takesPart =
        !isIn(field.kind, IntegerRead, IntegerWrite) && !isIn(field.kind, VectorRead, VectorWrite);
    // Kinds for whole registers refuse a dot, and all others need one.
    if (takesPart != (dot < name.size())) {
        if (file == 'I')
            return rejectName(field, name);
        if (isExplaining_)
            report(Log::ERR_NO_VECTOR_ELEMENT(
                instruction_->location(), upperCase(field.kind == VectorWrite ? name : name.substr(0, dot))));
        return Fit::No;
    }
    if (isIn(field.kind, IntegerElement, VectorHalf))
        return encodeSubscript(field, name, name.substr(dot + 1));

    std::string_view number = name.substr(1, dot - 1);
    int32_t value = 0;
    parseDecimalInt32(number, value);
    return encodeRegisterNumber(field, "register", number, name, static_cast<uint32_t>(value));
}

// The field takes what stands behind the register's dot.
OperandEncoder::Fit OperandEncoder::encodeSubscript(const OperandField &field, std::string_view name,
                                                    std::string_view subscript) {
    // Halves are written as 0 or L and 1 or H.
    if (isIn(field.kind, IntegerHalf, IntegerHalfOneHot) || field.kind == VectorHalf) {
        bool isHigh = subscript == "1" || equalsIgnoreCase(subscript, "H");
        if (!isHigh && subscript != "0" && !equalsIgnoreCase(subscript, "L"))
            return rejectHalf(field, name);
        // High is 1 for all three kinds. Low is 0 for IntegerHalf, but 2 for the other two, which
        // have a bit for each half.
        pack(field, isHigh ? 1 : field.kind == IntegerHalf ? 0 : 2);
        return Fit::Yes;
    }
    int32_t element = 0;
    bool isNumber = parseInt32(subscript, element);
    if (field.kind == IntegerElement && (!isNumber || element > 3))
        return rejectName(field, name);
    // The field is a flag: V2.0 gives 1, V2.3 gives 0, and so does a subscript that is no number.
    if (field.kind == VectorElementIsZero)
        element = isNumber && element == 0;
    else if (!isNumber)
        element = -1; // fits no field
    return encodeRegisterNumber(field, "subregister", subscript, name, static_cast<uint32_t>(element));
}

// A wrong half of an integer register is told by every form that meets it: the last one may expect something
// else in its place.
OperandEncoder::Fit OperandEncoder::rejectHalf(const OperandField &field, std::string_view name) {
    if (field.kind == VectorHalf)
        return reject(Fit::Refused, Log::ERR_INVALID_VECTOR_HALF_DESCRIPTOR, upperCase(name));
    // Reported in the silent round, so it is left out when explaining; otherwise the explained
    // form would tell it twice.
    if (!isExplaining_)
        report(Log::ERR_INVALID_IRF_HALF(instruction_->location(), upperCase(name)));
    return rejectName(field, name);
}

// The verdict is No because another form may expect a different kind of operand in this place.
OperandEncoder::Fit OperandEncoder::rejectName(const OperandField &field, std::string_view name) {
    if (isExplaining_)
        report(Log::ERR_REGISTERNAME(instruction_->location(), upperCase(name),
                                     expectedOperandFormat(field.kind)));
    return Fit::No;
}

// A number too large for its field ends the search with Refused: in a field of 5 bits, 31 fits and
// 32 doesn't. The element -1 from encodeSubscript arrives as the largest uint32_t and fails here
// too.
OperandEncoder::Fit OperandEncoder::encodeRegisterNumber(const OperandField &field, std::string_view what,
                                                         std::string_view number, std::string_view name,
                                                         uint32_t value) {
    if (value > maximumOf(field.width)) {
        if (isExplaining_)
            report(Log::ERR_REGISTERNAME_VALUE(instruction_->location(), what, upperCase(number),
                                               upperCase(name), maximumOf(field.width)));
        return Fit::Refused;
    }
    pack(field, value);
    return Fit::Yes;
}

OperandEncoder::Fit OperandEncoder::encodeKeyword(const OperandField &field) {
    std::string_view operand = operandOf(field);
    std::optional<uint32_t> value;
    switch (field.kind) {
    case ScalarAccumulator:
        value = parseAccumulator(operand, "S_ACC");
        break;
    case VectorAccumulator:
        value = parseAccumulator(operand, "V_ACC");
        break;
    case Window:
        value = parseMemoryWindow(operand);
        break;
    case FloatConstant:
        value = parseFloatConstant(operand);
        break;
    case Condition:
        value = parsePeuCondition(operand);
        break;
    case SpecialRegister:
        value = parseTrfRegister(operand, platform_.specialRegisterNames);
        break;
    case Slots:
        value = parseSlotsLiteral(operand);
        break;
    // The kinds left over are the bracket patterns, from Combine to Lanes2.
    default:
        value = parseLanePattern(operand, field.kind);
    }
    if (!value) {
        if (isExplaining_)
            reportKeyword(field.kind, operand);
        return Fit::No;
    }
    // Conditions and slot sets are cut to the field's width, so their upper bits are lost in a
    // narrow field: of NEQ, which is 14, 3 bits would keep 6. The other values are packed as
    // parsed.
    pack(field, field.kind == Condition || field.kind == Slots ? *value & maximumOf(field.width) : *value);
    return Fit::Yes;
}

void OperandEncoder::reportKeyword(FieldKind kind, std::string_view operand) {
    const SourceLocation location = instruction_->location();
    std::string upper = upperCase(operand);
    switch (kind) {
    case ScalarAccumulator:
    case VectorAccumulator:
        return report(Log::ERR_INVALID_INPUT_PARAMETER(location, upper));
    case Window:
        return report(Log::ERR_INVALID_MEMORY_SEGMENT_PARAMETER(location, upper));
    case FloatConstant:
        // Quoted as written, not in capitals, because case matters in float constants.
        return report(Log::ERR_INVALID_FLOATING_POINT_MAPPING(location, operand));
    case Condition:
        return report(Log::ERR_INVALID_PEU_MASK(location, upper));
    case SpecialRegister:
        return report(Log::ERR_INVALID_TRF_PARAMETER(location, upper));
    case Slots:
        return report(Log::ERR_INVALID_SLOTS_LITERAL_PARAMETER(location, upper));
    case Combine:
        return report(Log::ERR_INVALID_CMB_PARAMETER(location, upper));
    case Signs1:
    case Signs2:
    case Signs4:
    case Signs8:
        return report(Log::ERR_INVALID_VSIGN_PARAMETER(location, upper));
    case LaneOperations2:
    case LaneOperations4:
        return report(Log::ERR_INVALID_SWZ_OPERATION_PARAMETER(location, upper));
    case Octal8:
        return report(Log::ERR_INVALID_ISWZ8_PARAMETER(location, upper));
    default:
        return report(Log::ERR_INVALID_SWZ_PARAMETER(location, upper));
    }
}

OperandEncoder::Fit OperandEncoder::checkOperandCount(size_t used) {
    if (used == instruction_->operands.count())
        return Fit::Yes;
    // The counts differ, so there are operands where the form takes none. With any other count a
    // later form may still match, and the verdict is No.
    if (used == 0)
        return reject(Fit::Refused, Log::ERR_OPERATION_NO_PARAMETER);
    return reject(Fit::No, Log::ERR_INCORRECT_NUMBER_PARAMETERS, used);
}

// A few forms have more bits than their unit's slot in the bundle. That is harmless until an element number
// needs the highest ones.
OperandEncoder::Fit OperandEncoder::checkSlotWidth(const OperandField &highest, int slotBits) {
    // The form's first field has to be its highest for this to work. With a field at bit 28 and a
    // slot of 30 bits, 2 bits remain and the message names 3 as the largest number.
    OperandField remaining = highest;
    remaining.width = static_cast<uint8_t>(std::max(slotBits - highest.position, 0));
    const std::string_view name = operandOf(highest);
    // Without a dot, npos + 1 wraps to 0 and the whole name is quoted.
    const std::string_view number = name.substr(name.find('.') + 1);
    // The full field's maximum is passed in place of the real number: it exceeds what the narrowed
    // field holds, so the call refuses and reports the smaller limit.
    return encodeRegisterNumber(remaining, "subregister", number, name, maximumOf(highest.width));
}
