/*
 * Picks the timing table of a chip and serves its entries, with the forced load delay applied on
 * the way out. indexOf() turns a mnemonic into the index of its first entry; timed() takes that
 * index and has prepare() build the variants on the first request. The uses in the variants and
 * both latencies come through use(), so they agree on the delay, whereas operator[] gives the raw
 * entry without it.
 */
#include "assembler/analyzer/analyzer_table.h"

#include "assembler/analyzer/vector_elements.h"
#include "assembler/chips/platform.h"

#include <algorithm>

namespace {

tables::TimingTableId timingTableOf(ChipFamily family) {
    switch (family) {
    case ChipFamily::KT7310:
    case ChipFamily::KT7x5x:
        return tables::TimingTableId::KT7xxx;
    case ChipFamily::KT7x8x:
    case ChipFamily::CV6130xx:
        return tables::TimingTableId::KT7x8x;
    case ChipFamily::CV6470xx:
        return tables::TimingTableId::CV6470xx;
    case ChipFamily::CV8120xx:
        return tables::TimingTableId::CV8120xx;
    case ChipFamily::CV9240xx:
        return tables::TimingTableId::CV9240xx;
    }
    return {};
}

// The cycle in which loaded data arrives, and the one behind it. Only these move with the delay.
constexpr int32_t loadCycle = 6;

// With a delay of 4, cycle 6 becomes 4 and cycle 7 becomes 5, while 5 and 8 stay as they are.
int32_t moveLoadCycle(int32_t cycle, int32_t delay) {
    return cycle == loadCycle || cycle == loadCycle + 1 ? cycle - loadCycle + delay : cycle;
}

} // namespace

AnalyzerTable::AnalyzerTable(const ChipVersion &chip, std::optional<int32_t> forceLoadDelay)
    : id_(timingTableOf(chip.family)), entries_(tables::analyzerEntries(id_)),
      forms_(makePlatform(chip).forms), vectorBytes_(makePlatform(chip).maxElementIndex + 1),
      positions_(entries_.size()) {
    if (!chip.isFirstGeneration())
        loadDelay_ = forceLoadDelay;
}

int32_t AnalyzerTable::indexOf(std::string_view mnemonic) const {
    // Both spans must lie in the same table, or the difference of the pointers means nothing.
    const std::span<const tables::AnalyzerEntry> found = tables::findAnalyzerEntries(id_, mnemonic);
    return found.empty() ? -1 : static_cast<int32_t>(found.data() - entries_.data());
}

const TimedMnemonic &AnalyzerTable::prepare(int32_t index) const {
    // A deque that grows at its end keeps references to its elements valid, so those handed out
    // earlier can still be used. The position is the size after adding, which leaves 0 for
    // mnemonics not prepared yet.
    TimedMnemonic &timed = mnemonics_.emplace_back();
    positions_[static_cast<size_t>(index)] = static_cast<uint16_t>(mnemonics_.size());
    const std::string_view mnemonic = (*this)[index].mnemonic();
    const std::span<const tables::InstructionForm> forms = tables::findForms(forms_, mnemonic);
    if (id_ != tables::TimingTableId::KT7xxx)
        for (size_t i = 0; i < timed.elementBytes.size(); ++i)
            timed.elementBytes[i] = operandElementBytes(forms, i, vectorBytes_);
    // The index counts along with the entries, so it has to come in as that of the mnemonic's
    // first one.
    for (const tables::AnalyzerEntry &entry : tables::findAnalyzerEntries(id_, mnemonic)) {
        TimedVariant variant{
            .index = index++, .format = 0, .flags = entry.flags(), .uses = {}, .readsAndWrites = false};
        const std::string_view format = entry.format();
        // The letters v and i give 0x6976. There is room for eight letters.
        for (size_t i = 0; i < format.size(); ++i)
            variant.format |= uint64_t{static_cast<uint8_t>(format[i])} << 8 * i;
        for (size_t i = 0; i < entry.useCount(); ++i) {
            variant.uses.push_back(use(entry, i));
            variant.readsAndWrites |= variant.uses.back().kind == tables::UseKind::ReadWrite;
        }
        timed.variants.push_back(std::move(variant));
    }
    return timed;
}

tables::ResourceUse AnalyzerTable::use(const tables::AnalyzerEntry &entry, size_t index) const {
    tables::ResourceUse use = entry.use(index);
    // The start of a use decides. With a delay of 4, a use from 6 to 7 becomes 4 to 5, but one
    // from 1 to 6 stays whole.
    if (!loadDelay_ || moveLoadCycle(use.fromCycle, *loadDelay_) == use.fromCycle ||
        !entry.mnemonic().starts_with("LSU"))
        return use;
    use.fromCycle = moveLoadCycle(use.fromCycle, *loadDelay_);
    use.toCycle = moveLoadCycle(use.toCycle, *loadDelay_);
    return use;
}

uint32_t AnalyzerTable::latencyOf(const tables::AnalyzerEntry &entry) const {
    // Starting from 0 gives an entry without uses a latency of 0 and keeps negative values from
    // the cast.
    int32_t latency = 0;
    for (size_t i = 0; i < entry.useCount(); ++i)
        latency = std::max(latency, use(entry, i).toCycle);
    return static_cast<uint32_t>(latency);
}

uint32_t AnalyzerTable::maxLatency() const {
    // The delay is fixed at construction, so one pass over the entries is enough for the life of
    // the table.
    if (!maxLatency_) {
        maxLatency_ = 0;
        for (const tables::AnalyzerEntry &entry : entries_)
            maxLatency_ = std::max(*maxLatency_, latencyOf(entry));
    }
    return *maxLatency_;
}
