// Packs an instruction's operands into its word. A mnemonic can have several forms, for example one with a
// register and one with a number at the same place; the first that takes the operands as they are written is used.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/code/parsed_instruction.h"
#include "assembler/messages/log_context.h"

class OperandEncoder {
public:
    OperandEncoder(Log::LogContext &log, const AsmPlatform &platform) : log_(log), platform_(platform) {}

    // Fills in instruction.encoded. If no form takes the operands, says why and returns false.
    bool encode(ParsedInstruction &instruction);

private:
    enum class Fit {
        Yes,
        No,         // the operand is for another form
        OutOfRange, // the same, but a number too large for its field is what the user has to know
        Refused,    // an operand that no form can take
    };

    Fit tryForm(tables::InstructionForm form);
    Fit encodeField(const tables::EncodingField &field);
    Fit encodeImmediate(const tables::EncodingField &field);
    Fit encodeSymbol(const tables::EncodingField &field, std::string_view operand);
    Fit encodeNumber(const tables::EncodingField &field, int32_t value, bool isDecimal);
    Fit encodeRegister(const tables::EncodingField &field);
    Fit encodeSubscript(const tables::EncodingField &field, std::string_view name, std::string_view subscript);
    Fit encodeKeyword(const tables::EncodingField &field);
    Fit encodeBranchSize(const tables::EncodingField &field);
    Fit checkOperandCount();
    Fit checkSlotWidth(const tables::EncodingField &highest);

    void pack(const tables::EncodingField &field, uint64_t bits);
    // Reports the message, which `make` builds, if this attempt is there to tell the user what is wrong.
    template <typename Make>
    Fit reject(Fit result, Make make);

    Log::LogContext &log_;
    const AsmPlatform &platform_;

    // Of the attempt that runs.
    const ParsedInstruction *instruction_ = nullptr;
    EncodedInstruction encoded_;
    size_t operandsUsed_ = 0;
    bool isExplaining_ = false;
};
