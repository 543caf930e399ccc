// Keeps a source that includes, calls or doubles itself from running for ever or filling the memory.
#pragma once

#include "assembler/messages/log_context.h"

#include <cstdint>
#include <set>
#include <string_view>
#include <utility>

class ExpansionLimits {
public:
    static constexpr uint32_t MaxIncludeDepth = 200;
    static constexpr uint32_t MaxMacroDepth = 100'000;
    static constexpr uint64_t MaxGeneratedBytes = 256 << 20;
    static constexpr uint64_t LineOverhead = 32; // what a line counts besides its text

    explicit ExpansionLimits(Log::LogContext &log) : log_(log) {}

    // These ask before the work is done. If they refuse it, they have reported so, once for each source line:
    // a line that went over a limit is left out from then on, or its other calls would go on from where it
    // stopped.
    bool allowInclude(uint32_t depth, const SourceLocation &location);
    bool allowMacro(uint32_t depth, const SourceLocation &location);
    bool allowBytes(uint64_t bytes, const SourceLocation &location);

    uint64_t bytesLeft() const { return MaxGeneratedBytes - generatedBytes_; }

private:
    bool isRefused(const SourceLocation &location) const {
        return !refused_.empty() && refused_.contains({location.file, location.line});
    }
    bool refuse(const SourceLocation &location, std::string_view reason);

    Log::LogContext &log_;
    uint64_t generatedBytes_ = 0;
    std::set<std::pair<std::string_view, uint32_t>> refused_;
};
