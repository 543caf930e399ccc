// The records of an ELF32 file, exactly as written, at any address. Little-endian, like the machines this
// runs on.
#pragma once

#include <bit>
#include <cstdint>

static_assert(std::endian::native == std::endian::little);

struct [[gnu::packed]] ElfHeader {
    uint8_t identification[16] = {0x7F, 'E', 'L', 'F', 1, 1, 1}; // 32 bits, little-endian, version 1
    uint16_t type = 1;                                           // relocatable
    uint16_t machine = 0;
    uint32_t version = 1;
    uint32_t entry = 0;
    uint32_t programHeaderOffset = 0;
    uint32_t sectionHeaderOffset = 0;
    uint32_t flags = 0;
    uint16_t headerSize = 52;
    uint16_t programHeaderSize = 0;
    uint16_t programHeaderCount = 0;
    uint16_t sectionHeaderSize = 40;
    uint16_t sectionCount = 0;
    uint16_t sectionNamesIndex = 0;
};
static_assert(sizeof(ElfHeader) == 52);

struct [[gnu::packed]] ElfSectionHeader {
    uint32_t nameOffset = 0;
    uint32_t type = 0;
    uint32_t flags = 0;
    uint32_t address = 0;
    uint32_t fileOffset = 0;
    uint32_t size = 0;
    uint32_t link = 0;
    uint32_t info = 0;
    uint32_t alignment = 0;
    uint32_t entrySize = 0;
};
static_assert(sizeof(ElfSectionHeader) == 40);

struct [[gnu::packed]] ElfRelocation {
    uint32_t offset = 0;
    uint32_t info = 0; // symbol index << 8 | type
    int32_t addend = 0;
};
static_assert(sizeof(ElfRelocation) == 12);
