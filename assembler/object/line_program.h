// Which line of source an address comes from, in DWARF's encoding.
#pragma once

#include "assembler/object/object_file.h"

#include <cstdint>
#include <vector>

// Appends the DWARF line number program that the rows make, which section of the object holds it, and the
// relocations of its addresses.
void appendLineProgram(ObjectFile &object, uint32_t debugLineSection, const std::vector<LineRow> &rows);

// What the program's encoding takes for granted; its header has to say the same.
struct LineProgramFormat {
    static constexpr int LineBase = -5;
    static constexpr int LineRange = 14;
    static constexpr int OpcodeBase = 13;
};
