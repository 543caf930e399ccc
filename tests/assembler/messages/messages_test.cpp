// The lines that tools match, and which of them are shown and counted.
#include "assembler/messages/log_context.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

namespace {

// Checks the text of log messages and the rules by which a log context shows, counts and limits
// them. The first test turns messages straight into strings, with no context involved. The others
// report one warning that is shown by default and one that is hidden, then compare the counts kept
// by the context with the lines that reached the stream. The two can differ, since a warning
// beyond the limit is still counted but no longer written.
TEST(Messages, LinesReadAsToolsExpectThem) {
    const SourceLocation place{"a.s", 12};
    const std::pair<Log::LogMessage, std::string> lines[] = {
        {Log::ERR_INVALID_SYNTAX(place), "orvaAsm: ERROR: Invalid syntax in file <a.s> at line 12"},
        {Log::ERR_INVALID_SYNTAX({"", 3}), "orvaAsm: ERROR: Invalid syntax in file <> at line 3"},
        {Log::WARN_SECTION_ATTRIBUTE(place),
         "orvaAsm: WARNING 6: Section attribute already specified in file <a.s> at line 12"},
        {Log::ERR_DIVISION_BY_ZERO(place, ""), "orvaAsm: ERROR: Division by zero in file <a.s> at line 12"},
        {Log::ERR_INVALID_NONASCII(place, 0xE9), "orvaAsm: ERROR: Non-ascii character found outside of "
                                                 "comment/string (code: 0xE9) in file <a.s> at line 12"},
        {Log::ERR_INVALID_SIGNED_OPERAND(place, 128, 127, "300"),
         "orvaAsm: ERROR: Invalid operand(exceeds(-128)- 127): 300 in file <a.s> at line 12"},
        {Log::ERR_DUPLICTED_FILE_INDEX(place, -2),
         "orvaAsm: ERROR: file number -2 already allocated in file <a.s> at line 12"},
        {Log::WARN_DEPRECATED_PREDEFINED_SYMBOL("__VERSION__"),
         "orvaAsm: WARNING 46: Deprecated predefined symbol\"__VERSION__\""},
        {Log::INFO_OTHER(0x1A0, "|| ", "NOP"), "orvaAsm: INFO: 000001A0: || NOP"},
        {Log::INFO_FILE_ASSEMBLED("a.s", 0, 5),
         "orvaAsm: INFO: File <a.s> assembled successfully with 5 warning(s)"},
        {Log::RAW_ORVAASM_VERSION("1.0", "00ff"), "Orvalis Assembler (orvaAsm) v1.0 Build 00ff"},
    };
    for (const auto &[message, line] : lines)
        EXPECT_EQ(message.toString(), line);
}

class LogContextTest : public testing::Test {
protected:
    // Each message used here ends in one line break and contains no other, so line breaks count
    // messages.
    int linesWritten() const {
        const std::string text = stream.str();
        return static_cast<int>(std::count(text.begin(), text.end(), '\n'));
    }

    std::ostringstream stream;
    Log::LogContext log{stream};
    // Shown without any switch, unlike the next one; the tests rely on both defaults.
    const Log::LogMessage shown = Log::WARN_UNUSED_ALIAS({"a.s", 1}, "x");     // 41
    const Log::LogMessage hidden = Log::WARN_UNALIGNED_LABEL({"a.s", 1}, 130); // 10
};

TEST_F(LogContextTest, FirstSwitchForAWarningWinsAndTheScopeGoesFirst) {
    EXPECT_TRUE(log.isShown(shown));
    EXPECT_FALSE(log.isShown(hidden));

    log.enableWarning(10);
    // Comes too late: the switch before it has settled the matter for 10.
    log.disableWarning(10);
    EXPECT_TRUE(log.isShown(hidden));
    // The scope overrides even an explicit switch, and clearing it brings back the earlier answer.
    log.disableWarningInScope(10);
    EXPECT_FALSE(log.isShown(hidden));
    log.clearWarningScope();
    EXPECT_TRUE(log.isShown(hidden));

    // A warning that is switched off isn't counted either, while errors still get through.
    log.allWarningsOff = true;
    log.report(shown);
    log.report(Log::ERR_INVALID_SYNTAX({}));
    EXPECT_EQ(log.warningCount(), 0);
    EXPECT_EQ(log.errorCount(), 1);
    EXPECT_EQ(linesWritten(), 1);
}

TEST_F(LogContextTest, LimitHoldsAcrossCopies) {
    log.maxShownWarnings = 3;
    log.report(shown);
    Log::LogContext file = log;
    // The copy starts with the one warning already counted; without the reset, addCounts would add
    // it a second time and the total would be 5.
    file.resetCounts();
    file.report(shown);
    log.addCounts(file);
    log.report(shown);
    // The fourth warning: one from log, one from its copy and one more from log have used up the
    // limit of 3, so this one is only counted.
    log.report(shown);
    EXPECT_EQ(linesWritten(), 3);
    EXPECT_EQ(log.warningCount(), 4);
}

TEST_F(LogContextTest, ReportOnceRemembersOnlyWhatItWrote) {
    // Not shown and therefore not remembered, so the second call can still write it once warnings
    // are all shown. The third is dropped as a repeat.
    log.reportOnce(hidden);
    log.showAllWarnings = true;
    log.reportOnce(hidden);
    log.reportOnce(hidden);
    EXPECT_EQ(log.warningCount(), 1);
}

} // namespace
