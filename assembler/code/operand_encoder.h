// Packs an instruction's operands into its word. A mnemonic can have several forms, for example one with a
// register and one with a number in the same place; the first that takes the operands as written is used.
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
        No,         // another form may take the operand
        OutOfRange, // the same, but if none does, this is what the user has to know
        Refused,    // no form can take the operand
    };

    Fit tryForm(tables::InstructionForm form);
    Fit encodeField(const tables::EncodingField &field);
    Fit encodeImmediate(const tables::EncodingField &field);
    Fit encodeSymbol(const tables::EncodingField &field);
    Fit encodeNumber(const tables::EncodingField &field, int32_t value, bool isDecimal);
    Fit encodeSigned(const tables::EncodingField &field, int32_t value, bool isDecimal);
    Fit encodeRegister(const tables::EncodingField &field);
    Fit encodeSubscript(const tables::EncodingField &field, std::string_view name,
                        std::string_view subscript);
    Fit rejectHalf(const tables::EncodingField &field, std::string_view name);
    Fit encodeRegisterNumber(const tables::EncodingField &field, std::string_view what,
                             std::string_view number, std::string_view name, uint32_t value);
    Fit encodeKeyword(const tables::EncodingField &field);
    void reportKeyword(tables::FieldKind kind, std::string_view operand);
    void encodeBranchSize(const tables::EncodingField &field);
    Fit checkOperandCount();
    Fit checkSlotWidth(const tables::EncodingField &highest);

    std::string_view operandOf(const tables::EncodingField &field) const {
        return instruction_->operands[field.value];
    }
    void pack(const tables::EncodingField &field, uint64_t bits);
    void report(const Log::LogMessage &message) { log_.report(message); }

    Log::LogContext &log_;
    const AsmPlatform &platform_;

    // Of the form that is being tried.
    const ParsedInstruction *instruction_ = nullptr;
    EncodedInstruction encoded_;
    int width_ = 0; // bits packed so far
    size_t operandsUsed_ = 0;
    bool isExplaining_ = false; // this form won't fit: report why
};
