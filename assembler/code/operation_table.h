// The instructions that a source uses. Each is looked up in the tables of the chip once, however often it
// stands in the source.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/code/parsed_instruction.h"
#include "assembler/text/string_map.h"

#include <array>
#include <cstring>
#include <string_view>

class AnalyzerTable;

class OperationTable {
public:
    // The analyzer table is null if the run has none.
    OperationTable(const AsmPlatform &platform, const ChipVersion &chip, const AnalyzerTable *timings)
        : platform_(platform), chip_(chip), timings_(timings) {}

    // The operation of a mnemonic in any case; null if the chip has none of that name. It stays where it is.
    const Operation *find(std::string_view mnemonic) {
        Recent &recent = recent_[slotOf(mnemonic)];
        if (recent.mnemonic != mnemonic)
            recent = lookUp(mnemonic);
        return recent.operation;
    }
    // Whether the chip has an instruction of exactly that name.
    bool isMnemonic(std::string_view name) const;

private:
    // A mnemonic as some line had it.
    struct Recent {
        std::string_view mnemonic;
        const Operation *operation = nullptr;
    };
    // Takes the unit's last letter, what follows it, and the end: there mnemonics differ most.
    static size_t slotOf(std::string_view mnemonic) {
        uint32_t start = 0;
        uint32_t end = 0;
        if (mnemonic.size() < 7)
            return mnemonic.size();
        std::memcpy(&start, mnemonic.data() + 3, sizeof start);
        std::memcpy(&end, mnemonic.data() + mnemonic.size() - sizeof end, sizeof end);
        return (start * 0x9E3779B1u ^ end * 0x85EBCA77u) >> 24;
    }
    Recent lookUp(std::string_view mnemonic);
    bool describe(std::string_view mnemonic, Operation &operation) const;
    EncodingForm prepare(tables::InstructionForm form, FunctionalUnit unit) const;

    const AsmPlatform &platform_;
    const ChipVersion &chip_;
    const AnalyzerTable *timings_;
    StringMap<Operation> operations_; // by the mnemonic as written
    std::array<Recent, 256> recent_;
};
