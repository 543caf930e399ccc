// Turns the timings of a mnemonic into those of one instruction: the variant that its operands ask for, and
// the resources that they name.
#pragma once

#include "assembler/analyzer/analyzer_table.h"
#include "assembler/analyzer/resource_registry.h"
#include "assembler/text/operands.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

struct ResolvedInstruction {
    int32_t entryIndex = 0;
    uint64_t flags = 0; // of the entry
    std::vector<tables::ResourceUse> uses;
    uint8_t writtenElement = 0;  // the bytes of the first operand if that is a vector element
    bool hasOpenUse = false;     // one without an operand; it begins with a negative resource
    bool isUnresolved = false;   // because the operands fit no format
    bool changesTheLoop = false; // what runs next can't be told from the order of the code
};

class InstructionResolver {
public:
    InstructionResolver(const ChipVersion &chip, const AnalyzerTable &table, const ResourceRegistry &registry)
        : chip_(chip), table_(table), registry_(registry) {}

    // The index is that of the mnemonic's first entry. An accumulator that the instruction in the cycle
    // before wrote is ready later for some.
    void resolve(int32_t entryIndex, std::span<const Operand> operands, bool followsAccumulation,
                 ResolvedInstruction &result) const;

private:
    struct NamedResource {
        int32_t id;
        char letter; // in formats of operands
        char digit;  // the same, but that of a small number's value
    };

    NamedResource operandResource(const Operand &operand, const TimedMnemonic &timed, size_t index) const;
    int32_t elementId(std::string_view text, const TimedMnemonic &timed, size_t index) const;
    static size_t chooseVariant(std::span<const NamedResource> operands,
                                std::span<const TimedVariant> variants, const TimedVariant *&chosen);
    int32_t partsOf(char letter, const TimedMnemonic &timed, const TimedVariant &variant, size_t index) const;
    void bindRegister(tables::ResourceUse &use, int32_t resource, int32_t parts) const;
    bool bindNamed(std::span<const Operand> operands, size_t index, ResolvedInstruction &result) const;
    void bindRun(std::span<const Operand> operands, tables::ResourceUse &use) const;

    const ChipVersion &chip_;
    const AnalyzerTable &table_;
    const ResourceRegistry &registry_;
};
