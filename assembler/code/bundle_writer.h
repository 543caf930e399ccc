// Writes bundles to the current section: their layout, their relocations, and the fields that depend on the
// code behind them.
#pragma once

#include "assembler/code/bundle_layout.h"
#include "assembler/code/kalmira2_assembler.h"
#include "assembler/code/label_table.h"
#include "assembler/code/parsed_instruction.h"
#include "assembler/code/stall_check.h"

#include <optional>
#include <string>
#include <vector>

struct Bundle {
    UnitWords words{};
    std::array<const ParsedInstruction *, FunctionalUnitCount> instructions{};
    uint32_t instructionCount = 0;
    uint32_t nopCycles = 0; // a run of 1 to 16 NOPs in one byte instead of instructions
    SourceLocation location;

    void add(const ParsedInstruction &instruction) {
        words[instruction.operation->unit] = instruction.encoded.word;
        instructions[instructionCount++] = &instruction;
    }
};

class BundleWriter {
public:
    BundleWriter(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object, SectionState &section,
                 const AsmOptions &options);

    // With a boundary in bytes, the bundle is made to end on one if a longer layout or padding can do it.
    void write(const Bundle &bundle, std::optional<uint32_t> boundary = {});
    // The delay slots of the last branch are no longer counted.
    void cancelBranchSize() { branchSize_.reset(); }
    // Fills in the fields that wait for a label which is known by now.
    void fillLabelFields();
    // The same at the end of the file, where every label has to be known.
    void finish();

    LabelTable labels;
    StallCheck stalls;

private:
    // A branch tells how many bytes its delay slots take. They are counted as they are written.
    struct BranchSize {
        uint32_t section;
        uint64_t bit; // of the field in the section
        int64_t cyclesLeft;
        uint32_t bytes;
        SourceLocation location;
    };
    struct LabelField {
        uint32_t section;
        uint64_t bit;
        std::string label;
        SourceLocation location;
    };

    std::optional<uint32_t> padToAlignment(const Bundle &bundle, uint32_t boundary) const;
    void emit(const Bundle &bundle, EncodedBundle &encoded);
    void addSymbolReference(const ParsedInstruction &instruction, EncodedBundle &encoded);
    void addBranchField(const ParsedInstruction &instruction, const EncodedBundle &encoded, bool isCounting);
    void countBranchSize(uint32_t bytes, uint32_t cycles);
    void fillByteField(uint32_t section, uint64_t bit, int64_t bytes, const SourceLocation &location);

    Log::LogContext &log_;
    const AsmPlatform &platform_;
    ObjectFile &object_;
    SectionState &section_;
    const AsmOptions &options_;
    std::optional<BranchSize> branchSize_;
    std::vector<LabelField> labelFields_;
};
