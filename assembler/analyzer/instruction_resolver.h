// Turns the timings of a mnemonic into those of one instruction: the variant that its operands ask for, and
// the resources that they name.
#pragma once

#include "assembler/analyzer/analyzer_table.h"
#include "assembler/analyzer/resource_registry.h"

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

struct ResolvedInstruction {
    int32_t entryIndex = 0;
    std::vector<tables::ResourceUse> uses;
    bool isUnresolved = false;   // operands that fit no format left uses open
    bool changesTheLoop = false; // what runs next can't be told from the order of the code
};

class InstructionResolver {
public:
    InstructionResolver(const ChipVersion &chip, const AnalyzerTable &table, const ResourceRegistry &registry)
        : chip_(chip), table_(table), registry_(registry) {}

    // The index is that of the mnemonic's first entry. An accumulator that the instruction in the cycle
    // before wrote is ready later for some.
    void resolve(int32_t entryIndex, std::span<const std::string_view> operands, bool followsAccumulation,
                 ResolvedInstruction &result) const;

private:
    static constexpr size_t MaximumOperands = 8;
    struct Operand {
        int32_t resource;
        char letter; // in formats of operands
        char digit;  // the same, but that of a small number's value
    };
    using Operands = std::array<Operand, MaximumOperands>;

    Operand classify(std::string_view text, std::string_view mnemonic, size_t index) const;
    int32_t registerId(std::string_view text, std::string_view mnemonic, size_t index) const;
    size_t chooseEntry(std::span<const Operand> operands, int32_t &entryIndex) const;
    void bindRegister(tables::ResourceUse &use, int32_t resource) const;
    bool bindNamed(std::span<const std::string_view> operands, size_t index,
                   ResolvedInstruction &result) const;
    void bindRun(std::span<const std::string_view> operands, tables::ResourceUse &use) const;

    const ChipVersion &chip_;
    const AnalyzerTable &table_;
    const ResourceRegistry &registry_;
};
