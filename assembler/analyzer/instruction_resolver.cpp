#include "assembler/analyzer/instruction_resolver.h"

#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <array>

using tables::ResourceUse;
using tables::UseKind;
using enum tables::ClassFlags;

namespace {

constexpr int32_t accumulatorDelay = 5;

void move(ResourceUse &use, int32_t cycles) {
    use.fromCycle += cycles;
    use.toCycle += cycles;
}

// What formats have for a number that selects a variant. No format has a byte 1.
char digitOf(int32_t number) {
    return 0 <= number && number <= 9 ? static_cast<char>('0' + number) : '\1';
}

// Reads one or two digits; -1 if there are none.
int32_t takeNumber(std::string_view &text) {
    int32_t number = -1;
    for (int i = 0; i < 2 && !text.empty() && isDigit(text.front()); ++i) {
        number = std::max(number, 0) * 10 + (text.front() - '0');
        text.remove_prefix(1);
    }
    return number;
}

// In the first generation a part is a word. An X16 element is half of one, but where a row becomes a column
// or the other way round, the row is told by its half of the register.
int32_t toWord(int32_t element, std::string_view mnemonic, size_t operand) {
    const bool writesColumn = mnemonic.ends_with("VRC.X16");
    if (writesColumn || mnemonic.ends_with("VCR.X16"))
        return (operand == 0) == writesColumn ? element / 2 : element * 2;
    return mnemonic.ends_with(operand == 0 ? "CPIV.X16" : "CPVI.X16") ? element / 2 : element;
}

// How many registers behind the first one CMU.CPZV clears as well.
int32_t furtherRegisters(const TimedVariant &variant, size_t operand) {
    const auto next = static_cast<char>(variant.format >> 8 * (operand + 1));
    return isDigit(next) ? next - '0' : 0;
}

void delayForAccumulator(std::vector<ResourceUse> &uses, size_t operandCount) {
    // Which uses wait depends on where the format has the accumulated value.
    constexpr std::array<size_t, 4> late = {0, 4, 7, 8};
    constexpr std::array<size_t, 4> early = {0, 3, 5, 6};
    const bool isLate = uses.front().fromCycle == 4 && operandCount >= 3;
    const bool isEarly = uses.front().fromCycle == 2 && operandCount >= 2;
    if (isLate || isEarly)
        for (size_t index : isLate ? late : early)
            if (index < uses.size())
                move(uses[index], accumulatorDelay);
}

// Only the first such use is split; others occupy their resource throughout.
void splitReadAndWrite(std::vector<ResourceUse> &uses) {
    auto use = std::ranges::find(uses, UseKind::ReadWrite, &ResourceUse::kind);
    ResourceUse read = *use;
    read.kind = UseKind::Read;
    read.toCycle = read.fromCycle;
    use->kind = UseKind::Write;
    use->fromCycle = use->toCycle;
    uses.insert(use, read);
}

} // namespace

void InstructionResolver::resolve(int32_t entryIndex, std::span<const Operand> operands,
                                  bool followsAccumulation, ResolvedInstruction &result) const {
    const TimedMnemonic &timed = table_.timed(entryIndex);
    std::array<NamedResource, Operands::Capacity> named;
    for (size_t i = 0; i < operands.size(); ++i)
        named[i] = operandResource(operands[i], timed, i);
    const TimedVariant *variant = &timed.variants.front();
    const size_t matched = chooseVariant({named.data(), operands.size()}, timed.variants, variant);
    result.entryIndex = variant->index;
    result.flags = variant->flags;
    result.uses.assign(variant->uses.begin(), variant->uses.end());
    result.isUnresolved = false;
    result.changesTheLoop = false;
    result.writtenElement = !operands.empty() && named[0].letter == 'c' ? timed.elementBytes[0] : uint8_t{0};

    for (size_t i = 0; i < std::min(matched, result.uses.size()); ++i) {
        const int32_t resource = named[i].id;
        if (registry_.ids().integerGroup.lo <= resource && resource <= registry_.ids().vectorGroup.hi) {
            if (result.uses[i].first < 0) // else this operand has no use of its own
                bindRegister(result.uses[i], resource, partsOf(named[i].letter, timed, *variant, i));
        } else if (variant->flags & NamesRegisters) {
            if (!bindNamed(operands, i, result))
                return;
        } else if ((variant->flags & NamesRegisterRun) && i == 0 && operands.size() >= 2) {
            bindRun(operands, result.uses[0]);
            ++i; // the count
        }
    }
    if (followsAccumulation && (variant->flags & ReadsAccumulator))
        delayForAccumulator(result.uses, operands.size());
    if (variant->readsAndWrites)
        splitReadAndWrite(result.uses);
    result.hasOpenUse =
        std::ranges::any_of(result.uses, [](const ResourceUse &use) { return use.first < 0; });
    result.isUnresolved = result.hasOpenUse && operands.size() != matched && operands.size() > 1;
}

InstructionResolver::NamedResource
InstructionResolver::operandResource(const Operand &operand, const TimedMnemonic &timed, size_t index) const {
    const ResourceIds &ids = registry_.ids();
    if (operand.kind == Operand::IntegerRegister)
        return {ids.integerGroup.lo + operand.value, 'i', 'i'};
    if (operand.kind == Operand::VectorRegister)
        return {registry_.vectorPart(operand.value, 0), 'v', 'v'};
    if (operand.kind == Operand::Decimal)
        return {registry_.size() + operand.value, 'm', digitOf(operand.value)};
    int32_t id = elementId(operand.text(), timed, index);
    if (id < 0)
        id = registry_.resourceId(upperCase(operand.text()));
    const char letter = registry_.letterOf(id, operand.text().find('.') != std::string_view::npos);
    return {id, letter, letter == 'm' ? digitOf(id - registry_.size()) : letter};
}

// The part of a vector register that an operand such as V3.2 names; -1 for other operands.
int32_t InstructionResolver::elementId(std::string_view text, const TimedMnemonic &timed,
                                       size_t index) const {
    if (text.empty() || toUpper(text.front()) != 'V')
        return -1;
    text.remove_prefix(1);
    const int32_t number = takeNumber(text);
    if (number < 0 || !text.starts_with('.'))
        return -1;
    text.remove_prefix(1);
    int32_t element = 0;
    if (!parseInt32(text, element) || element < 0)
        return -1;
    int32_t part = element;
    if (chip_.isFirstGeneration())
        part = toWord(element, table_[timed.variants.front().index].mnemonic(), index);
    else if (element * timed.elementBytes[index] < registry_.ids().partsPerVector)
        part = element * timed.elementBytes[index];
    return part < registry_.ids().partsPerVector ? registry_.vectorPart(number, part) : registry_.size();
}

// Returns how many operands, from the first on, fit the format of the variant. The last of them may be a
// number that selects one.
size_t InstructionResolver::chooseVariant(std::span<const NamedResource> operands,
                                          std::span<const TimedVariant> variants,
                                          const TimedVariant *&chosen) {
    uint64_t format = 0;
    for (size_t i = 0; i < operands.size(); ++i)
        format |= uint64_t{static_cast<uint8_t>(operands[i].letter)} << 8 * i;
    for (size_t length = operands.size(); length > 0; --length) {
        const int shift = static_cast<int>(8 * (length - 1));
        const uint64_t before = (uint64_t{1} << shift) - 1;
        for (char last : {operands[length - 1].letter, operands[length - 1].digit}) {
            const uint64_t wanted = (format & before) | uint64_t{static_cast<uint8_t>(last)} << shift;
            for (const TimedVariant &variant : variants) {
                if ((variant.format & (before << 8 | 0xFF)) == wanted) {
                    chosen = &variant;
                    return length;
                }
            }
        }
    }
    return 0;
}

// How much of the vector registers an operand covers; 0 if the timings tell.
int32_t InstructionResolver::partsOf(char letter, const TimedMnemonic &timed, const TimedVariant &variant,
                                     size_t index) const {
    if (letter == 'c')
        return timed.elementBytes[index];
    if (letter != 'v' || registry_.ids().timingsCountParts)
        return 0;
    return registry_.ids().partsPerVector * (1 + furtherRegisters(variant, index));
}

void InstructionResolver::bindRegister(ResourceUse &use, int32_t resource, int32_t parts) const {
    if (parts > 0) // the timings may know of more that is written, such as a column of several registers
        use.last = use.kind == UseKind::Read ? parts - 1 : std::max(use.last, parts - 1);
    use.first = resource - use.first - 1;
    use.last += use.first;
    const ResourceIds &ids = registry_.ids();
    const ResourceRange &group = ids.integerGroup.contains(resource) ? ids.integerGroup : ids.vectorGroup;
    if (use.last > group.hi) // runs on from the first register
        use.last = group.lo + use.last - group.hi - 1;
}

// False if the analysis can't go on behind this instruction.
bool InstructionResolver::bindNamed(std::span<const Operand> operands, size_t index,
                                    ResolvedInstruction &result) const {
    ResourceUse &use = result.uses[index];
    if (use.first >= 0) // this operand has no use of its own
        return true;
    const std::optional<int32_t> name = registry_.findNamed(upperCase(operands[index].text()));
    if (!name)
        return true;
    const ResourceRange range = registry_.named(*name, *name);
    use.first = range.lo;
    use.last = range.hi;
    if (!(table_.flags(result.entryIndex) & WritesLoopControl))
        return true;
    if (registry_.isLoopControl(use.first))
        move(use, 1);
    result.changesTheLoop =
        use.first == registry_.ids().loopControl.lo || use.first == registry_.ids().loopEnd;
    return !result.changesTheLoop;
}

void InstructionResolver::bindRun(std::span<const Operand> operands, ResourceUse &use) const {
    const std::optional<int32_t> name = registry_.findNamed(upperCase(operands[0].text()));
    if (!name)
        return;
    int32_t count = 0;
    parseInt32(operands[1].text(), count);
    const ResourceRange range = registry_.named(*name, *name + std::clamp(count, 0, registry_.size()));
    use.first = range.lo;
    use.last = range.hi;
    for (int32_t id = use.first; id <= use.last; ++id)
        if (registry_.isLoopControl(id))
            return move(use, 1);
}
