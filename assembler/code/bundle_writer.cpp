#include "assembler/code/bundle_writer.h"

#include <algorithm>
#include <span>

namespace {

// What a label or a branch can ask for.
constexpr uint32_t alignedSectionAlignment = 16;
constexpr uint32_t maximumFirstGenerationBytes = 31;
constexpr int64_t maximumByteField = 255;

bool endsOn(uint64_t offset, uint32_t boundary) {
    return offset % boundary == 0;
}

} // namespace

BundleWriter::BundleWriter(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object,
                           SectionState &section, const AsmOptions &options)
    : labels(platform.delaySlots), stalls(platform.delaySlots), log_(log), platform_(platform),
      object_(object), section_(section), options_(options) {}

void BundleWriter::write(const Bundle &bundle, std::optional<uint32_t> boundary) {
    const uint32_t start = object_.location();
    const BundleLayout *layout = &computeBundleLayout(bundle.words);
    const uint32_t size = bundle.nopCycles > 0 ? 1 : bundleSize(*layout, bundle.words, platform_.slotWidths);
    uint32_t padBytes = 0;
    bool isWidened = false;
    if (boundary && !endsOn(start + size, *boundary)) {
        if (bundle.nopCycles > 1) {
            // The last NOP of the run takes the padding.
            Bundle run = bundle;
            --run.nopCycles;
            write(run);
            Bundle last{.instructionCount = 1, .location = bundle.location};
            last.words[BRU] = static_cast<uint64_t>(platform_.nopEncoding);
            return write(last, boundary);
        }
        std::optional<uint32_t> pad = padToAlignment(bundle, *boundary);
        isWidened = pad.has_value();
        padBytes = pad.value_or(0);
    }
    if (boundary && (isWidened || endsOn(start + size, *boundary))) {
        section_.alignment = std::max(section_.alignment, alignedSectionAlignment);
        object_.current().alignment = std::max(object_.current().alignment, section_.alignment);
    }

    EncodedBundle encoded;
    if (bundle.nopCycles > 0 && !isWidened) {
        encoded.bytes[0] = static_cast<uint8_t>((bundle.nopCycles - 1) << 4);
        encoded.size = 1;
    } else {
        encoded =
            encodeBundle(isWidened ? generalLayout : *layout, bundle.words, platform_.slotWidths, padBytes);
    }
    emit(bundle, encoded);
}

// The pad bytes with which the bundle ends on the boundary in the general layout; none if it can't.
std::optional<uint32_t> BundleWriter::padToAlignment(const Bundle &bundle, uint32_t boundary) const {
    const uint32_t start = object_.location();
    const uint32_t size = bundleSize(generalLayout, bundle.words, platform_.slotWidths);
    const uint32_t pad = (boundary - (start + size) % boundary) % boundary;
    if (options_.noSlotAllPromo) // a small bundle may still grow, but not be padded
        return pad == 0 && bundle.instructionCount <= 2 ? std::optional(pad) : std::nullopt;
    if (pad > maximumPadBytes)
        return std::nullopt;
    if (pad > 0 && platform_.firstGenerationAlignmentRules &&
        (size + pad > maximumFirstGenerationBytes || (start & 0xF) >= 14))
        return std::nullopt;
    return pad;
}

void BundleWriter::emit(const Bundle &bundle, EncodedBundle &encoded) {
    const uint32_t start = object_.location();
    const uint32_t cycles = std::max(bundle.nopCycles, 1u);
    // A branch in the delay slots of another one has no size of its own.
    const bool isCounting = branchSize_.has_value();
    labels.ageRecentLabels(object_.currentSection, encoded.size, cycles);
    countBranchSize(encoded.size, cycles);
    for (const ParsedInstruction *instruction :
         std::span(bundle.instructions).first(bundle.instructionCount)) {
        if (instruction && instruction->encoded.symbolField.width > 0)
            addSymbolReference(*instruction, encoded);
        if (instruction && instruction->encoded.branchSizeField.width > 0)
            addBranchField(*instruction, encoded, isCounting);
    }
    if (!options_.noAnalyzer)
        stalls.check(log_, bundle.location, start, 8 * encoded.size);

    std::vector<uint8_t> &data = object_.current().data;
    data.insert(data.end(), encoded.bytes.begin(), encoded.bytes.begin() + encoded.size);
    object_.bundleSinceLabel = true;
    object_.bundleSinceLineRow = true;
}

void BundleWriter::addSymbolReference(const ParsedInstruction &instruction, EncodedBundle &encoded) {
    const EncodedInstruction &word = instruction.encoded;
    RelocationKind kind = instruction.operation->symbolRelocation;
    int32_t index = object_.findSymbol(word.symbol);
    bool isLocal = index < 0;
    if (isLocal)
        index = object_.findLocalSymbol(word.symbol);
    if (index < 0) {
        isLocal = !object_.defineSymbol(log_, {.name = word.symbol, .location = instruction.location()});
        index = static_cast<int32_t>(isLocal ? object_.localSymbols.size() : object_.elfSymbols.size()) - 1;
    }
    const int position = encoded.unitStart[instruction.operation->unit] + word.symbolField.position - 8;
    // Until the target is known, a branch holds the byte of its bundle in which the field begins.
    if (kind == RelocationKind::Branch)
        encoded.setBits(position, static_cast<uint64_t>(position) / 8);
    if (isLocal)
        kind = static_cast<RelocationKind>(static_cast<int>(kind) +
                                           static_cast<int>(RelocationKind::LocalLoadLow) -
                                           static_cast<int>(RelocationKind::LoadLow));
    object_.relocations.push_back({.offset = object_.location(),
                                   .sectionIndex = object_.currentSection,
                                   .bitPosition = position,
                                   .symbolIndex = static_cast<uint32_t>(index),
                                   .line = instruction.source.line(),
                                   .file = instruction.source.file(),
                                   .width = word.symbolField.width,
                                   .kind = kind});
}

void BundleWriter::addBranchField(const ParsedInstruction &instruction, const EncodedBundle &encoded,
                                  bool isCounting) {
    const EncodedInstruction &word = instruction.encoded;
    const int position = encoded.unitStart[BRU] + word.branchSizeField.position - 8;
    const uint64_t bit = uint64_t{8} * object_.location() + static_cast<uint64_t>(position);
    if (!word.label.empty())
        labelFields_.push_back(
            {object_.currentSection, bit, std::string(word.label), instruction.location()});
    else if (!instruction.operation->endsAtLabel && !isCounting && platform_.delaySlots > 0)
        branchSize_ = {object_.currentSection, bit, platform_.delaySlots - 1, 0, instruction.location()};
}

void BundleWriter::countBranchSize(uint32_t bytes, uint32_t cycles) {
    if (!branchSize_)
        return;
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
    const auto field = static_cast<uint32_t>(bytes) << bit % 8;
    data[bit / 8] |= static_cast<uint8_t>(field);
    if (field > 0xFF)
        data[bit / 8 + 1] |= static_cast<uint8_t>(field >> 8);
}

void BundleWriter::fillLabelFields() {
    std::erase_if(labelFields_, [this](const LabelField &field) {
        const int32_t *bytes = labels.findAdjustment(field.label);
        if (bytes != nullptr)
            fillByteField(field.section, field.bit, *bytes, field.location);
        return bytes != nullptr;
    });
}

void BundleWriter::finish() {
    fillLabelFields();
    for (const LabelField &field : labelFields_)
        log_.report(Log::ERR_UNDEFINED_LOCAL_SYMBOL(field.label));
    labelFields_.clear();
}
