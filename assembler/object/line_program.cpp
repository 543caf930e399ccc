#include "assembler/object/line_program.h"

#include "assembler/object/bytes.h"

#include <algorithm>

namespace {

enum StandardOpcode : uint8_t {
    Copy = 1,
    AdvancePc = 2,
    AdvanceLine = 3,
    SetFile = 4,
    NegateStatement = 6,
    SetBasicBlock = 7,
    SetPrologueEnd = 10,
    SetEpilogueBegin = 11,
    SetIsa = 12,
};

// Rows of one section whose addresses only grow. Its code ends at endAddress.
struct Sequence {
    size_t begin;
    size_t end;
    uint32_t endAddress;
};

bool beginsSequence(const std::vector<LineRow> &rows, size_t index) {
    return index == 0 || rows[index].sectionIndex != rows[index - 1].sectionIndex ||
           (rows[index].flags & LineRow::EndSequenceBefore) != 0;
}

std::vector<Sequence> sequencesOf(const ObjectFile &object, const std::vector<LineRow> &rows) {
    // A sequence ends where the next one of its section begins, the last one with the section.
    std::vector<uint32_t> endAddresses;
    endAddresses.reserve(object.sections.size());
    for (const Section &section : object.sections)
        endAddresses.push_back(section.size());

    std::vector<Sequence> sequences;
    for (size_t end = rows.size(); end != 0;) {
        size_t begin = end - 1;
        while (!beginsSequence(rows, begin))
            --begin;
        uint32_t &endAddress = endAddresses[rows[begin].sectionIndex];
        if (rows[begin].sectionIndex != 0)
            sequences.push_back({begin, end, endAddress});
        endAddress = rows[begin].address;
        end = begin;
    }
    std::reverse(sequences.begin(), sequences.end());
    return sequences;
}

class Encoder {
public:
    Encoder(ObjectFile &object, uint32_t debugLineSection)
        : object_(object), section_(debugLineSection), program_(object.sections[debugLineSection].data) {}

    void addSequence(const std::vector<LineRow> &rows, const Sequence &sequence) {
        // The state in which every sequence starts.
        last_ = {.address = rows[sequence.begin].address, .file = 1, .line = 1};
        setAddress(rows[sequence.begin]);
        for (size_t index = sequence.begin; index != sequence.end; ++index)
            addRow(rows[index]);
        if (sequence.endAddress != last_.address) {
            append8(program_, AdvancePc);
            appendUleb128(program_, sequence.endAddress - last_.address);
        }
        program_.insert(program_.end(), {0, 1, 1}); // end_sequence
    }

private:
    void setAddress(const LineRow &row) {
        program_.insert(program_.end(), {0, 5, 2});
        object_.relocations.push_back({.offset = static_cast<uint32_t>(program_.size()),
                                       .sectionIndex = section_,
                                       .addend = static_cast<int32_t>(row.address),
                                       .symbolIndex = object_.sections[row.sectionIndex].symbolIndex,
                                       .width = 32});
        append32(program_, 0);
    }

    void addRow(const LineRow &row) {
        if (row.file != last_.file) {
            append8(program_, SetFile);
            appendUleb128(program_, static_cast<uint32_t>(row.file));
        }
        if (row.isStatement != last_.isStatement)
            append8(program_, NegateStatement);
        if ((row.flags & LineRow::EpilogueBegin) != 0)
            append8(program_, SetEpilogueBegin);
        if ((row.flags & LineRow::BasicBlock) != 0)
            append8(program_, SetBasicBlock);
        if ((row.flags & LineRow::PrologueEnd) != 0)
            append8(program_, SetPrologueEnd);
        if (row.isa != last_.isa) {
            append8(program_, SetIsa);
            appendUleb128(program_, static_cast<uint32_t>(row.isa));
        }
        const uint32_t lines = static_cast<uint32_t>(row.line) - static_cast<uint32_t>(last_.line);
        addAdvance(static_cast<int32_t>(lines), row.address - last_.address);
        last_ = row;
    }

    void addAdvance(int32_t lines, uint32_t bytes) {
        using Format = LineProgramFormat;
        if (lines == 0 && bytes == 0) {
            append8(program_, Copy);
            return;
        }
        if (lines > Format::LineBase && lines < Format::LineBase + Format::LineRange - 1 && bytes < 18) {
            const int opcode =
                lines - Format::LineBase + Format::LineRange * static_cast<int>(bytes) + Format::OpcodeBase;
            if (opcode < 255) {
                append8(program_, static_cast<uint8_t>(opcode));
                return;
            }
        }
        append8(program_, AdvancePc);
        appendUleb128(program_, bytes);
        append8(program_, AdvanceLine);
        appendSleb128(program_, lines);
        append8(program_, Copy);
    }

    ObjectFile &object_;
    uint32_t section_;
    Bytes &program_;
    LineRow last_;
};

} // namespace

void appendLineProgram(ObjectFile &object, uint32_t debugLineSection, const std::vector<LineRow> &rows) {
    Encoder encoder(object, debugLineSection);
    for (const Sequence &sequence : sequencesOf(object, rows))
        encoder.addSequence(rows, sequence);
}
