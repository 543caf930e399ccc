#include "assembler/object/dwarf.h"

#include "assembler/object/bytes.h"
#include "assembler/object/line_program.h"
#include "assembler/text/paths.h"

#include <algorithm>
#include <array>

namespace {

uint32_t addDebugSection(ObjectFile &object, const char *name, uint32_t alignment = 0) {
    return object.createSection({.name = name, .type = CodeSection, .alignment = alignment});
}

// Four bytes that will hold an address in another section: its start plus the offset.
void appendReference(ObjectFile &object, uint32_t section, uint32_t target, uint32_t offset = 0) {
    Bytes &data = object.sections[section].data;
    object.relocations.push_back({.offset = static_cast<uint32_t>(data.size()),
                                  .sectionIndex = section,
                                  .addend = static_cast<int32_t>(offset),
                                  .symbolIndex = object.sections[target].symbolIndex,
                                  .width = 32});
    append32(data, 0);
}

// A unit begins with its length, which doesn't count itself.
void closeUnit(Bytes &data, size_t begin) {
    patch(data, begin, data.size() - begin - 4, 4);
}

void writeDebugFrameCie(Bytes &data) {
    constexpr uint8_t defCfa = 0x0C, valueOffset = 0x15, sameValue = 0x08;
    constexpr uint8_t stackPointer = 19, returnAddress = 30;
    append32(data, 0);
    append32(data, 0xFFFFFFFF);
    data.insert(data.end(), {4, 0});    // version, no augmentation
    data.insert(data.end(), {4, 0});    // sizes of an address and of a segment selector
    data.insert(data.end(), {1, 0x7F}); // alignments of code, and of data: -1
    append8(data, returnAddress);
    data.insert(data.end(), {defCfa, stackPointer, 0, valueOffset, stackPointer, 0});
    const auto keepRegisters = [&](uint8_t first, uint8_t last) {
        for (uint8_t number = first; number <= last; ++number)
            if (number != stackPointer && number != returnAddress)
                data.insert(data.end(), {sameValue, number});
    };
    keepRegisters(11, 31);
    keepRegisters(48, 63);
    closeUnit(data, 0);
}

void buildLineProgramHeader(Bytes &data, const DebugFileTable &files) {
    constexpr uint8_t minimumInstructionLength = 1, isStatementByDefault = 1;
    data.insert(data.end(), {minimumInstructionLength, isStatementByDefault,
                             static_cast<uint8_t>(LineProgramFormat::LineBase), LineProgramFormat::LineRange,
                             LineProgramFormat::OpcodeBase});
    constexpr std::array<uint8_t, LineProgramFormat::OpcodeBase - 1> operandCounts = {0, 1, 1, 1, 1, 0,
                                                                                      0, 0, 1, 0, 0, 1};
    data.insert(data.end(), operandCounts.begin(), operandCounts.end());
    for (const std::string &directory : files.directories)
        appendText(data, directory);
    append8(data, 0);
    for (const DebugFileEntry &file : files.files) {
        appendText(data, file.name);
        appendUleb128(data, static_cast<uint32_t>(file.directoryIndex));
        data.insert(data.end(), {0, 0}); // time and size unknown
    }
    append8(data, 0);
}

// Returns where the unit begins: behind what the source has put into the section itself.
uint32_t appendLineUnit(ObjectFile &object, uint32_t section, const DebugFileTable &files,
                        const std::vector<LineRow> &rows) {
    Bytes &data = object.sections[section].data;
    const uint32_t begin = static_cast<uint32_t>(data.size());
    append32(data, 0);
    append16(data, 2); // DWARF version
    append32(data, 0);
    buildLineProgramHeader(data, files);
    patch(data, begin + 6, data.size() - begin - 10, 4);
    appendLineProgram(object, section, rows);
    closeUnit(data, begin);
    return begin;
}

uint32_t writeDebugAbbrev(ObjectFile &object) {
    const uint32_t section = addDebugSection(object, ".debug_abbrev");
    object.sections[section].data = {1,    0x11, 0, // a compile unit without children:
                                     0x25, 0x08,    // producer, string
                                     0x13, 0x05,    // language, 2 bytes
                                     0x03, 0x08,    // name, string
                                     0x11, 0x01,    // low pc, address
                                     0x10, 0x06,    // statement list, 4 bytes
                                     0x1B, 0x08,    // compilation directory, string
                                     0,    0,    0};
    return section;
}

uint32_t writeDebugInfo(ObjectFile &object, uint32_t abbreviations, uint32_t lines, uint32_t lineUnit,
                        std::string_view sourceName) {
    constexpr uint16_t languageC99 = 12;
    const uint32_t section = addDebugSection(object, ".debug_info");
    Bytes &data = object.sections[section].data;
    append32(data, 0);
    append16(data, 2); // DWARF version
    appendReference(object, section, abbreviations);
    append8(data, 4); // size of an address
    append8(data, 1); // abbreviation
    appendText(data, "Orvalis Ltd. Assembly");
    append16(data, languageC99);
    appendText(data, sourceName);
    append32(data, 0);
    appendReference(object, section, lines, lineUnit);
    appendText(data, getCurrentDirectory());
    closeUnit(data, 0);
    return section;
}

void writeDebugAranges(ObjectFile &object, uint32_t information) {
    constexpr uint32_t code = AllocateFlag | ExecuteFlag;
    const uint32_t section = addDebugSection(object, ".debug_aranges");
    Bytes &data = object.sections[section].data;
    append32(data, 0);
    append16(data, 2); // version
    appendReference(object, section, information);
    data.insert(data.end(), {4, 0}); // sizes of an address and of a segment selector
    append32(data, 0);               // the ranges begin at a multiple of their size
    for (uint32_t index = 1; index != section; ++index) {
        const Section &target = object.sections[index];
        if ((target.flags & code) != code || target.size() == 0) // an empty range would end the table
            continue;
        appendReference(object, section, index);
        append32(data, target.size());
    }
    append32(data, 0);
    append32(data, 0);
    closeUnit(data, 0);
}

} // namespace

void writeDebugFrame(ObjectFile &object) {
    if (object.frames.empty())
        return;
    const uint32_t section = addDebugSection(object, ".debug_frame", 4);
    Bytes &data = object.sections[section].data;
    writeDebugFrameCie(data);
    for (const FrameRecord &frame : object.frames) {
        const size_t begin = data.size();
        append32(data, 0);
        appendReference(object, section, section);
        appendReference(object, section, frame.sectionIndex, frame.start);
        append32(data, frame.range);
        data.insert(data.end(), frame.instructions.begin(), frame.instructions.end());
        if (&frame == &object.frames.back())
            data.resize((data.size() + 3) / 4 * 4);
        closeUnit(data, begin);
    }
}

void writeDebugLine(ObjectFile &object, std::string_view sourceName, bool ofAssemblySource) {
    const bool hasRows = std::any_of(object.lineRows.begin(), object.lineRows.end(),
                                     [](const LineRow &row) { return row.sectionIndex != 0; });
    if (!ofAssemblySource && !hasRows && object.fileTable.files.empty())
        return;
    uint32_t lines = object.findSectionByNameAndType(".debug_line", CodeSection);
    if (lines == 0)
        lines = addDebugSection(object, ".debug_line");
    if (!ofAssemblySource) {
        appendLineUnit(object, lines, object.fileTable, object.lineRows);
        return;
    }
    const uint32_t lineUnit = appendLineUnit(object, lines, object.asmFileTable, object.asmLineRows);
    const uint32_t abbreviations = writeDebugAbbrev(object);
    writeDebugAranges(object, writeDebugInfo(object, abbreviations, lines, lineUnit, sourceName));
}
