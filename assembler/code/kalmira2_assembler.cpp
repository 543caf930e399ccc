#include "assembler/code/kalmira2_assembler.h"

#include "assembler/analyzer/analyzer.h"
#include "assembler/code/aliases.h"
#include "assembler/code/bundle_writer.h"
#include "assembler/code/cycle_counters.h"
#include "assembler/code/operand_encoder.h"
#include "assembler/code/operation_table.h"
#include "assembler/code/pipe_checks.h"
#include "assembler/text/numbers.h"
#include "assembler/text/predefined_symbols.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <utility>

using enum tables::ClassFlags;

namespace {

constexpr std::string_view pipeSeparator = "||";
constexpr int32_t defaultRepeats = 15;
// Every instruction behind the eighth is an error, so a bundle that goes on for ever needn't be kept.
constexpr size_t mostInstructions = 1000;

int32_t repeatCount(const ParsedInstruction &instruction) {
    int32_t count = 1;
    parseInt32(instruction.operandText, count);
    return count == 0 ? defaultRepeats : std::max(count, 1);
}

// The instructions that run in one cycle, as long as lines are added to them.
struct PendingBundle {
    void add(const Operation &operation, const SourceLine &source, std::string_view operandText) {
        instructions.emplace_back(operation, source, operandText);
        classFlags |= operation.classFlags;
        latency = std::max(latency, operation.latency);
        if (operation.classFlags & BundleRepeat)
            repeats = repeatCount(instructions.back());
    }
    void clear() {
        instructions.clear();
        classFlags = 0;
        latency = 0;
        repeats = 1;
        endsOnBoundary = false;
    }

    std::vector<ParsedInstruction> instructions;
    uint64_t classFlags = 0; // of all of them
    uint32_t latency = 0;    // of the slowest
    int32_t repeats = 1;     // how many times the bundle runs
    bool endsOnBoundary = false;
};

} // namespace

struct Kalmira2Assembler::State {
    State(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object, SectionState &section,
          Analyzer *analyzer, const AsmOptions &options)
        : log(log), platform(platform), object(object), section(section), analyzer(analyzer),
          options(options),
          operations(platform, *options.chipVersion, analyzer ? &analyzer->table() : nullptr),
          encoder(log, platform), writer(log, platform, object, section, options),
          counters(platform.delaySlots), aliases(log, object), alignment(options.codeAlignment) {}

    void assembleCodeLine(const SourceLine &line, const LineList &following, bool listing);
    bool splitIntoPipes(const SourceLine &line, bool listing);
    bool assembleInstruction(const SourceLine &instruction, std::string_view listedPipe, bool listing);
    void warnOf(const Operation &operation, const SourceLocation &location);
    void scanAheadForAlignment(const LineList &following);

    void defineLabel(const SourceLine &line);
    bool checkLabelName(std::string_view name, const SourceLocation &location);
    void endFunction();
    void markFunction();

    void assembleBundle();
    void encodeInstructions();
    void analyze(const Bundle &bundle);
    void updateLatencyCounters();
    void assembleNopBundle(const ParsedInstruction &nop);
    void emitNops(const SourceLocation &location, int64_t count);
    void emitNopRun(const SourceLocation &location, uint32_t cycles, bool isLast);
    void emitSingleNop(const SourceLocation &location, bool isLast);
    // Only the last bundle that the pending one makes can have to end on a boundary.
    void write(const Bundle &bundle, bool isLast);

    Log::LogContext &log;
    const AsmPlatform &platform;
    ObjectFile &object;
    SectionState &section;
    Analyzer *analyzer; // null if the run has none
    const AsmOptions &options;

    OperationTable operations;
    OperandEncoder encoder;
    BundleWriter writer;
    CycleCounters counters;
    Aliases aliases;
    PendingBundle pending;
    std::vector<std::string_view> pipes;       // of the line that is being split
    std::vector<AnalyzedInstruction> analyzed; // of the bundle that is being closed

    uint32_t alignment; // what bundles in front of a label end on
    Interruption interruption = Interruption::None;
    // By section, in elfSymbols: the code labels whose function hasn't ended yet, as far as they are of one.
    std::unordered_map<uint32_t, std::vector<uint32_t>> functionSymbols;
    std::unordered_map<uint32_t, size_t> searchedSymbols; // how many of them markFunction has been through
    bool functionEndSeen = false;
};

Kalmira2Assembler::Kalmira2Assembler(Log::LogContext &log, const AsmPlatform &platform, ObjectFile &object,
                                     SectionState &section, Analyzer *analyzer, const AsmOptions &options)
    : state_(std::make_unique<State>(log, platform, object, section, analyzer, options)) {}

Kalmira2Assembler::~Kalmira2Assembler() = default;

void Kalmira2Assembler::assembleCodeLine(const SourceLine &line, const LineList &following, bool listing) {
    state_->assembleCodeLine(line, following, listing);
}

void Kalmira2Assembler::assembleBundle() {
    state_->assembleBundle();
}

void Kalmira2Assembler::leaveSection() {
    Section &current = state_->object.current();
    current.alignment = std::max(current.alignment, state_->section.alignment);
}

void Kalmira2Assembler::finish() {
    leaveSection();
    state_->writer.fillLabelFields();
}

void Kalmira2Assembler::addAlias(std::string_view target, std::string_view name, const SourceLine &line) {
    state_->aliases.add(target, name, line);
}

void Kalmira2Assembler::reportUnusedAliases() {
    state_->assembleBundle();
    state_->aliases.reportUnused();
}

void Kalmira2Assembler::setInterruption(Interruption what) {
    state_->interruption = what;
}

void Kalmira2Assembler::cancelBranchSize() {
    state_->writer.cancelBranchSize();
}

bool Kalmira2Assembler::takeFunctionEnd() {
    return std::exchange(state_->functionEndSeen, false);
}

void Kalmira2Assembler::State::assembleCodeLine(const SourceLine &line, const LineList &following,
                                                bool listing) {
    const std::string_view text = line.text();
    if (isLabelDefinition(text))
        return defineLabel(line);
    if (section.kind != CodeSection)
        return log.report(Log::ERR_CODE_LINE_OUTSIDE_CODE_SECTION(line.location()));
    if (text.ends_with(pipeSeparator))
        return log.report(Log::ERR_LINE_ENDED_INCORRECT(line.location()));
    if (!isPipeSeparator(text)) {
        assembleBundle();
        interruption = Interruption::None;
    } else if (interruption != Interruption::None) {
        return log.report(Log::ERR_INVALID_CONTINUED_PIPE(
            line.location(), interruption == Interruption::Label ? "label" : "preproc directive"));
    }
    const bool isAccepted = text.find(pipeSeparator) == std::string_view::npos
                                ? assembleInstruction(line, "", listing)
                                : splitIntoPipes(line, listing);
    // Unless the run aligns all labels, only a directive can ask for alignment.
    if (isAccepted && !following.empty() &&
        (options.optimizeLabels || following.frontRun().firstCharacter() == '.'))
        scanAheadForAlignment(following);
}

// The instructions of a line are taken from the last to the first: the bundle's first one is the place that
// messages about the whole bundle name. Returns whether the first one on the line, or all of those that
// continue a bundle, were accepted.
bool Kalmira2Assembler::State::splitIntoPipes(const SourceLine &line, bool listing) {
    const bool isContinued = isPipeSeparator(line.text());
    std::string_view rest = isContinued ? line.text().substr(pipeSeparator.size()) : line.text();
    pipes.clear();
    for (size_t end = 0; end != std::string_view::npos; rest.remove_prefix(end + pipeSeparator.size())) {
        end = rest.find(pipeSeparator);
        pipes.push_back(trim(rest.substr(0, end)));
        if (pipes.back().empty()) {
            log.report(Log::ERR_DOUBLE_PIPE(line.location()));
            pipes.resize(pipes.size() - std::min<size_t>(pipes.size(), 2));
            break;
        }
        if (end == std::string_view::npos)
            break;
    }
    bool isAccepted = false;
    for (size_t i = pipes.size(); i-- > 0;) {
        const bool isFirstTaken = !isContinued && i + 1 == pipes.size();
        isAccepted = assembleInstruction(line.withText(pipes[i]), isFirstTaken ? "" : "|| ", listing);
        if (isContinued && !isAccepted)
            break;
    }
    return isAccepted;
}

bool Kalmira2Assembler::State::assembleInstruction(const SourceLine &instruction, std::string_view listedPipe,
                                                   bool listing) {
    const std::string_view text = instruction.text();
    if (listing)
        log.report(Log::INFO_OTHER(object.location(), listedPipe, text));
    const size_t end = std::min(text.find(' '), text.size());
    const std::string_view mnemonic = text.substr(0, end);
    const Operation *operation = operations.find(mnemonic);
    if (!operation) {
        log.report(Log::ERR_INVALID_OPERATION(instruction.location(), mnemonic));
        return false;
    }
    if (operation->isUnsupported || operation->lacksTiming)
        warnOf(*operation, instruction.location());
    if (pending.instructions.size() == mostInstructions)
        return false;
    size_t operands = end;
    while (operands < text.size() && text[operands] == ' ')
        ++operands;
    pending.add(*operation, instruction, text.substr(operands));
    return true;
}

void Kalmira2Assembler::State::warnOf(const Operation &operation, const SourceLocation &location) {
    if (operation.isUnsupported)
        log.report(Log::WARN_UNSUPPORTED_KALMIRA2_1_INSTR(location, operation.mnemonic));
    if (operation.lacksTiming)
        log.report(Log::WARN_ANALYZER_INVALID_INSTRUCTION(location, operation.mnemonic));
}

// Whether the bundle has to end where a label can be fetched at once: .lalign and .ealign ask for it, and the
// run can do so for all labels.
void Kalmira2Assembler::State::scanAheadForAlignment(const LineList &following) {
    for (const SourceLine line : following) {
        const std::string_view text = line.text();
        const bool isLabel = isLabelDefinition(text);
        const bool isRequest = text.starts_with(".lalign") || text.starts_with(".ealign");
        if (text.starts_with('.') && !isLabel && !isRequest && !text.starts_with(".code") &&
            !text.starts_with(".data") && !text.starts_with(".debug"))
            continue;
        if (isRequest || (isLabel && options.optimizeLabels))
            pending.endsOnBoundary = true;
        if (text.starts_with(".ealign")) {
            int32_t bytes = 0;
            parseInt32(afterFirstToken(text, operandDelimiters), bytes);
            alignment = bytes == 0 ? options.codeAlignment : static_cast<uint32_t>(bytes);
        }
        return;
    }
}

void Kalmira2Assembler::State::defineLabel(const SourceLine &line) {
    assembleBundle();
    interruption = Interruption::Label;
    object.bundleSinceLabel = false;
    writer.stalls.start(object.location());
    const std::string_view name = trimRight(line.text().substr(0, line.text().size() - 1));
    if (!checkLabelName(name, line.location()))
        return;
    writer.labels.add(name, object.currentSection);
    if (object.currentSection == 0)
        return log.report(Log::ERR_LABEL_OUTSIDE_SECTION(line.location()));

    const bool isData = section.kind == DataSection;
    const std::optional<uint32_t> elfSymbol =
        object.defineSymbol(log, {.name = name,
                                  .location = line.location(),
                                  .value = object.location(),
                                  .size = isData ? 4u : 0u,
                                  .type = isData ? ObjectType : NoType,
                                  .sectionIndex = object.currentSection});
    aliases.labelDefined(name);
    if (elfSymbol && (isData || section.kind == NoBitsSection))
        ++object.dataLabelCount;
    if (elfSymbol && section.kind == CodeSection)
        functionSymbols[object.currentSection].push_back(*elfSymbol);
    if (name.starts_with(".Lfunc_end"))
        endFunction();
    if (object.isAtFunctionBegin(object.location()))
        markFunction();
}

bool Kalmira2Assembler::State::checkLabelName(std::string_view name, const SourceLocation &location) {
    constexpr std::string_view what = "Label name";
    if (name.empty() || name == ".I") // which marks the rest of the name
        log.report(Log::ERR_FILEERR_GENERAL_STRING(location, "Label without a name"));
    else if (isDeprecatedPredefinedSymbol(name, log))
        log.report(Log::ERR_ALREADY_DEFINED_SYMBOL(location, what));
    else if (writer.labels.contains(name))
        log.report(Log::ERR_ALREADY_DEFINED_LABEL(location, what));
    else if (operations.isMnemonic(name))
        log.report(Log::ERR_CANNOT_BE_KEYWORD(location, what));
    else
        return true;
    return false;
}

// The function that was begun last in this section ends here.
void Kalmira2Assembler::State::endFunction() {
    functionEndSeen = true;
    std::vector<uint32_t> &symbols = functionSymbols[object.currentSection];
    while (!symbols.empty()) {
        ElfSymbol &symbol = object.elfSymbols[symbols.back()];
        symbols.pop_back();
        if (symbol.type() == FunctionType && symbol.size == 0) {
            symbol.size = object.location() - symbol.value;
            break;
        }
    }
    size_t &searched = searchedSymbols[object.currentSection];
    searched = std::min(searched, symbols.size());
}

// The global label in front of ".Lfunc_begin", at the same place, is that of a function.
void Kalmira2Assembler::State::markFunction() {
    const std::vector<uint32_t> &symbols = functionSymbols[object.currentSection];
    const size_t searched = std::exchange(searchedSymbols[object.currentSection], symbols.size());
    for (size_t i = symbols.size(); i-- > searched;) {
        ElfSymbol &symbol = object.elfSymbols[symbols[i]];
        if (symbol.value != object.location())
            return;
        if (symbol.binding() == GlobalBinding) {
            symbol.setType(FunctionType);
            return;
        }
    }
}

void Kalmira2Assembler::State::assembleBundle() {
    if (pending.instructions.empty())
        return;
    const ParsedInstruction *swizzle = checkBundleCombination(log, pending.instructions);
    if (pending.instructions.front().operation->classFlags & NopClass) {
        assembleNopBundle(pending.instructions.front());
    } else {
        updateLatencyCounters();
        encodeInstructions();
    }
    if (swizzle)
        checkSwizzleVectorInput(log, pending.instructions, *swizzle);
    pending.clear();
}

void Kalmira2Assembler::State::encodeInstructions() {
    Bundle bundle(pending.instructions.front().location());
    for (ParsedInstruction &instruction : pending.instructions) {
        if (!encoder.encode(instruction))
            continue;
        if (bundle.words.has(instruction.operation->unit))
            reportUnitUsedMore(log, instruction);
        else
            bundle.add(instruction);
    }
    if (analyzer)
        analyze(bundle);
    if (!(pending.classFlags & NopClass))
        counters.advance(pending.repeats);
    if (pending.classFlags & BranchWithDelaySlots)
        counters.startDelaySlots();
    if (bundle.instructionCount > 0)
        write(bundle, true);
}

void Kalmira2Assembler::State::analyze(const Bundle &bundle) {
    uint16_t laneMask = 0xFFFF;
    analyzed.clear();
    for (const ParsedInstruction *instruction :
         std::span(bundle.instructions).first(bundle.instructionCount)) {
        const Operation &operation = *instruction->operation;
        laneMask &= laneMaskOf(operation.classFlags, instruction->operands);
        analyzed.push_back({instruction->source, operation.analyzerIndex, operation.unit == VAU,
                            instruction->operands.known()});
    }
    analyzer->addBundle({analyzed, pending.classFlags, laneMask, pending.repeats,
                         static_cast<int32_t>(counters.remainingDelaySlots())});
}

void Kalmira2Assembler::State::updateLatencyCounters() {
    const bool isBranch = pending.classFlags & BranchWithDelaySlots;
    const int32_t repeats = pending.classFlags & Predicate ? 0 : pending.repeats - 1;
    if (uint32_t late = counters.countLatency(pending.latency, isBranch, static_cast<uint32_t>(repeats)))
        log.report(Log::WARN_SIDE_EFFECTS_AFTER_DELAYSLOTS(pending.instructions.front().location(), late));
}

// NOP, NOP and a number of cycles, or NOP SYNC, which waits for all results.
void Kalmira2Assembler::State::assembleNopBundle(const ParsedInstruction &nop) {
    if (equalsIgnoreCase(nop.operandText, "SYNC")) {
        if (counters.latencyLeft() > 0)
            emitNops(nop.location(), counters.latencyLeft());
        return;
    }
    uint64_t number = 0;
    NumberType type = NumberType::Decimal;
    const bool isNumber =
        nop.operandText.empty() || (parseNumber(nop.operandText, number, type) && isInteger(type));
    const auto count = static_cast<int64_t>(number);
    if (!isNumber || count != static_cast<int32_t>(count))
        return log.report(Log::ERR_INVALID_NOP_SYNTAX(nop.location()));
    if (count >= 0)
        emitNops(nop.location(), count);
}

void Kalmira2Assembler::State::emitNops(const SourceLocation &location, int64_t count) {
    writer.stalls.skip(count);
    if (analyzer)
        analyzer->addNops(std::max<int64_t>(count, 1));
    if (count == 0)
        return emitSingleNop(location, true);
    const bool isCompressed = !options.noCompressedNOPs || !counters.isInDelaySlots();
    const int64_t bytes = isCompressed ? count / Bundle::MaximumNopCycles + 1 : count;
    if (!object.hasRoomFor(static_cast<uint64_t>(bytes)))
        return log.report(Log::ERR_FILEERR_GENERAL_STRING(location, "The object would become too large"));
    while (count > 0) {
        const uint32_t cyclesPerByte = isCompressed ? Bundle::MaximumNopCycles : 1;
        const auto equalBytes = static_cast<uint32_t>((count - 1) / cyclesPerByte);
        if (equalBytes > 0 && !counters.isInDelaySlots() && !writer.isCounting()) {
            writer.writeNops(equalBytes, cyclesPerByte);
            counters.tick(equalBytes * cyclesPerByte);
            count -= equalBytes * cyclesPerByte;
        }
        int64_t run = isCompressed ? std::min<int64_t>(count, Bundle::MaximumNopCycles) : 0;
        // The last delay slot can be asked to have a NOP of its own.
        const int64_t untilLastSlot = counters.remainingDelaySlots() - 1;
        if (isCompressed && options.noFinalSlotCompression && untilLastSlot >= 0)
            run = std::min(run, untilLastSlot);
        count -= std::max<int64_t>(run, 1);
        if (run == 0)
            emitSingleNop(location, count == 0);
        else
            emitNopRun(location, static_cast<uint32_t>(run), count == 0);
    }
}

void Kalmira2Assembler::State::emitNopRun(const SourceLocation &location, uint32_t cycles, bool isLast) {
    Bundle run(location);
    run.nopCycles = cycles;
    write(run, isLast);
    counters.tick(cycles);
    counters.advance(cycles);
}

void Kalmira2Assembler::State::emitSingleNop(const SourceLocation &location, bool isLast) {
    Bundle nop(location);
    nop.words.set(BRU, platform.nopEncoding);
    write(nop, isLast);
    counters.tick(1);
    counters.advance(1);
}

void Kalmira2Assembler::State::write(const Bundle &bundle, bool isLast) {
    if (pending.endsOnBoundary && isLast)
        writer.writeAligned(bundle, alignment);
    else
        writer.write(bundle);
}
