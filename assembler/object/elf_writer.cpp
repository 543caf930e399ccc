#include "assembler/object/elf_writer.h"

#include "assembler/object/dwarf.h"
#include "assembler/object/label_expressions.h"
#include "Source/common/elf32.h"

#include <algorithm>
#include <span>

namespace {

constexpr uint32_t symbolTableType = 2, stringTableType = 3, relocationTableType = 4;

// Section indexes from here on have meanings of their own.
constexpr size_t firstReservedIndex = 0xFF00;

constexpr uint32_t relocatableSymbols = 1 << 24; // a relocation has 24 bits for the index of its symbol

template <typename Record>
void appendRecords(std::vector<uint8_t> &bytes, std::span<const Record> records) {
    const uint8_t *begin = reinterpret_cast<const uint8_t *>(records.data());
    bytes.insert(bytes.end(), begin, begin + records.size_bytes());
}

void prefixSectionNames(ObjectFile &object) {
    for (Section &section : object.sections)
        if (!section.name.empty() && !section.name.starts_with(".debug_"))
            section.name.insert(0, section.name[0] == '.' ? "S" : "S.");
}

void addDefaultSection(ObjectFile &object) {
    object.createSection(
        {.name = ".text", .type = CodeSection, .alignment = 1, .flags = AllocateFlag | ExecuteFlag});
    object.createSection(
        {.name = ".data", .type = CodeSection, .alignment = 1, .flags = WriteFlag | AllocateFlag});
    object.createSection(
        {.name = ".bss", .type = NoBitsSection, .alignment = 1, .flags = WriteFlag | AllocateFlag});
}

// ELF wants the local symbols before all others.
void sortSymbolsLocalFirst(ObjectFile &object) {
    if (std::ranges::is_sorted(object.elfSymbols, {}, &ElfSymbol::binding))
        return;
    std::vector<ElfSymbol> sorted;
    std::vector<uint32_t> newIndex(object.elfSymbols.size());
    sorted.reserve(object.elfSymbols.size());
    for (const SymbolBinding binding : {LocalBinding, GlobalBinding, WeakBinding}) {
        for (size_t index = 0; index != object.elfSymbols.size(); ++index) {
            if (object.elfSymbols[index].binding() == binding) {
                newIndex[index] = static_cast<uint32_t>(sorted.size());
                sorted.push_back(object.elfSymbols[index]);
            }
        }
    }
    object.elfSymbols = std::move(sorted);
    for (Section &section : object.sections)
        section.symbolIndex = newIndex[section.symbolIndex];
    for (Relocation &relocation : object.relocations)
        if (!isLocal(relocation.kind))
            relocation.symbolIndex = newIndex[relocation.symbolIndex];
}

// Sections that only the file has, without a section symbol.
uint32_t addTable(ObjectFile &object, Section section) {
    object.sections.push_back(std::move(section));
    return static_cast<uint32_t>(object.sections.size() - 1);
}

uint32_t addSymbolTableSection(ObjectFile &object) {
    uint32_t localCount = 0;
    for (ElfSymbol &symbol : object.elfSymbols) {
        if (symbol.binding() == LocalBinding)
            ++localCount;
        if (symbol.value == ElfSymbol::Undefined)
            symbol.value = symbol.sectionIndex = 0;
    }
    Section symbols{
        .name = ".symtab", .type = symbolTableType, .alignment = 8, .info = localCount, .entrySize = 16};
    appendRecords<ElfSymbol>(symbols.data, object.elfSymbols);
    return addTable(object, std::move(symbols));
}

uint32_t addStringTableSection(ObjectFile &object) {
    Section names{.name = ".strtab", .type = stringTableType, .alignment = 8};
    names.data.assign(object.symbolNames.begin(), object.symbolNames.end());
    return addTable(object, std::move(names));
}

// The relocation type for an instruction's field that begins at this bit of a byte, counted from the base of
// the types; nothing if the target has none.
std::optional<uint32_t> fieldRelocationType(RelocationKind kind, int bit) {
    constexpr int8_t none = -1;
    constexpr int8_t types[4][8] = {
        {0, none, 11, none, 1, none, 12, none},     // LoadLow
        {2, none, 13, none, 3, none, 14, none},     // LoadHigh
        {9, none, 4, none, 10, none, 5, none},      // Branch
        {none, none, none, 6, none, none, none, 7}, // Window
    };
    const int8_t type = types[(static_cast<int>(kind) - 1) % 10][bit];
    return type == none ? std::nullopt : std::optional<uint32_t>(type);
}

// The index that the relocation's entry has for its symbol.
uint32_t writtenSymbol(const ObjectFile &object, const Relocation &relocation) {
    if (!isLocal(relocation.kind))
        return relocation.symbolIndex;
    return object.sections[object.localSymbols[relocation.symbolIndex].sectionIndex].symbolIndex;
}

bool canNameAllSymbols(const ObjectFile &object) {
    return object.elfSymbols.size() <= relocatableSymbols ||
           std::ranges::all_of(object.relocations, [&](const Relocation &relocation) {
               return writtenSymbol(object, relocation) < relocatableSymbols;
           });
}

ElfRelocation encodeRelocation(const ObjectFile &object, const Relocation &relocation, uint32_t base) {
    constexpr uint32_t dataWord = 8;
    uint32_t addend = static_cast<uint32_t>(relocation.addend);
    if (isLocal(relocation.kind))
        addend += object.localSymbols[relocation.symbolIndex].offset;
    ElfRelocation entry{.offset = relocation.offset, .addend = static_cast<int32_t>(addend)};
    std::optional<uint32_t> type = dataWord;
    if (!isData(relocation.kind)) {
        entry.offset += static_cast<uint32_t>(relocation.bitPosition / 8);
        type = fieldRelocationType(relocation.kind, relocation.bitPosition % 8);
    }
    entry.info = writtenSymbol(object, relocation) << 8 | (type ? (base + *type) & 0xFF : 0);
    return entry;
}

void addRelaSections(ObjectFile &object, uint32_t symbolTable, uint32_t base) {
    const uint32_t sectionCount = static_cast<uint32_t>(object.sections.size());
    std::vector<std::vector<ElfRelocation>> entries(sectionCount);
    for (const Relocation &relocation : object.relocations)
        entries[relocation.sectionIndex].push_back(encodeRelocation(object, relocation, base));
    for (uint32_t target = 0; target != sectionCount; ++target) {
        if (entries[target].empty())
            continue;
        Section table{.name = ".rela" + object.sections[target].name,
                      .type = relocationTableType,
                      .alignment = 4,
                      .info = target,
                      .link = symbolTable,
                      .entrySize = sizeof(ElfRelocation)};
        appendRecords<ElfRelocation>(table.data, entries[target]);
        addTable(object, std::move(table));
    }
}

// Adds the table of section names and returns where each section's name stands in it.
std::vector<uint32_t> addSectionNameTable(ObjectFile &object) {
    addTable(object, {.name = ".shstrtab", .type = stringTableType, .alignment = 8});
    std::vector<uint8_t> &names = object.sections.back().data;
    std::unordered_map<std::string_view, uint32_t> offsets;
    std::vector<uint32_t> nameOffsets;
    nameOffsets.reserve(object.sections.size());
    for (const Section &section : object.sections) {
        nameOffsets.push_back(offsets.try_emplace(section.name, names.size()).first->second);
        names.insert(names.end(), section.name.c_str(), section.name.c_str() + section.name.size() + 1);
    }
    return nameOffsets;
}

// The bytes of all sections, which leave the object, between the file's header and the headers of the
// sections.
ObjectBytes layOut(ObjectFile &object, const std::vector<uint32_t> &nameOffsets, ElfMachine machine) {
    ElfHeader header;
    header.machine = static_cast<uint16_t>(machine);
    header.sectionCount = static_cast<uint16_t>(object.sections.size());
    header.sectionNamesIndex = static_cast<uint16_t>(object.sections.size() - 1);

    ObjectBytes file(1);
    file.reserve(object.sections.size() + 1);
    uint32_t offset = sizeof header;
    std::vector<ElfSectionHeader> sectionHeaders(1);
    sectionHeaders.reserve(object.sections.size());
    for (size_t index = 1; index != object.sections.size(); ++index) {
        Section &section = object.sections[index];
        const bool isProgramData = section.type == NoSection || section.type == DataSection;
        sectionHeaders.push_back({.nameOffset = nameOffsets[index],
                                  .type = isProgramData ? uint32_t(CodeSection) : section.type,
                                  .flags = section.flags,
                                  .fileOffset = offset,
                                  .size = section.size(),
                                  .link = section.link,
                                  .info = section.info,
                                  .alignment = section.alignment,
                                  .entrySize = section.entrySize});
        offset += static_cast<uint32_t>(section.data.size());
        file.push_back(std::move(section.data));
    }
    header.sectionHeaderOffset = offset;
    appendRecords<ElfHeader>(file.front(), {&header, 1});
    appendRecords<ElfSectionHeader>(file.emplace_back(), sectionHeaders);
    return file;
}

} // namespace

ObjectBytes writeElfObject(Log::LogContext &log, ObjectFile &object, std::string_view sourceName,
                           const AsmPlatform &platform, const AsmOptions &options) {
    if (!options.noSPrefixing)
        prefixSectionNames(object);
    if (object.sections.size() == 1)
        addDefaultSection(object);
    writeDebugFrame(object);
    writeDebugLine(object, sourceName, options.debugInfo);
    resolveLocalSymbols(log, object, sourceName);
    sortSymbolsLocalFirst(object);
    const uint32_t symbolTable = addSymbolTableSection(object);
    object.sections[symbolTable].link = addStringTableSection(object);
    if (!canNameAllSymbols(object)) {
        log.report(Log::ERR_GENERAL_STRING("Maximum number of symbols reached for ELF32 relocations. " +
                                           std::to_string(object.elfSymbols.size()) + " found in file " +
                                           std::string(sourceName)));
        return {};
    }
    addRelaSections(object, symbolTable, static_cast<uint32_t>(options.relocBase));
    const std::vector<uint32_t> nameOffsets = addSectionNameTable(object);
    if (object.sections.size() >= firstReservedIndex) {
        log.report(Log::ERR_TOO_MANY_SECTIONS(object.sections.size(), sourceName));
        return {};
    }
    return layOut(object, nameOffsets, platform.elfMachine);
}
