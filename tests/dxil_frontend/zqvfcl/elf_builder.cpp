#include "elf_builder.h"

ElfFile buildElf(const std::vector<ElfSection> &sections) {
    std::string bytes = std::string("\x7F"
                                    "ELF\1\1\1",
                                    7);
    bytes.resize(52);
    std::string names(1, '\0');
    std::vector<uint32_t> headers(10);
    const auto add = [&](const ElfSection &section) {
        const uint32_t size =
            section.bytes.empty() ? section.size : static_cast<uint32_t>(section.bytes.size());
        const uint32_t fields[10] = {static_cast<uint32_t>(names.size()), section.type, 0, 0,
                                     static_cast<uint32_t>(bytes.size()), size};
        headers.insert(headers.end(), fields, fields + 10);
        names += section.name + '\0';
        bytes += section.bytes;
    };
    for (const ElfSection &section : sections)
        add(section);
    const std::string nameOfNames = ".shstrtab";
    add({nameOfNames, names + nameOfNames + '\0', 3});

    bytes.resize((bytes.size() + 3) / 4 * 4);
    const uint32_t headersOffset = static_cast<uint32_t>(bytes.size());
    bytes.append(reinterpret_cast<const char *>(headers.data()), headers.size() * 4);
    const uint16_t count = static_cast<uint16_t>(headers.size() / 10);
    reinterpret_cast<uint32_t &>(bytes[32]) = headersOffset;
    reinterpret_cast<uint16_t &>(bytes[46]) = 40;
    reinterpret_cast<uint16_t &>(bytes[48]) = count;
    reinterpret_cast<uint16_t &>(bytes[50]) = count - 1;
    return {bytes, headersOffset};
}
