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

bool ExpansionLimits::allow(uint64_t cost, const SourceLocation &location, std::string_view reason) {
    if (cost <= left_ && !isSpent_) {
        left_ -= cost;
        return true;
    }
    left_ = 0;
    if (!isSpent_)
        log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, reason));
    isSpent_ = true;
    return false;
}

bool ExpansionLimits::allowItems(uint64_t count, const SourceLocation &location, uint64_t cost) {
    const uint64_t own = std::min(count, ownItems_);
    ownItems_ -= own;
    return allow((count - own) * cost, location);
}

bool ExpansionLimits::allowMessages(const SourceLocation &location) {
    const uint32_t messages = static_cast<uint32_t>(log_.errorCount()) + log_.warningCount();
    const uint32_t added = messages - std::exchange(messages_, messages);
    return added == 0 ? !isSpent_ : allowItems(added, location, MessageCost);
}

bool ExpansionLimits::refuse(const SourceLocation &location, std::string_view reason) {
    if (refused_.insert(placeOf(location)).second)
        log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, reason));
    return false;
}
