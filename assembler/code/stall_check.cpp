/*
 * Watches the bundles behind a label for as many cycles as there are delay slots, and warns if
 * they may need more than 128 bits a cycle. start opens the watch, skip moves it on, and
 * checkLabelStall ends it at the last slot.
 */
#include "assembler/code/stall_check.h"

#include <numeric>

namespace {
constexpr uint32_t fetchBits = 128;
}

void StallCheck::start(uint32_t offset) {
    // Without delay slots the watch never opens, which also keeps checkLabelStall from dividing by
    // zero.
    if (delaySlots_ > 0)
        position_ = 0;
    firstOffset_ = offset;
    sizes_ = {};
    count_ = 0;
}

void StallCheck::skip(int64_t cycles) {
    if (position_)
        *position_ += cycles;
}

void StallCheck::checkLabelStall(Log::LogContext &log, const SourceLocation &location, uint32_t offset,
                                 uint32_t bits) {
    if (!position_)
        return;
    const auto slots = static_cast<uint32_t>(delaySlots_);
    const int64_t position = (*position_)++;
    sizes_[count_] = bits;
    // Slots not filled yet count as 0: with 4 slots, 516 bits already average 129.
    const uint32_t average = std::accumulate(sizes_.begin(), sizes_.begin() + slots, 0u) / slots;
    // Offset 0x14 is 4 bytes past a multiple of 16, so 32 bits.
    auto misplacedBits = [&] { return (firstOffset_ & 0xF) * 8; };

    if (position == 0) {
        firstOffset_ = offset;
        if (bits > fetchBits)
            log.report(Log::WARN_BIG_INSTRUCTION_AFTER_LABEL(location, static_cast<int32_t>(bits)));
        else if (bits + misplacedBits() > fetchBits)
            log.report(Log::WARN_UNALIGNED_LABEL(location, static_cast<int32_t>(bits + misplacedBits())));
        ++count_;
    } else if (position + 1 < slots) {
        ++count_;
    } else {
        if (uint32_t needed = average + misplacedBits() / slots; needed > fetchBits)
            log.report(Log::WARN_UNALIGNED_LABEL(location, static_cast<int32_t>(needed)));
        position_.reset();
    }
    if (average > fetchBits)
        log.report(Log::WARN_DELAYSLOT_CYCLE_INSTR_AVG(location, static_cast<int32_t>(average)));
}
