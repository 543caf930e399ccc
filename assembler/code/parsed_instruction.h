// One instruction of a code line, from its text to its word.
#pragma once

#include "assembler/chips/functional_units.h"
#include "assembler/code/class_flags.h"
#include "assembler/object/object_file.h"
#include "assembler/tables/forms.h"
#include "assembler/text/source_line.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// A field of an instruction form that depends on the operands.
struct OperandField {
    tables::FieldKind kind;
    uint8_t width;
    uint8_t position; // of its lowest bit in the word
    uint8_t operand;  // its index
};

// One way to encode an instruction.
struct OperationForm {
    uint64_t constantBits = 0;
    int width = 0;
    std::vector<OperandField> fields; // from the highest down
};

// What a mnemonic says, whatever the operands.
struct Operation {
    std::string_view mnemonic;                 // upper case
    std::vector<OperationForm> forms;          // in the order in which they are tried
    FunctionalUnit unit = FunctionalUnitCount; // that if the mnemonic names none
    uint64_t classFlags = 0;                   // ClassFlags
    int32_t analyzerIndex = -1;                // in the AnalyzerTable
    uint32_t latency = 0;                      // cycles until its results are ready
    bool takesSymbols = false;                 // an immediate may be a symbol
    RelocationKind symbolRelocation{};         // how it is then relocated
    bool endsAtLabel = false;                  // its branch-size field is for a label, not for delay slots
    FunctionalUnit swizzledUnit = FunctionalUnitCount; // whose vector operands it rearranges
    bool isUnsupported = false;                        // by the chip, though it has a form
    bool lacksTiming = false;                          // although the run has an analyzer
};

// The texts between the blanks and commas behind the mnemonic. Further ones than any form takes are only
// counted.
class Operands {
public:
    static constexpr size_t Capacity = 8;

    Operands() = default;
    explicit Operands(std::string_view text);

    size_t count() const { return count_; }
    // Empty if there is none.
    std::string_view operator[](size_t index) const { return index < Capacity ? texts_[index] : ""; }
    std::span<const std::string_view> texts() const { return {texts_.data(), std::min(count_, Capacity)}; }

private:
    std::array<std::string_view, Capacity> texts_;
    size_t count_ = 0;
};

// A bit field of an instruction word.
struct WordField {
    uint8_t position = 0;
    uint8_t width = 0; // 0: there is no such field
};

// An instruction word, and what has to be filled in once its place is known.
struct EncodedInstruction {
    uint64_t word = 0;
    WordField symbolField;
    std::string_view symbol;
    WordField branchSizeField;
    std::string_view label; // whose distance the branch-size field takes instead
    bool readsVectorRegister = false;
};

struct ParsedInstruction {
    const Operation *operation;
    SourceLine source; // its own text
    std::string_view operandText;
    Operands operands;
    uint16_t laneMask = 0xFFFF;
    EncodedInstruction encoded{};

    SourceLocation location() const { return source.location(); }
};
