// Reads the ELF image that the linker gives. It comes from outside, so it is checked.
#pragma once

#include "Source/common/elf32.h"

#include <cstddef>
#include <cstdint>
#include <memory>

constexpr uint32_t elfNoBits = 8;

// A view of an ELF32 little-endian file whose section headers were checked.
struct ElfImage {
    const uint8_t *image;
    const char *names; // the table of section names, or null
    uint32_t namesSize;
};

// Null when the bytes aren't an ELF32 file, or when a section's header, name or bytes lie outside them; the
// bytes of a no-bits section aren't in the file. What is passed has to outlive the result.
std::unique_ptr<const ElfImage> OpenElfImage(const void *bytes, size_t length);

// Null when there is no section of that index.
const ElfSectionHeader *GetElfSectionHeader(const ElfImage &image, uint32_t index);

// Null when there is no section of that index, or no table of names.
const char *GetElfSectionName(const ElfImage &image, uint32_t index);

// The first section of that name. Without one it says so on the standard error stream and returns null.
const ElfSectionHeader *FindElfSection(const char *name, const ElfImage &image);
