// Writes bundles to the current section: their layout, their relocations, and the fields that depend on the
// code behind them.
#pragma once

#include "assembler/code/bundle_layout.h"
#include "assembler/code/label_table.h"
#include "assembler/code/parsed_instruction.h"
#include "assembler/code/stall_check.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/options.h"

#include <optional>
#include <string>
#include <vector>

// What is written at once: instructions, or NOPs.
struct Bundle {
    static constexpr uint32_t MaximumNopCycles = 16;

    explicit Bundle(const SourceLocation &location) : location(location) {}

    void add(const ParsedInstruction &instruction) {
        words.set(instruction.operation->unit, instruction.encoded.word);
        instructions[instructionCount++] = &instruction;
    }

    UnitWords words;
    std::array<const ParsedInstruction *, FunctionalUnitCount> instructions;
    uint32_t instructionCount = 0;
    uint32_t nopCycles = 0; // a run of up to MaximumNopCycles in one byte
    SourceLocation location;
};

class BundleWriter {
public:
    BundleWriter(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object, SectionState &section,
                 const AsmOptions &options);

    void write(const Bundle &bundle);
    // Writes NOPs in so many equal bytes at once: single ones, or runs. Only if nothing is counting them.
    void writeNops(size_t bytes, uint32_t cyclesPerByte);
    bool isCounting() const {
        return branchSize_ || labels.hasRecentLabels() || (!options_.noAnalyzer && stalls.isWatching());
    }
    // The bundle is made to end on a boundary of so many bytes if a longer layout or padding can do it.
    void writeAligned(const Bundle &bundle, uint32_t boundary);
    // The delay slots of the last branch are no longer counted.
    void cancelBranchSize() { branchSize_.reset(); }
    // Fills in the fields that wait for a label, at the end of the file: by then all have to be known.
    void patchLocalLabelFields();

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

    std::optional<uint32_t> padBundleToAlignment(const Bundle &bundle, uint32_t boundary) const;
    void emit(const Bundle &bundle, EncodedBundle &encoded, uint32_t padBytes);
    void addSymbolReference(const ParsedInstruction &instruction, EncodedBundle &encoded);
    void addBranchField(const ParsedInstruction &instruction, const EncodedBundle &encoded,
                        bool isInDelaySlots);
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
