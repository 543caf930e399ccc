/*
 * Checks an ELF32 file once, then reads its section headers and names in place without copying
 * them. OpenElfImage tests offsets and sizes against the length, which the view doesn't keep, so
 * the lookups afterwards compare only an index with the section count. They therefore rely on a
 * view that OpenElfImage has accepted.
 */
#include "zqvfcl/ElfImage.h"

#include <cstring>
#include <iostream>

namespace {

constexpr uint8_t elf32Start[5] = {0x7F, 'E', 'L', 'F', 1};

const ElfHeader &headerOf(const ElfImage &image) {
    return *reinterpret_cast<const ElfHeader *>(image.image);
}

// The sum is taken in 64 bits, so 32-bit values from the file can't wrap: 0xFFFFFFF0 + 0x20 gives
// 0x100000010, not 0x10. An empty range may start at the very end.
bool liesInside(uint64_t offset, uint64_t size, uint64_t length) {
    return offset + size <= length;
}

bool areHeadersInside(const ElfImage &image, size_t length) {
    const ElfHeader &header = headerOf(image);
    return liesInside(header.sectionHeaderOffset, header.sectionCount * sizeof(ElfSectionHeader), length);
}

// A name ends inside its table.
bool hasWholeName(const ElfImage &image, const ElfSectionHeader &section) {
    // The first test also keeps the length given to memchr from wrapping below zero.
    return section.nameOffset < image.namesSize &&
           std::memchr(image.names + section.nameOffset, 0, image.namesSize - section.nameOffset);
}

} // namespace

std::unique_ptr<const ElfImage> OpenElfImage(const void *bytes, size_t length) {
    if (!bytes || length < sizeof(ElfHeader))
        return nullptr;
    ElfImage image{static_cast<const uint8_t *>(bytes), nullptr, 0};
    const ElfHeader &header = headerOf(image);
    if (std::memcmp(header.identification, elf32Start, sizeof elf32Start) != 0 ||
        !areHeadersInside(image, length))
        return nullptr;

    // An index outside the table, or an empty section, leaves the names null; the file is still
    // accepted.
    const ElfSectionHeader *names = GetElfSectionHeader(image, header.sectionNamesIndex);
    if (names && names->size != 0) {
        if (!liesInside(names->fileOffset, names->size, length))
            return nullptr;
        image.names = reinterpret_cast<const char *>(image.image + names->fileOffset);
        image.namesSize = names->size;
    }
    for (uint32_t i = 0; i < header.sectionCount; ++i) {
        const ElfSectionHeader &section = *GetElfSectionHeader(image, i);
        if (section.type != elfNoBits && !liesInside(section.fileOffset, section.size, length))
            return nullptr;
        if (image.names && !hasWholeName(image, section))
            return nullptr;
    }
    return std::make_unique<const ElfImage>(image);
}

const ElfSectionHeader *GetElfSectionHeader(const ElfImage &image, uint32_t index) {
    const ElfHeader &header = headerOf(image);
    if (index >= header.sectionCount)
        return nullptr;
    return reinterpret_cast<const ElfSectionHeader *>(image.image + header.sectionHeaderOffset) + index;
}

const char *GetElfSectionName(const ElfImage &image, uint32_t index) {
    const ElfSectionHeader *section = GetElfSectionHeader(image, index);
    return section && image.names ? image.names + section->nameOffset : nullptr;
}

const ElfSectionHeader *FindElfSection(const char *name, const ElfImage &image) {
    // The null for an index past the end stops the loop. Without a table of names nothing matches,
    // and the search ends in the message below.
    for (uint32_t i = 0; const ElfSectionHeader *section = GetElfSectionHeader(image, i); ++i) {
        const char *found = GetElfSectionName(image, i);
        if (found && std::strcmp(found, name) == 0)
            return section;
    }
    std::cerr << "Couldn't find section:" << name << std::endl;
    return nullptr;
}
