// What the assembler has to know about an instruction-set generation.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/chips/functional_units.h"
#include "assembler/chips/special_registers.h"
#include "assembler/tables/forms.h"

#include <array>
#include <cstdint>
#include <optional>

// Three widths in bits for each functional unit: those of its instructions with size codes 1, 2 and 3.
using SlotWidthTable = std::array<int32_t, 3 * FunctionalUnitCount>;

// The most delay slots that a run can ask for.
inline constexpr int32_t MaximumDelaySlots = 11;

struct AsmPlatform {
    // The forms of the instructions, for tables::findForms.
    tables::FormTableId forms;
    const SlotWidthTable &slotWidths;
    RegisterNameTable specialRegisterNames;

    // The word of a NOP that the assembler puts in by itself.
    uint32_t nopEncoding = 7;
    uint16_t elfMachine = 2;

    int32_t maxRegisterNumber = 31;
    int32_t cfiRegisterLimit = 31; // a vector register's number in frame information lies so much higher
    int32_t maxElementIndex = 15;
    int32_t delaySlots = 6; // behind a branch
    // The first generation never aligns a label by a bundle of more than 31 bytes, nor by one that starts at
    // byte 14 or 15 of a 16-byte unit.
    bool firstGenerationAlignmentRules = false;
};

AsmPlatform makePlatform(const ChipVersion &chip, std::optional<int32_t> delaySlots = {});
