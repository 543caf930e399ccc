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

    Fit tryForm(const EncodingForm &form);
    Fit encodeField(const OperandField &field);
    Fit encodeImmediate(const OperandField &field);
    Fit encodeSymbol(const OperandField &field);
    Fit encodeNumber(const OperandField &field, int32_t value, bool isDecimal);
    Fit encodeSigned(const OperandField &field, int32_t value, bool isDecimal);
    Fit encodeRegister(const OperandField &field);
    Fit encodeSubscript(const OperandField &field, std::string_view name, std::string_view subscript);
    Fit rejectHalf(const OperandField &field, std::string_view name);
    Fit rejectName(const OperandField &field, std::string_view name);
    Fit encodeRegisterNumber(const OperandField &field, std::string_view what, std::string_view number,
                             std::string_view name, uint32_t value);
    Fit encodeKeyword(const OperandField &field);
    void reportKeyword(tables::FieldKind kind, std::string_view operand);
    Fit checkOperandCount(size_t used);
    Fit checkSlotWidth(const OperandField &highest, int slotBits);

    std::string_view operandOf(const OperandField &field) const {
        return instruction_->operands[field.operand].text();
    }
    void pack(const OperandField &field, uint64_t bits) { encoded_->word |= bits << field.position; }
    void report(const Log::LogMessage &message) { log_.report(message); }
    // Returns the fit, and says why if that is asked.
    template <typename Message, typename... Values>
    Fit reject(Fit fit, const Message &message, Values... values) {
        if (isExplaining_)
            report(message(instruction_->location(), values...));
        return fit;
    }

    Log::LogContext &log_;
    const AsmPlatform &platform_;

    // Of the form that is being tried.
    const ParsedInstruction *instruction_ = nullptr;
    EncodedInstruction *encoded_ = nullptr;
    bool isExplaining_ = false; // this form won't fit: report why
};
