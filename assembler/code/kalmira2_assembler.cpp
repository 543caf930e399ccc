/*
 * Gathers instructions from code lines in pending_ and writes each bundle once it is complete. A
 * label, or an instruction line that doesn't start with ||, closes the bundle: assembleBundle()
 * checks it, then either writes NOPs or encodes the instructions, and both ways end in
 * emitBundle() and the writer. counters_ follows delay slots and latencies and has to move with
 * what is written. The last bundle may have no such line behind it: reportUnusedAliases() closes
 * it and has to come before finish(), which doesn't.
 */
#include "assembler/code/kalmira2_assembler.h"

#include "assembler/code/pipe_checks.h"
#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <span>

using enum tables::ClassFlags;

namespace {

constexpr std::string_view pipeSeparator = "||";
constexpr int32_t defaultRepeats = 15;
// Every instruction behind the eighth is an error, so a bundle that goes on for ever needn't be kept.
constexpr size_t mostInstructions = 1000;

int32_t repeatCount(const ParsedInstruction &instruction) {
    int32_t count = 1;
    parseInt32(instruction.operandText, count);
    // 0 stands for 15 repeats, and a negative count becomes 1.
    return count == 0 ? defaultRepeats : std::max(count, 1);
}

} // namespace

Kalmira2Assembler::Kalmira2Assembler(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object,
                                     SectionState &section, Analyzer *analyzer, const AsmOptions &options)
    : log_(log), platform_(platform), object_(object), section_(section), analyzer_(analyzer),
      options_(options), operations_(platform, *options.chipVersion, analyzer ? &analyzer->table() : nullptr),
      encoder_(log, platform), writer_(log, platform, object, section, options),
      counters_(platform.delaySlots), aliases_(log, object),
      labels_(log, object, operations_, writer_.labels, aliases_), alignment_(options.codeAlignment) {}

void Kalmira2Assembler::PendingBundle::add(const Operation &operation, const SourceLine &source,
                                           std::string_view operandText) {
    instructions.emplace_back(operation, source, operandText);
    classFlags |= operation.classFlags;
    latency = std::max(latency, operation.latency);
    if (operation.classFlags & BundleRepeat)
        repeats = repeatCount(instructions.back());
}

void Kalmira2Assembler::PendingBundle::clear() {
    instructions.clear();
    classFlags = 0;
    latency = 0;
    repeats = 1;
    endsOnBoundary = false;
}

void Kalmira2Assembler::leaveSection() {
    Section &current = object_.current();
    current.alignment = std::max(current.alignment, section_.alignment);
}

void Kalmira2Assembler::finish() {
    leaveSection();
    writer_.patchLocalLabelFields();
}

void Kalmira2Assembler::reportUnusedAliases() {
    assembleBundle();
    aliases_.reportUnused();
}

void Kalmira2Assembler::assembleCodeLine(const SourceLine &line, const LineList &following, bool listing) {
    const std::string_view text = line.text();
    if (isLabelDefinition(text))
        return defineLabel(line);
    if (section_.kind != CodeSection)
        return log_.report(Log::ERR_CODE_LINE_OUTSIDE_CODE_SECTION(line.location()));
    if (text.ends_with(pipeSeparator))
        return log_.report(Log::ERR_LINE_ENDED_INCORRECT(line.location()));
    // Only a line that doesn't continue the pending bundle shows that it is complete.
    // interruption_ stays set when a continuation is refused, so further || lines are refused too
    // until a line starts a new bundle.
    if (!isPipeSeparator(text)) {
        assembleBundle();
        interruption_ = Interruption::None;
    } else if (interruption_ != Interruption::None) {
        return log_.report(Log::ERR_INVALID_CONTINUED_PIPE(
            line.location(), interruption_ == Interruption::Label ? "label" : "preproc directive"));
    }
    const bool isAccepted = text.find(pipeSeparator) == std::string_view::npos
                                ? assembleInstruction(line, "", listing)
                                : splitIntoPipes(line, listing);
    // Unless the run aligns all labels, only a directive can ask for alignment.
    if (isAccepted && !following.empty() &&
        (options_.optimizeLabels || following.frontRun().firstCharacter() == '.'))
        scanAheadForAlignment(following);
}

// The instructions of a line are taken from the last to the first: the bundle's first one is the place that
// messages about the whole bundle name. Returns whether the first one on the line, or all of those that
// continue a bundle, were accepted.
bool Kalmira2Assembler::splitIntoPipes(const SourceLine &line, bool listing) {
    const bool isContinued = isPipeSeparator(line.text());
    std::string_view rest = isContinued ? line.text().substr(pipeSeparator.size()) : line.text();
    pipes_.clear();
    for (size_t end = 0; end != std::string_view::npos; rest.remove_prefix(end + pipeSeparator.size())) {
        end = rest.find(pipeSeparator);
        pipes_.push_back(trim(rest.substr(0, end)));
        if (pipes_.back().empty()) {
            log_.report(Log::ERR_DOUBLE_PIPE(line.location()));
            // The empty instruction goes, and the one before it too: of "A || B || || C" only A is
            // left to assemble.
            pipes_.resize(pipes_.size() - std::min<size_t>(pipes_.size(), 2));
            break;
        }
        // Leaves before the loop's step, where npos + 2 would wrap around to 1.
        if (end == std::string_view::npos)
            break;
    }
    bool isAccepted = false;
    for (size_t i = pipes_.size(); i-- > 0;) {
        const bool isFirstTaken = !isContinued && i + 1 == pipes_.size();
        isAccepted = assembleInstruction(line.withText(pipes_[i]), isFirstTaken ? "" : "|| ", listing);
        // A continuing line stops at the first refusal. Otherwise all are tried, and the last
        // result, that of the first instruction on the line, is the one returned.
        if (isContinued && !isAccepted)
            break;
    }
    return isAccepted;
}

bool Kalmira2Assembler::assembleInstruction(const SourceLine &instruction, std::string_view listedPipe,
                                            bool listing) {
    const std::string_view text = instruction.text();
    if (listing)
        log_.report(Log::INFO_OTHER(object_.location(), listedPipe, text));
    const size_t end = std::min(text.find(' '), text.size());
    const std::string_view mnemonic = text.substr(0, end);
    const Operation *operation = operations_.find(mnemonic);
    if (!operation) {
        log_.report(Log::ERR_INVALID_OPERATION(instruction.location(), mnemonic));
        return false;
    }
    if (operation->isUnsupported || operation->lacksTiming)
        warnOf(*operation, instruction.location());
    if (pending_.instructions.size() == mostInstructions)
        return false;
    size_t operands = end;
    while (operands < text.size() && text[operands] == ' ')
        ++operands;
    pending_.add(*operation, instruction, text.substr(operands));
    return true;
}

void Kalmira2Assembler::warnOf(const Operation &operation, const SourceLocation &location) {
    if (operation.isUnsupported)
        log_.report(Log::WARN_UNSUPPORTED_KALMIRA2_1_INSTR(location, operation.mnemonic));
    if (operation.lacksTiming)
        log_.report(Log::WARN_ANALYZER_INVALID_INSTRUCTION(location, operation.mnemonic));
}

// Whether the bundle has to end where a label can be fetched at once: .lalign and .ealign ask for it, and the
// run can do so for all labels. The parser refuses .ealign, so its effect is seen only in an object that is
// kept in spite of errors.
void Kalmira2Assembler::scanAheadForAlignment(const LineList &following) {
    for (const SourceLine line : following) {
        const std::string_view text = line.text();
        const bool isLabel = isLabelDefinition(text);
        const bool isRequest = text.starts_with(".lalign") || text.starts_with(".ealign");
        // Directives other than those named here decide nothing, so the scan looks past them. The
        // first line that isn't skipped ends it, even a || that continues the bundle; the scan
        // after that line then decides.
        if (text.starts_with('.') && !isLabel && !isRequest && !text.starts_with(".code") &&
            !text.starts_with(".data") && !text.starts_with(".debug"))
            continue;
        if (isRequest || (isLabel && options_.optimizeLabels))
            pending_.endsOnBoundary = true;
        if (text.starts_with(".ealign")) {
            int32_t bytes = 0;
            parseInt32(afterFirstToken(text, operandDelimiters), bytes);
            // This stays in force for later bundles too, and 0 goes back to the option's value.
            alignment_ = bytes == 0 ? options_.codeAlignment : static_cast<uint32_t>(bytes);
        }
        return;
    }
}

void Kalmira2Assembler::defineLabel(const SourceLine &line) {
    // The pending bundle has to be written first, or the label would get the location before it.
    assembleBundle();
    interruption_ = Interruption::Label;
    object_.bundleSinceLabel = false;
    writer_.stalls.start(object_.location());
    const std::string_view text = line.text();
    labels_.define(trimRight(text.substr(0, text.size() - 1)), section_.kind, line.location());
}

void Kalmira2Assembler::assembleBundle() {
    if (pending_.instructions.empty())
        return;
    const ParsedInstruction *swizzle = checkBundleCombination(log_, pending_.instructions);
    // The front is the instruction taken first, so the last accepted one on the bundle's first
    // line. If it is a NOP, no other instruction of the bundle is encoded.
    if (pending_.instructions.front().operation->classFlags & NopClass) {
        assembleNopBundle(pending_.instructions.front());
    } else {
        updateLatencyCounters();
        encodeInstructions();
    }
    // Has to come before clear(), as it still reads the bundle's instructions.
    if (swizzle)
        checkSwizzleVectorInput(log_, pending_.instructions, *swizzle);
    pending_.clear();
}

void Kalmira2Assembler::encodeInstructions() {
    Bundle bundle(pending_.instructions.front().location());
    for (ParsedInstruction &instruction : pending_.instructions) {
        // An instruction that can't be encoded is left out, and the others are still written.
        if (!encoder_.encode(instruction))
            continue;
        // The first one taken keeps its unit, which also keeps the bundle within the eight places
        // of its array.
        if (bundle.words.has(instruction.operation->unit))
            reportUnitUsedMore(log_, instruction);
        else
            bundle.add(instruction);
    }
    if (analyzer_)
        analyze(bundle);
    // The order matters: analyze() has to see the slots left with this bundle included, the bundle
    // then uses up slots of an earlier branch, and only after that does a branch in it open its
    // own, beginning with the next bundle.
    if (!(pending_.classFlags & NopClass))
        counters_.advance(pending_.repeats);
    if (pending_.classFlags & BranchWithDelaySlots)
        counters_.startDelaySlots();
    if (bundle.instructionCount > 0)
        emitBundle(bundle, true);
}

void Kalmira2Assembler::analyze(const Bundle &bundle) {
    // One bit for each of 16 lanes; ANDing leaves those that are in the mask of every instruction.
    uint16_t laneMask = 0xFFFF;
    analyzed_.clear();
    for (const ParsedInstruction *instruction :
         std::span(bundle.instructions).first(bundle.instructionCount)) {
        const Operation &operation = *instruction->operation;
        laneMask &= laneMaskOf(operation.classFlags, instruction->operands);
        analyzed_.push_back({instruction->source, operation.analyzerIndex, operation.unit == VAU,
                             instruction->operands.known()});
    }
    analyzer_->addBundle({analyzed_, pending_.classFlags, laneMask, pending_.repeats,
                          static_cast<int32_t>(counters_.remainingDelaySlots())});
}

void Kalmira2Assembler::updateLatencyCounters() {
    const bool isBranch = pending_.classFlags & BranchWithDelaySlots;
    // countLatency() counts the first run itself, so 4 repeats pass on 3. A bundle with Predicate
    // passes on none.
    const int32_t repeats = pending_.classFlags & Predicate ? 0 : pending_.repeats - 1;
    if (uint32_t late = counters_.countLatency(pending_.latency, isBranch, static_cast<uint32_t>(repeats)))
        log_.report(Log::WARN_SIDE_EFFECTS_AFTER_DELAYSLOTS(pending_.instructions.front().location(), late));
}

// NOP, NOP and a number of cycles, or NOP SYNC, which waits for all results.
void Kalmira2Assembler::assembleNopBundle(const ParsedInstruction &nop) {
    if (equalsIgnoreCase(nop.operandText, "SYNC")) {
        if (counters_.latencyLeft() > 0)
            emitNops(nop.location(), counters_.latencyLeft());
        return;
    }
    uint64_t number = 0;
    NumberType type = NumberType::Decimal;
    const bool isNumber =
        nop.operandText.empty() || (parseNumber(nop.operandText, number, type) && isInteger(type));
    const auto count = static_cast<int64_t>(number);
    // A count has to fit 32 bits with its sign. A negative one that does writes nothing; no
    // operand leaves 0, which becomes a single NOP.
    if (!isNumber || count != static_cast<int32_t>(count))
        return log_.report(Log::ERR_INVALID_NOP_SYNTAX(nop.location()));
    if (count >= 0)
        emitNops(nop.location(), count);
}

void Kalmira2Assembler::emitNops(const SourceLocation &location, int64_t count) {
    writer_.stalls.skip(count);
    if (analyzer_)
        analyzer_->addNops(std::max<int64_t>(count, 1));
    if (count == 0)
        return emitSingleNop(location, true);
    // The option against compressed NOPs only matters in delay slots. The choice is made once, so
    // it holds for the whole count even where that runs past the slots.
    const bool isCompressed = !options_.noCompressedNOPs || !counters_.isInDelaySlots();
    // The room is checked before a byte is written, by an estimate: 40 cycles give 40 / 16 + 1 = 3
    // bytes.
    const int64_t bytes = isCompressed ? count / Bundle::MaximumNopCycles + 1 : count;
    if (!object_.hasRoomFor(static_cast<uint64_t>(bytes)))
        return log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, "The object would become too large"));
    while (count > 0) {
        const uint32_t cyclesPerByte = isCompressed ? Bundle::MaximumNopCycles : 1;
        // Taken from count - 1 so that something is left for the last bundle, which may have to be
        // aligned: 40 cycles give 2 bytes of 16 and leave 8, while 32 give 1 and leave 16.
        const auto equalBytes = static_cast<uint32_t>((count - 1) / cyclesPerByte);
        // This shortcut is only for places where nothing follows the bytes one by one; in delay
        // slots counters_ would have to advance as well.
        if (equalBytes > 0 && !counters_.isInDelaySlots() && !writer_.isCounting()) {
            writer_.writeNops(equalBytes, cyclesPerByte);
            counters_.tick(equalBytes * cyclesPerByte);
            count -= equalBytes * cyclesPerByte;
        }
        int64_t run = isCompressed ? std::min<int64_t>(count, Bundle::MaximumNopCycles) : 0;
        // The last delay slot can be asked to have a NOP of its own.
        const int64_t untilLastSlot = counters_.remainingDelaySlots() - 1;
        // With 5 slots left and 9 cycles to go, the run is cut to 4; the next round gets 0 and
        // puts a single NOP in the last slot, and the other 4 follow as a run. Outside delay slots
        // untilLastSlot is -1 and nothing is cut.
        if (isCompressed && options_.noFinalSlotCompression && untilLastSlot >= 0)
            run = std::min(run, untilLastSlot);
        // A run of 0 stands for a single NOP, which takes one cycle. It is subtracted first, so
        // that a count of 0 marks the last bundle.
        count -= std::max<int64_t>(run, 1);
        if (run == 0)
            emitSingleNop(location, count == 0);
        else
            emitNopRun(location, static_cast<uint32_t>(run), count == 0);
    }
}

void Kalmira2Assembler::emitNopRun(const SourceLocation &location, uint32_t cycles, bool isLast) {
    Bundle run(location);
    run.nopCycles = cycles;
    emitBundle(run, isLast);
    counters_.tick(cycles);
    counters_.advance(cycles);
}

void Kalmira2Assembler::emitSingleNop(const SourceLocation &location, bool isLast) {
    Bundle nop(location);
    nop.words.set(BRU, platform_.nopEncoding);
    emitBundle(nop, isLast);
    counters_.tick(1);
    counters_.advance(1);
}

void Kalmira2Assembler::emitBundle(const Bundle &bundle, bool isLast) {
    // Of the bundles that a NOP is split into, only the last one stands directly before the label,
    // so only that one is aligned.
    if (pending_.endsOnBoundary && isLast)
        writer_.writeAligned(bundle, alignment_);
    else
        writer_.write(bundle);
}
