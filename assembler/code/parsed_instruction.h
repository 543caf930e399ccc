// One instruction of a code line, from its text to its word.
#pragma once

#include "assembler/object/object_file.h"
#include "assembler/tables/forms.h"
#include "assembler/tables/functional_units.h"
#include "assembler/text/operands.h"
#include "assembler/text/source_line.h"

#include <cstdint>
#include <string_view>
#include <vector>

// The place of an operand in an instruction word.
struct OperandField {
    tables::FieldKind kind;
    uint8_t operand; // which one
    uint8_t width;   // in bits
    uint8_t position;
    // Operands of this kind with a value below the limit go into the field as they are: nearly all do.
    Operand::Kind plainKind = Operand::Other;
    uint32_t plainLimit = 0;
};

// A form of an instruction, made ready for encoding many.
struct EncodingForm {
    uint64_t constantBits;
    std::vector<OperandField> fields; // from the most significant on; messages follow this order
    size_t operandCount;              // without a label, which can be left out
    int slotBits;                     // of the word that its unit's place in a bundle has room for
    bool readsVectorRegister;
};

// What a mnemonic says, whatever the operands.
struct Operation {
    std::string_view mnemonic; // upper case
    std::vector<EncodingForm> forms;
    FunctionalUnit unit = FunctionalUnitCount;
    uint64_t classFlags = 0;           // tables::ClassFlags
    int32_t analyzerIndex = -1;        // in the AnalyzerTable
    uint32_t latency = 0;              // cycles until its results, or its target, are there
    bool takesSymbols = false;         // an immediate may be a symbol
    RelocationKind symbolRelocation{}; // how it is then relocated
    bool endsAtLabel = false;          // its branch-size field is for a label, not for delay slots
    FunctionalUnit swizzledUnit = FunctionalUnitCount; // whose vector operands it rearranges
    bool isUnsupported = false;                        // by the chip, though it has a form
    bool lacksTiming = false;                          // although the run has an analyzer
};

// A bit field of an instruction word.
struct WordField {
    uint8_t position = 0;
    uint8_t width = 0; // 0: there is no such field
};

// An instruction word, and what has to be filled in once its place is known.
struct EncodedInstruction {
    uint64_t word = 0;
    WordField symbolField{};
    std::string_view symbol{};
    WordField branchSizeField{};
    std::string_view label{}; // whose distance the branch-size field takes instead
    bool readsVectorRegister = false;
};

struct ParsedInstruction {
    ParsedInstruction(const Operation &operation, const SourceLine &source, std::string_view operandText)
        : operation(&operation), source(source), operandText(operandText), operands(operandText) {}

    const Operation *operation;
    SourceLine source; // its own text
    std::string_view operandText;
    Operands operands;
    EncodedInstruction encoded;

    SourceLocation location() const { return source.location(); }
};

// The lanes that an instruction of these classes touches, as far as its operands tell.
uint16_t laneMaskOf(uint64_t classFlags, const Operands &operands);
