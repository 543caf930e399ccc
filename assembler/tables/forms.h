// The instruction set as data: every way to encode every instruction of a chip. The arrays behind this header
// are made by the build from the text files in this folder.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace tables {

// What a bit field of an instruction word holds, and so which operands it accepts. The text after each name
// is the kind's notation in the data files. Kinds that are alike stand together, in an order that the encoder
// relies on.
enum class FieldKind : uint8_t {
    Constant,            // D
    Zeros,               // X
    BranchSize,          // BS
    Unsigned,            // 0x
    UnsignedLessOne,     // 0xi
    UnsignedLog2,        // 0xl
    UnsignedPositive,    // 0xp
    Signed,              // 0X
    SignedBy2,           // 0X2
    SignedBy4,           // 0X4
    SignedBy8,           // 0X8
    SignedBy16,          // 0X16
    SignedBy32,          // 0X32
    IntegerRead,         // IR
    IntegerWrite,        // IW
    IntegerPartRead,     // IRR
    IntegerPartWrite,    // IRW
    VectorRead,          // VR
    VectorWrite,         // VW
    VectorPartRead,      // VRR
    VectorPartWrite,     // VRW
    IntegerElement,      // IE
    IntegerHalf,         // IH
    IntegerHalfOneHot,   // IHL
    VectorElement,       // VE
    VectorElementIsZero, // VEI
    VectorHalf,          // VH
    ScalarAccumulator,   // As
    VectorAccumulator,   // Av
    Window,              // E
    FloatConstant,       // F
    Condition,           // P
    SpecialRegister,     // T
    Slots,               // S
    Combine,             // C
    SwizzleOrConstant,   // M
    Signs1,              // N1
    Signs2,              // N2
    Signs4,              // N4
    Signs8,              // N8
    LaneOperations2,     // O2
    LaneOperations4,     // O4
    Octal4,              // U
    Octal8,              // Z
    Lanes4,              // W
    Lanes2,              // W2
};

struct EncodingField {
    FieldKind kind;
    uint8_t width; // in bits; 0 is valid and adds none
    // Constant: the bits. BranchSize and every kind that reads an operand: the operand's index.
    uint32_t value;
};

// One way to encode one mnemonic: the word's fields from the most significant bit down. A handle to constant
// data, as cheap to copy as a number.
class InstructionForm {
public:
    constexpr explicit InstructionForm(uint16_t number) : number_(number) {}

    std::string_view mnemonic() const;
    size_t fieldCount() const;
    EncodingField field(size_t index) const;
    int width() const; // of the whole word, in bits

private:
    uint16_t number_;
};

enum class FormTableId : uint8_t {
    Kalmira2,
    KT7x8x,
    CV6130xx,
    CV6130xx_nn,
    CV6470xx,
    CV6470xx_nn,
    CV8120xx,
    CV9240xx,
};

// All forms of a platform in the order of their mnemonics.
std::span<const InstructionForm> forms(FormTableId table);

// The forms of a mnemonic (upper case), in the order in which they are to be tried; empty if the chip doesn't
// know it.
std::span<const InstructionForm> findForms(FormTableId table, std::string_view mnemonic);

bool hasMnemonic(FormTableId table, std::string_view mnemonic);

} // namespace tables
