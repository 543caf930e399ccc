#include "assembler/analyzer/instruction_resolver.h"

#include "assembler/analyzer/vector_elements.h"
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

// The first generation counts the elements of these in halves of the resources' parts.
bool countsHalfParts(std::string_view mnemonic, size_t operand) {
    return (operand == 0 && (mnemonic.ends_with("CPIV.X16") || mnemonic.ends_with("VRC.X16"))) ||
           (operand == 1 && (mnemonic.ends_with("CPVI.X16") || mnemonic.ends_with("VCR.X16")));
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
    std::array<NamedResource, Operands::Capacity> named;
    for (size_t i = 0; i < operands.size(); ++i)
        named[i] = resourceOf(operands[i], entryIndex, i);
    const std::span<const TimedVariant> variants = table_.variantsOf(entryIndex);
    const TimedVariant *variant = &variants.front();
    const size_t matched = chooseVariant({named.data(), operands.size()}, variants, variant);
    result.entryIndex = variant->index;
    result.flags = variant->flags;
    result.uses.assign(variant->uses.begin(), variant->uses.end());
    result.isUnresolved = false;
    result.changesTheLoop = false;

    for (size_t i = 0; i < std::min(matched, result.uses.size()); ++i) {
        const int32_t resource = named[i].id;
        if (registry_.ids().integerGroup.lo <= resource && resource <= registry_.ids().vectorGroup.hi) {
            bindRegister(result.uses[i], named[i]);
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

InstructionResolver::NamedResource InstructionResolver::resourceOf(const Operand &operand, int32_t entryIndex,
                                                                   size_t index) const {
    const ResourceIds &ids = registry_.ids();
    if (operand.kind == Operand::IntegerRegister)
        return {ids.integerGroup.lo + operand.value, 'i', 'i'};
    if (operand.kind == Operand::VectorRegister)
        return {registry_.vectorPart(operand.value, 0), 'v', 'v'};
    if (operand.kind == Operand::Decimal)
        return {registry_.size() + operand.value, 'm', digitOf(operand.value)};
    int32_t id = elementId(operand.text(), table_[entryIndex].mnemonic(), index);
    if (id < 0)
        id = registry_.resourceId(upperCase(operand.text()));
    const char letter = registry_.letterOf(id, operand.text().find('.') != std::string_view::npos);
    return {id, letter, letter == 'm' ? digitOf(id - registry_.size()) : letter};
}

// The part of a vector register that an operand such as V3.2 names; -1 for other operands.
int32_t InstructionResolver::elementId(std::string_view text, std::string_view mnemonic, size_t index) const {
    if (text.empty() || toUpper(text.front()) != 'V')
        return -1;
    text.remove_prefix(1);
    const int32_t number = takeNumber(text);
    if (number < 0 || !text.starts_with('.'))
        return -1;
    text.remove_prefix(1);
    int32_t part = takeNumber(text);
    if (part < 0 || !text.empty())
        return -1;
    if (!chip_.isFirstGeneration())
        part = VectorElements(mnemonic, registry_.ids().bytesPerPart).toPartIndex(part);
    else if (countsHalfParts(mnemonic, index))
        part /= 2;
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

void InstructionResolver::bindRegister(ResourceUse &use, const NamedResource &operand) const {
    if (use.first >= 0) // this operand has no use of its own
        return;
    if (operand.letter == 'c') // its timings are in bytes, whatever the parts
        use.last = std::max((use.last + 1) / registry_.ids().bytesPerPart, 1) - 1;
    use.first = operand.id - use.first - 1;
    use.last += use.first;
    const ResourceIds &ids = registry_.ids();
    const ResourceRange &group = ids.integerGroup.contains(operand.id) ? ids.integerGroup : ids.vectorGroup;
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
