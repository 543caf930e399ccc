// A small ELF32 file, and the places that a test may want to spoil.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct ElfSection {
    std::string name;
    std::string bytes;
    uint32_t type = 1;
    uint32_t size = 0; // of a section without bytes in the file
};

struct ElfFile {
    std::string bytes;
    // Offset of the section headers: the first is the null section's, the last the name table's.
    uint32_t headers;

    uint32_t &field(uint32_t section, uint32_t offset) {
        return reinterpret_cast<uint32_t &>(bytes[headers + 40 * section + offset]);
    }
};

ElfFile buildElf(const std::vector<ElfSection> &sections);
