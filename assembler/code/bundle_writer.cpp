/*
 * Appends bundles to the current section and fills in what depends on code that comes later.
 * write() and writeAligned() choose a layout and end in emit(), which counts the bundle, adds its
 * relocations and branch fields, and appends the bytes last, so that object_.location() is the
 * bundle's start until then. A branch's size is filled in once its delay slots have been written
 * or, if it names a label, when patchLocalLabelFields() runs. writeNops() goes past all of this
 * counting.
 */
#include "assembler/code/bundle_writer.h"

#include <algorithm>
#include <bit>
#include <span>

namespace {

// What a label or a branch can ask for.
constexpr uint32_t alignedSectionAlignment = 16;
constexpr uint32_t maximumFirstGenerationBytes = 31;
constexpr int64_t maximumByteField = 255;

} // namespace

BundleWriter::BundleWriter(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object,
                           SectionState &section, const AsmOptions &options)
    : labels(platform.delaySlots), stalls(platform.delaySlots), log_(log), platform_(platform),
      object_(object), section_(section), options_(options) {}

void BundleWriter::write(const Bundle &bundle) {
    if (bundle.nopCycles > 0) {
        EncodedBundle run;
        // A run is one byte with the cycles less one in its high four bits: 16 cycles give 0xF0,
        // and more wouldn't fit.
        run.setBits(0, (bundle.nopCycles - 1) << 4);
        run.size = 1;
        return emit(bundle, run, 0);
    }
    EncodedBundle encoded =
        encodeBundle(computeBundleLayout(bundle.words), bundle.words, platform_.slotWidths, 0);
    emit(bundle, encoded, 0);
}

void BundleWriter::writeNops(size_t bytes, uint32_t cyclesPerByte) {
    const uint32_t byte = cyclesPerByte == 1 ? platform_.nopEncoding : (cyclesPerByte - 1) << 4;
    std::vector<uint8_t> &data = object_.current().data;
    data.insert(data.end(), bytes, static_cast<uint8_t>(byte));
    object_.bundleSinceLabel = true;
    object_.bundleSinceLineRow = true;
}

void BundleWriter::writeAligned(const Bundle &bundle, uint32_t boundary) {
    const BundleLayout &layout = computeBundleLayout(bundle.words);
    const uint32_t size = bundle.nopCycles > 0 ? 1 : bundleSize(layout, bundle.words, platform_.slotWidths);
    const bool isAligned = (object_.location() + size) % boundary == 0;
    // A run is a single byte without a place for pad bytes, so it is split: a run of 5 becomes one
    // of 4 and a NOP instruction. The second call measures again from the new location and can't
    // split further, as nopCycles is 0 there.
    if (!isAligned && bundle.nopCycles > 1) {
        // The last NOP of the run takes the padding.
        Bundle run = bundle;
        --run.nopCycles;
        write(run);
        Bundle last(bundle.location);
        last.words.set(BRU, platform_.nopEncoding);
        return writeAligned(last, boundary);
    }
    const std::optional<uint32_t> padBytes =
        isAligned ? std::nullopt : padBundleToAlignment(bundle, boundary);
    // The alignment is raised to at least 16, and only if the bundle does end on the boundary: an
    // offset in a section says nothing about the address unless the section itself is aligned.
    if (isAligned || padBytes) {
        section_.alignment = std::max(section_.alignment, alignedSectionAlignment);
        object_.current().alignment = std::max(object_.current().alignment, section_.alignment);
    }
    // This asks whether there is a value: 0 pad bytes still mean the general layout, whose longer
    // header alone reaches the boundary.
    if (!padBytes)
        return write(bundle);
    EncodedBundle encoded = encodeBundle(generalLayout, bundle.words, platform_.slotWidths, *padBytes);
    emit(bundle, encoded, *padBytes);
}

// The pad bytes with which the bundle ends on the boundary in the general layout; none if it can't.
std::optional<uint32_t> BundleWriter::padBundleToAlignment(const Bundle &bundle, uint32_t boundary) const {
    const uint32_t start = object_.location();
    const uint32_t size = bundleSize(generalLayout, bundle.words, platform_.slotWidths);
    // With start 20, size 10 and boundary 16 this is (16 - 14) % 16 = 2; the outer remainder turns
    // a full 16 into 0.
    const uint32_t pad = (boundary - (start + size) % boundary) % boundary;
    if (options_.noSlotAllPromo) // a small bundle may still grow, but not be padded
        return pad == 0 && std::popcount(bundle.words.units()) <= 2 ? std::optional(pad) : std::nullopt;
    if (pad > maximumPadBytes)
        return std::nullopt;
    // Under these rules a padded bundle may neither exceed 31 bytes nor start in the last two
    // bytes of a 16-byte block. Without padding they don't apply.
    if (pad > 0 && platform_.firstGenerationAlignmentRules &&
        (size + pad > maximumFirstGenerationBytes || (start & 0xF) >= 14))
        return std::nullopt;
    return pad;
}

void BundleWriter::emit(const Bundle &bundle, EncodedBundle &encoded, uint32_t padBytes) {
    const uint32_t size = encoded.size + padBytes;
    const uint32_t cycles = std::max(bundle.nopCycles, 1u);
    // Delay slots end with the section, however it was left.
    if (branchSize_ && branchSize_->section != object_.currentSection)
        branchSize_.reset();
    // A branch in the delay slots of another one has no size of its own.
    const bool isInDelaySlots = branchSize_.has_value();
    labels.ageRecentLabels(object_.currentSection, size, cycles);
    // The bundle is counted before its own branch is added, so a branch's bundle isn't part of its
    // delay slots. isInDelaySlots is taken earlier because this call may close the count, and a
    // branch in the last slot still belongs to it.
    countBranchSize(size, cycles);
    for (const ParsedInstruction *instruction :
         std::span(bundle.instructions).first(bundle.instructionCount)) {
        if (instruction->encoded.symbolField.width > 0)
            addSymbolReference(*instruction, encoded);
        if (instruction->encoded.branchSizeField.width > 0)
            addBranchField(*instruction, encoded, isInDelaySlots);
    }
    if (!options_.noAnalyzer)
        stalls.checkLabelStall(log_, bundle.location, object_.location(), 8 * size);

    std::vector<uint8_t> &data = object_.current().data;
    data.insert(data.end(), encoded.bytes(), encoded.bytes() + encoded.size);
    if (padBytes > 0)
        data.insert(data.end(), padBytes, 0);
    object_.bundleSinceLabel = true;
    object_.bundleSinceLineRow = true;
}

void BundleWriter::addSymbolReference(const ParsedInstruction &instruction, EncodedBundle &encoded) {
    const EncodedInstruction &word = instruction.encoded;
    const RelocationKind kind = instruction.operation->symbolRelocation;
    const auto [index, isLocal] = object_.referTo(log_, word.symbol, instruction.location());
    // Positions in the word include its low byte, which the bundle leaves out: a field at bit 16
    // of a word that starts at bit 24 is at 24 + 16 - 8 = 32.
    const int position = encoded.unitStart[instruction.operation->unit] + word.symbolField.position - 8;
    // Until the target is known, a branch holds the byte of its bundle in which the field begins.
    if (kind == RelocationKind::Branch)
        encoded.setBits(position, static_cast<uint64_t>(position) / 8);
    object_.relocations.push_back({.offset = object_.location(),
                                   .sectionIndex = object_.currentSection,
                                   .bitPosition = position,
                                   .symbolIndex = index,
                                   .line = instruction.source.line(),
                                   .file = instruction.source.file(),
                                   .width = word.symbolField.width,
                                   .kind = isLocal ? toLocal(kind) : kind});
}

void BundleWriter::addBranchField(const ParsedInstruction &instruction, const EncodedBundle &encoded,
                                  bool isInDelaySlots) {
    const EncodedInstruction &word = instruction.encoded;
    const int position = encoded.unitStart[BRU] + word.branchSizeField.position - 8;
    const uint64_t bit = uint64_t{8} * object_.location() + static_cast<uint64_t>(position);
    if (!word.label.empty())
        labelFields_.push_back(
            {object_.currentSection, bit, std::string(word.label), instruction.location()});
    else if (!instruction.operation->endsAtLabel && !isInDelaySlots && platform_.delaySlots > 0)
        branchSize_ = {object_.currentSection, bit, platform_.delaySlots - 1, 0, instruction.location()};
}

void BundleWriter::countBranchSize(uint32_t bytes, uint32_t cycles) {
    if (!branchSize_)
        return;
    // The bytes include padding, and a NOP run that reaches beyond the last slot counts with its
    // whole byte.
    branchSize_->bytes += bytes;
    branchSize_->cyclesLeft -= cycles;
    if (branchSize_->cyclesLeft >= 0)
        return;
    fillByteField(branchSize_->section, branchSize_->bit, branchSize_->bytes, branchSize_->location);
    branchSize_.reset();
}

void BundleWriter::fillByteField(uint32_t section, uint64_t bit, int64_t bytes,
                                 const SourceLocation &location) {
    if (bytes > maximumByteField) {
        log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, "The branch's size field can't hold " +
                                                                  std::to_string(bytes) + " bytes of code"));
        return;
    }
    std::vector<uint8_t> &data = object_.sections[section].data;
    // The field needn't start at a byte: 147 at bit 13 is shifted by 5 to 0x1260, so byte 1 gets
    // 0x60 and byte 2 gets 0x12. The bits are ORed in, so they have to be 0 before.
    const auto field = static_cast<uint32_t>(bytes) << bit % 8;
    data[bit / 8] |= static_cast<uint8_t>(field);
    if (field > 0xFF)
        data[bit / 8 + 1] |= static_cast<uint8_t>(field >> 8);
}

void BundleWriter::patchLocalLabelFields() {
    for (const LabelField &field : labelFields_) {
        if (const std::optional<int32_t> bytes = labels.findAdjustment(field.label))
            fillByteField(field.section, field.bit, *bytes, field.location);
        else
            log_.report(Log::ERR_UNDEFINED_LOCAL_SYMBOL(field.label));
    }
}
