// The relocatable object of one source file while it grows. The parser and the instruction assembler fill it,
// the writer in this folder turns it into ELF32.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/hash_index.h"
#include "assembler/text/source_line.h"
#include "assembler/text/string_map.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// What the assembler takes a section for. The values of the first two also stand in the ELF file.
enum SectionKind : uint32_t {
    NoSection = 0,
    CodeSection = 1,          // code, or other program data opened by .section
    NoBitsSection = 8,        // takes room when loaded, but has no bytes in the file
    DataSection = 0x80000000, // opened by .data; written as program data
};

enum SectionFlags : uint32_t { WriteFlag = 1, AllocateFlag = 2, ExecuteFlag = 4 };

struct Section {
    std::string name;
    uint32_t type = 0; // ELF section type, or DataSection
    uint32_t alignment = 0;
    uint32_t flags = 0;       // SectionFlags
    uint32_t symbolIndex = 0; // of its section symbol in ObjectFile::elfSymbols
    uint32_t info = 0;        // this and the next two are the writer's
    uint32_t link = 0;
    uint32_t entrySize = 0;
    std::vector<uint8_t> data = {};
    uint32_t reservedSize = 0; // of a no-bits section, which keeps no bytes
    bool holdsContent = false; // known to have more than zeros

    uint32_t size() const {
        return type == NoBitsSection ? reservedSize : static_cast<uint32_t>(data.size());
    }
};

// Alignment and kind of the current section, shared by the parser and the instruction assembler.
struct SectionState {
    uint32_t alignment = 0; // in bytes
    uint32_t kind = NoSection;
};

enum SymbolType : uint8_t { NoType = 0, ObjectType = 1, FunctionType = 2, SectionType = 3, FileType = 4 };
enum SymbolBinding : uint8_t { LocalBinding = 0, GlobalBinding = 1, WeakBinding = 2 };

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
    void setType(uint8_t type) { info = static_cast<uint8_t>(binding() << 4 | type); }
    void setBinding(uint8_t binding) { info = static_cast<uint8_t>(binding << 4 | type()); }
};
static_assert(sizeof(ElfSymbol) == 16);

// A ".L" label, or an expression text that stands for a number. Relocations against one are written against
// its section with its offset as addend, so it never reaches the ELF symbol table.
struct Symbol {
    static constexpr uint32_t Undefined = ElfSymbol::Undefined;

    std::string name;
    uint32_t offset = Undefined; // in its section
    uint32_t sectionIndex = 0;
};

enum class RelocationKind : uint8_t {
    LoadLow = 1, // an instruction's field against an ELF symbol, by instruction: LDIL, LDIH, BRA, LDA and STA
    LoadHigh = 2,
    Branch = 3,
    Window = 4,
    LocalLoadLow = 11, // the same against a Symbol, always 10 more
    LocalLoadHigh = 12,
    LocalBranch = 13,
    LocalWindow = 14,
    LocalData = 19, // a data word against a Symbol
    Data = 208,     // a data word against an ELF symbol
};

// Whether relocations of that kind are against a Symbol, not an ELF symbol.
constexpr bool isLocal(RelocationKind kind) {
    return RelocationKind::LocalLoadLow <= kind && kind <= RelocationKind::LocalData;
}
constexpr RelocationKind toLocal(RelocationKind instructionField) {
    return static_cast<RelocationKind>(static_cast<uint8_t>(instructionField) + 10);
}
constexpr bool isData(RelocationKind kind) {
    return kind == RelocationKind::LocalData || kind == RelocationKind::Data;
}

struct Relocation {
    uint32_t offset = 0; // in the section, of the word that holds the field
    uint32_t sectionIndex = 0;
    int32_t bitPosition = 0;  // of the field behind offset
    int32_t addend = 0;       // of data words
    uint32_t symbolIndex = 0; // in elfSymbols or localSymbols, by kind
    uint32_t line = 0;
    InternedString file = {};
    uint8_t width = 0; // in bits
    RelocationKind kind = RelocationKind::Data;
};

struct LineRow {
    enum Flags : uint32_t { BasicBlock = 2, PrologueEnd = 4, EpilogueBegin = 8, EndSequenceBefore = 0x10 };

    uint32_t address = 0; // in the section
    uint32_t sectionIndex = 0;
    int32_t file = 0;
    int32_t line = 0;
    int32_t isa = 0;
    uint32_t flags = 0;
    bool isStatement = true;
};

struct DebugFileEntry {
    int32_t directoryIndex = 0; // from 1; 0 for none
    std::string name;
    std::string directory;
};

// The files that line rows name by their position, which counts from 1.
struct DebugFileTable {
    std::vector<DebugFileEntry> files;
    std::vector<std::string> directories;

    void addDebugFile(std::string_view directory, std::string_view name);

private:
    StringMap<int32_t> directoryIndexes_;
};

// One span from .cfi_startproc to .cfi_endproc.
struct FrameRecord {
    uint32_t sectionIndex = 0;
    uint32_t start = 0; // in the section
    uint32_t range = 0; // length of the span, known when it is closed
    std::vector<uint8_t> instructions;
    uint32_t lastLocation = 0; // section offset that the instructions have reached
    int32_t cfaOffset = 0;
};

struct ObjectSymbolDefinition {
    std::string_view name;
    SourceLocation location;
    uint32_t value = ElfSymbol::Undefined; // the offset in its section; Undefined only declares the symbol
    uint32_t size = 0;
    uint8_t type = NoType;
    std::optional<uint8_t> binding{}; // global if none is given
    uint32_t sectionIndex = 0;
};

class ObjectFile {
public:
    ObjectFile();

    Section &current() { return sections[currentSection]; }
    // The location counter: where the next byte goes.
    uint32_t location() const { return sections[currentSection].size(); }
    // Whether so many more bytes keep the object within its limit of 2 GiB, which also holds for each no-bits
    // section; ask before you append much.
    bool hasRoomFor(uint64_t bytes) const;

    // The section of that name and type; 0 if there is none.
    uint32_t findSectionByNameAndType(std::string_view name, uint32_t type) const;
    // Appends a section with its section symbol, and returns its index. It isn't entered.
    uint32_t createSection(Section section);
    // What is appended goes to this section from now on. Nothing else sets currentSection.
    void enterSection(uint32_t index);
    // The current section, which has to be empty but for zeros, keeps its size only.
    void makeNoBits();

    // Index in elfSymbols or localSymbols. A leading ".I" doesn't count.
    std::optional<uint32_t> findSymbol(std::string_view name) const;
    std::optional<uint32_t> findLocalSymbol(std::string_view name) const;
    std::string_view nameOf(const ElfSymbol &symbol) const { return symbolNames.c_str() + symbol.nameOffset; }

    // Defines or declares a symbol, and returns its index in elfSymbols. Nothing if it is local, or if this
    // is its second definition, which is reported.
    std::optional<uint32_t> defineObjectSymbol(Log::LogContext &log,
                                               const ObjectSymbolDefinition &definition);
    struct SymbolPlace {
        uint32_t index; // in localSymbols if it is local, else in elfSymbols
        bool isLocal;
    };
    // The symbol of that name for a reference to it. A new name is declared.
    SymbolPlace referTo(Log::LogContext &log, std::string_view name, const SourceLocation &location);
    // The symbol of a file that the source names; one for each path, apart from all others.
    void addFileSymbol(std::string_view path);
    // Whether the offset is that of the current section's last ".Lfunc_begin", with no bundle written since.
    bool matchesCurrentSectionSymbol(uint32_t offset) const;

    uint32_t currentSection = 0; // index in sections; 0 while there is none
    std::vector<Section> sections;
    std::vector<ElfSymbol> elfSymbols;
    std::string symbolNames; // each followed by a zero byte
    std::vector<Symbol> localSymbols;
    std::vector<Relocation> relocations;
    std::vector<LineRow> lineRows;    // from .loc
    std::vector<LineRow> asmLineRows; // a row for each code line, with -g
    DebugFileTable fileTable;         // named by .file
    DebugFileTable asmFileTable;      // the source and what it includes
    std::vector<FrameRecord> frames;
    uint32_t dataLabelCount = 0;    // labels since the last change of section, if that isn't one of code
    bool bundleSinceLabel = false;  // set by every bundle written, cleared by every label
    bool bundleSinceLineRow = true; // set by every bundle written, cleared by every line row

private:
    void addLocalSymbol(Log::LogContext &log, const ObjectSymbolDefinition &definition);
    void addElfSymbol(const ObjectSymbolDefinition &definition);
    uint32_t addName(std::string_view name);

    HashIndex symbolIndex_; // the first of elfSymbols with a name
    HashIndex localSymbolIndex_;
    HashIndex fileIndex_;                                   // the symbols of files, in elfSymbols
    StringMap<uint32_t> sectionIndex_;                      // by type and name
    std::unordered_map<uint32_t, uint32_t> functionBegins_; // the last by section, in localSymbols
    uint64_t bytesElsewhere_ = 0;                           // written by all sections but the current one
};
