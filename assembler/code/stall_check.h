// A branch fetches 128 bits a cycle from its target on. This warns of code behind a label that may take
// longer.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/messages/log_context.h"

#include <array>
#include <cstdint>
#include <optional>

class StallCheck {
public:
    explicit StallCheck(int32_t delaySlots) : delaySlots_(delaySlots) {}

    // The next bundle stands behind a label, which is at that offset of the section.
    void start(uint32_t offset);
    bool isWatching() const { return position_.has_value(); }
    // That many cycles pass without bundles to look at.
    void skip(int64_t cycles);
    // A bundle of so many bits goes to that offset of the section.
    void checkLabelStall(Log::LogContext &log, const SourceLocation &location, uint32_t offset,
                         uint32_t bits);

private:
    int32_t delaySlots_;
    std::optional<int64_t> position_; // cycles since the label; none if there is nothing to watch
    uint32_t firstOffset_ = 0;        // of the label, then of the first bundle behind it
    std::array<uint32_t, MaximumDelaySlots> sizes_{}; // of the bundles since the label, in bits
    size_t count_ = 0;
};
