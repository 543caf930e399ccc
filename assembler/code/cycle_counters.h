// Where in a branch's delay slots the code is, and how long the results of earlier instructions take.
#pragma once

#include <algorithm>
#include <cstdint>

class CycleCounters {
public:
    explicit CycleCounters(int32_t delaySlots) : delaySlots_(delaySlots) {}

    bool isInDelaySlots() const { return position_ >= 0; }
    // Delay slots still to come, this one included.
    int64_t remainingDelaySlots() const { return isInDelaySlots() ? delaySlots_ - position_ : 0; }
    // Cycles until all results are ready.
    uint32_t latencyLeft() const { return latencyLeft_; }

    // A bundle of that latency that is no NOP. Repeats are the further times it runs, as far as they count
    // here. Returns the cycles of latency that reach behind the delay slots; 0 if none do.
    uint32_t countLatency(uint32_t latency, bool isBranch, uint32_t repeats) {
        tick(1);
        const auto slots = static_cast<uint32_t>(delaySlots_);
        const uint32_t remaining = std::max(latencyLeft_, latency);
        const bool isLate = (windowLeft_ != 0 && windowLeft_ < remaining) || (isBranch && slots < latency);
        if (isBranch)
            latencyLeft_ = windowLeft_ = slots;
        tick(repeats);
        latencyLeft_ = std::max(latencyLeft_, latency);
        return isLate ? remaining : 0;
    }
    // Moves on by bundles that ran, or by NOPs.
    void advance(int64_t cycles) {
        if (isInDelaySlots())
            position_ = position_ + cycles < delaySlots_ ? position_ + cycles : -1;
    }
    void startDelaySlots() { position_ = 0; }
    void tick(uint32_t cycles) {
        latencyLeft_ -= std::min(latencyLeft_, cycles);
        windowLeft_ -= std::min(windowLeft_, cycles);
    }

private:
    int32_t delaySlots_;
    int64_t position_ = -1; // bundles since the branch; -1 outside its delay slots
    uint32_t latencyLeft_ = 0;
    uint32_t windowLeft_ = 0; // bundles left of the delay slots, as far as results go
};
