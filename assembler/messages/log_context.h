// The one sink through which every part of the assembler reports.
#pragma once

#include "assembler/messages/catalogue.h"
#include "assembler/messages/message.h"

#include <cstdint>
#include <iosfwd>
#include <string>
#include <unordered_map>
#include <unordered_set>

namespace Log {

// Has a say in how much is written.
class MessageLimit {
public:
    // Asked before each error and warning. What it refuses counts, but isn't written.
    virtual bool allowMessage(const LogMessage &message) = 0;

protected:
    ~MessageLimit() = default;
};

// Filters, counts and writes messages. A run copies its context for each file and each analysis, so that
// these have counts of their own, and takes the counts back with addCounts. Copies share the streams.
class LogContext {
public:
    // Errors and warnings to the standard error stream, the rest to the standard output stream.
    LogContext();
    // Everything to one stream.
    explicit LogContext(std::ostream &stream) : errorStream_(&stream), outputStream_(&stream) {}

    void report(const LogMessage &message);
    // Writes a message only if no message with the same text was written by this function before.
    void reportOnce(const LogMessage &message);
    bool isShown(const LogMessage &message) const;

    int32_t errorCount() const { return errors_; }
    int32_t warningCount() const { return warnings_; }
    void setCounts(int32_t errors, int32_t warnings);
    void resetCounts() { setCounts(0, 0); }
    void addCounts(const LogContext &other);

    // The first switch given for a warning's number stays in force.
    void disableWarning(int32_t number) { commandLineWarnings_.emplace(number, Hidden); }
    void enableWarning(int32_t number) { commandLineWarnings_.emplace(number, Shown); }
    void disableWarningInScope(int32_t number) { scopeWarnings_.emplace(number, Hidden); }
    void clearWarningScope();

    int32_t maxShownWarnings = -1; // no limit if below 1
    bool allWarningsOff = false;
    bool scopeWarningsOff = false; // until the end of the .nowarn scope
    bool showAllWarnings = false;  // also those hidden by default
    MessageLimit *limit = nullptr; // if there is one

private:
    enum Visibility : bool { Shown, Hidden };
    using WarningSwitches = std::unordered_map<int32_t, Visibility>;

    void emit(const LogMessage &message);

    int32_t errors_ = 0;
    int32_t warnings_ = 0;      // that passed the filter, whether written or held back by the limit
    int32_t shownWarnings_ = 0; // that count against the limit
    std::unordered_set<std::string> printedTexts_;
    WarningSwitches scopeWarnings_; // of .nowarn; these go before those of the command line
    WarningSwitches commandLineWarnings_;
    std::ostream *errorStream_;
    std::ostream *outputStream_;
};

} // namespace Log
