/*
 * Decides whether a source may go on generating text, from two depth limits, one budget and a
 * stock of free items that grows with the text read. Costs go through take(); when it fails,
 * spend() empties the budget for good and reports that once. Lines that went too deep are
 * remembered by file name and number and refused without a further message.
 */
#include "assembler/reader/expansion_limits.h"

#include <algorithm>
#include <utility>

bool ExpansionLimits::allowInclude(uint32_t depth, const SourceLocation &location) {
    if (isRefused(location))
        return false;
    return depth <= MaxIncludeDepth || refuse(location, "Files are included more than 200 deep");
}

bool ExpansionLimits::allowMacro(uint32_t depth, const SourceLocation &location) {
    if (isRefused(location))
        return false;
    return depth <= MaxMacroDepth || refuse(location, "Macro calls are nested more than 100000 deep");
}

// Compares before it subtracts, so left_ can't wrap around. Once the budget is spent, even a cost
// of 0 is refused.
bool ExpansionLimits::take(uint64_t cost) {
    if (isSpent_ || cost > left_)
        return false;
    left_ -= cost;
    return true;
}

uint64_t ExpansionLimits::takeOwnItems(uint64_t count) {
    const uint64_t own = std::min(count, ownItems_);
    ownItems_ -= own;
    return count - own;
}

// What it reports is the source's last message.
bool ExpansionLimits::spend(const SourceLocation &location, std::string_view reason) {
    left_ = 0;
    if (std::exchange(isSpent_, true))
        return false;
    // isSpent_ is already set, so allowMessage() would refuse this very message.
    log_.limit = nullptr;
    log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, reason));
    log_.limit = this;
    return false;
}

bool ExpansionLimits::allowItems(uint64_t count, const SourceLocation &location, uint64_t cost) {
    return allow(takeOwnItems(count) * cost, location);
}

bool ExpansionLimits::allowMessage(const Log::LogMessage &message) {
    constexpr size_t usualSize = 128; // a longer one counts as several
    // With 300 bytes of values a message counts as 1 + 300 / 128 = 3 items, which cost 3072 if
    // none is free.
    const uint64_t cost = takeOwnItems(1 + message.sizeOfValues() / usualSize) * MessageCost;
    return take(cost) || spend(message.location() ? *message.location() : place_, TooMuchText);
}

bool ExpansionLimits::refuse(const SourceLocation &location, std::string_view reason) {
    if (refused_.insert(placeOf(location)).second)
        log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, reason));
    return false;
}
