// Keeps a source that includes, calls or doubles itself from running for ever or filling the memory.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/paths.h"

#include <cstdint>
#include <set>
#include <string_view>
#include <utility>

// All that a source can make more of than its own text says takes from one budget. It is counted in bytes of
// generated text; other work counts for as many of them as take the same time or memory. What a text does
// once for each of its own words costs nothing, however big it is.
class ExpansionLimits : public Log::MessageLimit {
public:
    static constexpr uint32_t MaxIncludeDepth = 200;
    static constexpr uint32_t MaxMacroDepth = 100'000;
    static constexpr uint64_t Budget = 256 << 20;
    static constexpr uint64_t LineCost = 32;      // besides the line's text
    static constexpr uint64_t OperandCost = 16;   // in an expression
    static constexpr uint64_t ReferenceCost = 64; // of an item in a list of data
    static constexpr uint64_t MessageCost = 1024; // each is written at once
    static constexpr uint64_t PrintCost = 8;      // of each character that the source prints
    static constexpr uint64_t SectionCost = 256;
    // To look for a file, which takes longer the more folders its path has.
    static constexpr uint64_t fileCost(std::string_view path) { return 4096 + 256 * path.size(); }

    // From now on the log's errors and warnings take from the budget, too.
    explicit ExpansionLimits(Log::LogContext &log) : log_(log) { log_.limit = this; }
    ~ExpansionLimits() { log_.limit = nullptr; }
    ExpansionLimits(const ExpansionLimits &) = delete;
    ExpansionLimits &operator=(const ExpansionLimits &) = delete;

    // These ask before the work is done. If they refuse it, they have reported so, once for each source line:
    // a line that went over a limit is left out from then on, or its other calls would go on from where it
    // stopped.
    bool allowInclude(uint32_t depth, const SourceLocation &location);
    bool allowMacro(uint32_t depth, const SourceLocation &location);

    // The same for the budget. Once it is spent, nothing that costs is allowed any more, and that is reported
    // once; the source ends there.
    bool allow(uint64_t cost, const SourceLocation &location) { return allow(cost, location, TooMuchText); }
    // For data without a text of their own: what fills sections, and files that are read again.
    bool allowData(uint64_t bytes, const SourceLocation &location) {
        return allow(bytes, location, TooMuchData);
    }
    uint64_t left() const { return left_; }
    bool isSpent() const { return isSpent_; }

    // Items of data lists and the like cost only if there are more than the text that was read can have.
    bool allowItems(uint64_t count, const SourceLocation &location, uint64_t cost = ReferenceCost);
    // The same for as many as a text can have. Only a long one needs memory that counts.
    bool allowItemsOf(std::string_view text, const SourceLocation &location, uint64_t cost = OperandCost) {
        return text.size() <= LongText || allowItems(text.size() / 2, location, cost);
    }
    bool allowMessage(const Log::LogMessage &message) override;
    // Each two characters can be an operand, an item of a list, its bytes and a message.
    void addOwnText(uint64_t bytes) { ownItems_ += 4 * (bytes / 2); }

private:
    static constexpr size_t LongText = 1 << 20;
    static constexpr std::string_view TooMuchText =
        "Repeats, macros and symbols make more than 256 MiB of source";
    static constexpr std::string_view TooMuchData =
        "Fills, NOPs and repeated files make more than 256 MiB of data";

    bool allow(uint64_t cost, const SourceLocation &location, std::string_view reason) {
        place_ = location;
        return take(cost) || spend(location, reason);
    }
    bool take(uint64_t cost);
    uint64_t takeOwnItems(uint64_t count); // returns how many aren't free
    bool spend(const SourceLocation &location, std::string_view reason);
    // A file that includes itself can have another path each time, but not another name.
    using Place = std::pair<std::string_view, uint32_t>;
    static Place placeOf(const SourceLocation &location) {
        return {fileNameOf(location.file), location.line};
    }
    bool isRefused(const SourceLocation &location) const {
        return !refused_.empty() && refused_.contains(placeOf(location));
    }
    bool refuse(const SourceLocation &location, std::string_view reason);

    Log::LogContext &log_;
    uint64_t left_ = Budget;
    bool isSpent_ = false;
    uint64_t ownItems_ = 0; // that are still free
    SourceLocation place_;  // the last that cost anything, for messages without one
    std::set<Place> refused_;
};
