// What the assembler has to know about an instruction-set generation.
#pragma once

#include "assembler/chips/chip_version.h"
#include "assembler/chips/special_registers.h"
#include "assembler/tables/forms.h"
#include "assembler/tables/functional_units.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

// Three widths in bits for each functional unit: those of its instructions with size codes 1, 2 and 3.
using SlotWidthTable = std::array<int32_t, 3 * FunctionalUnitCount>;

// The most delay slots that a run can ask for.
inline constexpr int32_t MaximumDelaySlots = 11;

// The target as the ELF header tells it.
enum class ElfMachine : uint16_t { Sparc = 2, Arm = 40, RiscV = 243 };

struct AsmPlatform {
    // The forms of the instructions, for tables::findForms.
    tables::FormTableId forms;
    const SlotWidthTable &slotWidths;
    RegisterNameTable specialRegisterNames;

    // The word of a NOP that the assembler puts in by itself.
    uint32_t nopEncoding = 7;
    ElfMachine elfMachine = ElfMachine::Sparc;

    int32_t maxRegisterNumber = 31;
    int32_t cfiRegisterLimit = 31; // a vector register's number in frame information lies so much higher
    int32_t maxElementIndex = 15;
    int32_t delaySlots = 6; // behind a branch
    // The first generation never aligns a label by a bundle of more than 31 bytes, nor by one that starts at
    // byte 14 or 15 of a 16-byte unit.
    bool firstGenerationAlignmentRules = false;
};

AsmPlatform makePlatform(const ChipVersion &chip, std::optional<int32_t> delaySlots = {});

// Whether the text up to its first blank or comma, which registerText receives, names a register of the
// platform or a part of one: I3, v3.L, V3.15.
bool isRegisterName(std::string_view &registerText, std::string_view text, const AsmPlatform &platform);
