// The instructions that a source uses. Each is looked up in the tables of the chip once, however often it
// stands in the source.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/code/parsed_instruction.h"
#include "assembler/text/string_map.h"

#include <string_view>

class AnalyzerTable;

class OperationTable {
public:
    // The analyzer table is null if the run has none.
    OperationTable(const AsmPlatform &platform, const ChipVersion &chip, const AnalyzerTable *timings)
        : platform_(platform), chip_(chip), timings_(timings) {}

    // The operation of a mnemonic in any case; null if the chip has none of that name. It stays where it is.
    const Operation *find(std::string_view mnemonic);

private:
    bool describe(std::string_view mnemonic, Operation &operation) const;

    const AsmPlatform &platform_;
    const ChipVersion &chip_;
    const AnalyzerTable *timings_;
    StringMap<Operation> operations_; // by the mnemonic as written
};
