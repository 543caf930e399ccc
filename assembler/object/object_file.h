// The relocatable object of one source file while it grows. The parser and the instruction assembler fill it,
// the writer in this folder turns it into ELF32.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/source_line.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// What the assembler takes a section for. The values of the first two also stand in the ELF file.
enum SectionKind : uint32_t {
    NoSection = 0,
    CodeSection = 1,            // code, or other program data opened by .section
    NoBitsSection = 8,          // takes room when loaded, but has no bytes in the file
    DataSection = 0x80000000,   // opened by .data; written as program data
};

struct Section {
    std::string name;
    uint32_t type = 0; // ELF section type, or DataSection
    uint32_t alignment = 0;
    uint32_t flags = 0;
    uint32_t line = 0;        // of the directive that made it; 0 for the writer's own
    uint32_t symbolIndex = 0; // of its section symbol in ObjectFile::elfSymbols
    uint32_t id = 0;          // its index when it was created; relocations and line rows name it by this
    uint32_t info = 0;
    uint32_t link = 0;
    uint32_t entrySize = 0;
    std::vector<uint8_t> data;
    uint32_t reservedSize = 0; // of a no-bits section, which keeps no bytes

    uint32_t size() const { return type == NoBitsSection ? reservedSize : static_cast<uint32_t>(data.size()); }
};

// An entry of the ELF symbol table, exactly as written.
struct ElfSymbol {
    uint32_t nameOffset = 0;
    uint32_t value = 0; // Undefined until the symbol is defined
    uint32_t size = 0;
    uint8_t info = 0; // type in the low four bits, binding in the high four
    uint8_t other = 0;
    uint16_t sectionIndex = 0;

    static constexpr uint32_t Undefined = 0xFFFFFFFF;
    uint8_t type() const { return info & 0xF; }
    uint8_t binding() const { return info >> 4; }
};
static_assert(sizeof(ElfSymbol) == 16);

// A ".L" label, or an expression text that stands for a number. Relocations against one are written against its
// section with its offset as addend, so it never reaches the ELF symbol table.
struct Symbol {
    std::string name;
    int32_t value = -1; // -1 while not defined
    uint32_t size = 0;
    uint8_t type = 0;
    uint8_t binding = 0;
    int32_t offset = 0;
    uint16_t sectionSymbol = 0;
    int32_t sectionIndex = 0;
};

enum class RelocationKind : uint8_t {
    LoadLow = 1, // an instruction's field against an ELF symbol, by instruction: LDIL, LDIH, BRA, LDA and STA
    LoadHigh = 2,
    Branch = 3,
    Window = 4,
    LocalLoadLow = 11, // the same against a Symbol
    LocalLoadHigh = 12,
    LocalBranch = 13,
    LocalWindow = 14,
    LocalData = 19, // a data word against a Symbol
    Data = 208,     // a data word against an ELF symbol
};

struct Relocation {
    uint32_t offset = 0; // in the section, of the word that holds the field
    uint32_t sectionId = 0;
    int32_t bitPosition = 0; // of the field behind offset
    int32_t addend = 0;      // of data words
    uint32_t symbolIndex = 0; // in elfSymbols or localSymbols, by kind
    uint32_t line = 0;
    uint8_t width = 0; // in bits
    RelocationKind kind = RelocationKind::Data;
};

struct LineRow {
    enum Flags : uint32_t { BasicBlock = 2, PrologueEnd = 4, EpilogueBegin = 8, EndSequenceBefore = 0x10 };

    uint32_t address = 0; // in the section
    uint32_t sectionIndex = 0;
    int32_t file = 0;
    int32_t line = 0;
    int32_t column = 0;
    int32_t isa = 0;
    uint32_t flags = 0;
    int32_t discriminator = 0;
    bool isStatement = true;
};

struct DebugFileEntry {
    int32_t directoryIndex = 0; // from 1
    int32_t number = 0;         // from 1
    std::string name;
    std::string directory;
};

struct DebugFileTable {
    std::vector<DebugFileEntry> files;
    std::vector<std::string> directories;

    // Appends a file; number 0 gives it the next one.
    const DebugFileEntry& add(std::string_view directory, std::string_view name, int32_t number = 0);
};

// One span from .cfi_startproc to .cfi_endproc.
struct FrameRecord {
    uint32_t length = 0;
    uint32_t startSymbol = 0; // in localSymbols; their number if the section has no function begin
    uint32_t range = 0;       // the section offset at the start, then the length of the span
    std::vector<uint8_t> instructions;
    uint32_t lastLocation = 0;
    uint32_t cfaRegister = 19;
    int32_t cfaOffset = 0;
};

struct ObjectSymbolDefinition {
    std::string_view name;
    SourceLocation location;
    uint32_t elfValue = ElfSymbol::Undefined;
    uint32_t size = 0;
    uint8_t type = 0;
    std::optional<uint8_t> binding;
    int32_t offset = -1;
    uint16_t sectionSymbol = 0;
    int32_t sectionIndex = 0;
    bool defined = false; // a definition, not only a declaration
};

class ObjectFile {
public:
    ObjectFile();

    Section& current() { return sections[currentSection]; }
    // The location counter: where the next byte goes.
    uint32_t location() const { return sections[currentSection].size(); }
    // Whether so many more bytes keep the object within its limit of 2 GiB; ask before you append much.
    bool hasRoomFor(uint64_t bytes) const;

    // Index in elfSymbols or localSymbols, -1 if there is none. A leading ".I" doesn't count.
    int32_t findSymbol(std::string_view name) const;
    int32_t findLocalSymbol(std::string_view name) const;
    std::string_view nameOf(const ElfSymbol& symbol) const;

    // Defines or declares a symbol; true if it stands in elfSymbols. A second definition is reported.
    bool defineSymbol(Log::LogContext& log, const ObjectSymbolDefinition& definition);
    // The last symbol of the section whose name contains ".Lfunc_begin"; null if there is none.
    const Symbol* functionBegin(uint32_t sectionIndex) const;
    // Whether the offset is that of the current section's last function begin, with no bundle written since.
    bool isAtFunctionBegin(uint32_t offset) const;

    uint32_t currentSection = 0; // index in sections; 0 while there is none
    std::vector<Section> sections;
    std::vector<ElfSymbol> elfSymbols;
    std::vector<Symbol> localSymbols;
    std::vector<Relocation> relocations;
    std::vector<LineRow> lineRows;    // from .loc
    std::vector<LineRow> asmLineRows; // a row for each code line, with -g
    DebugFileTable files;             // named by .file
    DebugFileTable asmFiles;          // the source and what it includes
    std::vector<FrameRecord> frames;
    bool insideFrame = false;
    bool frameClosed = false;
    uint32_t dataLabelCount = 0;    // labels since the last change of section, if that isn't one of code
    bool bundleSinceLabel = false;  // set by every bundle written, cleared by every label
    bool bundleSinceLineRow = true; // set by every bundle written, cleared by every line row
};
