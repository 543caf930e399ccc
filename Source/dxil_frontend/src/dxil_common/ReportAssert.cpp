/*
 * Writes a failed check to the standard error stream and the debugger, then decides whether the
 * caller should stop. ReportAssert formats the message into a TextBuffer, sends both reports and,
 * if dialogs are on and the site allows it, lets askUser extend the same buffer into the dialog's
 * text. FailAssert is the variant without a dialog, which also does the stopping. One lock covers
 * a whole report.
 */
#include "dxil_common/ReportAssert.h"

#include "dxil_common/Knobs.h"
#include "platform/process.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <string>

namespace {

// Held while the dialog is open too, so it also guards the sites' enabled flags, which askUser may
// clear.
std::mutex reportLock;

constexpr const char *cyan = "\033[36m";
constexpr const char *brightRed = "\033[91m";
constexpr const char *brightCyan = "\033[96m";
constexpr const char *brightYellow = "\033[93m";
constexpr const char *plain = "\033[0m";

// Text of at most 2048 bytes; what doesn't fit is cut off.
class TextBuffer {
public:
    // The attribute counts the hidden this as argument 1, so the format is number 2.
    __attribute__((format(printf, 2, 3))) void append(const char *format, ...) {
        va_list arguments;
        va_start(arguments, format);
        appendList(format, arguments);
        va_end(arguments);
    }

    // False when the arguments can't be formatted.
    bool appendList(const char *format, va_list arguments) {
        const int length = std::vsnprintf(text_ + length_, sizeof text_ - length_, format, arguments);
        if (length < 0)
            return false;
        // vsnprintf returns the length that the whole text would have had. With 2000 bytes in
        // place and 100 more to come, only 47 fit; the limit keeps length_ at 2047, on the
        // terminating zero, and later calls add nothing.
        length_ = std::min(length_ + length, sizeof text_ - 1);
        return true;
    }

    const char *text() const { return text_; }

private:
    char text_[2048] = "";
    size_t length_ = 0;
};

void writeConsoleReport(const char *expression, const char *file, unsigned line, const char *function,
                        const char *message) {
    const bool hasColours = platform::hasColours(stderr);
    const auto colour = [&](const char *sequence) { return hasColours ? sequence : ""; };
    std::fprintf(stderr, "%s%s(%u): ", colour(cyan), file, line);
    std::fprintf(stderr, "%sASSERT: %s\n", colour(brightRed), expression);
    std::fprintf(stderr, "%s\t%s\n", colour(brightCyan), function);
    if (message)
        std::fprintf(stderr, "%s\t%s\n", colour(brightYellow), message);
    // Without this, whatever is printed next would keep the last colour.
    std::fputs(colour(plain), stderr);
    std::fflush(stderr);
}

void writeDebuggerReport(const char *expression, const char *file, unsigned line, const char *function,
                         const char *message) {
    const std::string place = std::string(file) + "(" + std::to_string(line) + ")";
    platform::writeToDebugger(place + ": ASSERT: " + expression + "\n");
    platform::writeToDebugger(std::string("\t") + function + "\n");
    if (message)
        platform::writeToDebugger(std::string("\t") + message + "\n");
}

// Expects the flag to be set, as ReportAssert checks first. The text goes behind the message that
// the buffer may already hold.
bool askUser(bool &enabled, TextBuffer &text, const char *expression, const char *file, unsigned line) {
    text.append("\n\nFile: %s\nLine: %u\n\nExpression: %s\n\n"
                "Cancel: Disable this assert for the remainder of the process\n"
                "Try Again: Break into the debugger\n"
                "Continue: Continue execution (but leave assert enabled)",
                file, line, expression);
    if (!platform::isDebuggerAttached())
        text.append("\n\n*** NO DEBUGGER DETECTED ***\n\n"
                    "Pressing \"Try Again\" will cause a program crash!");
    switch (platform::showDialog("Assert Failed", text.text())) {
    case platform::DialogAnswer::cancel:
        enabled = false;
        return false;
    case platform::DialogAnswer::tryAgain:
        return true;
    case platform::DialogAnswer::proceed:
        return false;
    case platform::DialogAnswer::none:
        break;
    }
    // No answer from the dialog counts like Try Again, because the flag is still set here.
    return enabled;
}

} // namespace

bool ReportAssert(bool checkDebugger, bool &enabled, const char *expression, const char *file, unsigned line,
                  const char *function, const char *format, ...) {
    std::lock_guard guard(reportLock);
    TextBuffer text;
    bool isFormatted = true;
    if (format) {
        va_list arguments;
        va_start(arguments, format);
        isFormatted = text.appendList(format, arguments);
        va_end(arguments);
    }
    // Points into the buffer that askUser extends later, so both reports must be written before
    // that.
    const char *message = format && isFormatted ? text.text() : nullptr;
    writeConsoleReport(expression, file, line, function, message);
    writeDebuggerReport(expression, file, line, function, message);
    if (!isFormatted)
        return true;

    // The reports are out by now, even for a disabled site; the flag only governs stopping.
    // Without a dialog, a site that checks for the debugger stops only if one is attached, the
    // others whenever their flag is set.
    if (!checkDebugger || !enabled || !PlexJit::GlobalKnobs.KNOB_ENABLE_ASSERT_DIALOGS)
        return enabled && (!checkDebugger || platform::isDebuggerAttached());
    return askUser(enabled, text, expression, file, line);
}

void FailAssert(const char *expression, const char *file, unsigned line, const char *function,
                const char *message) {
    // Only the dialog clears it, and these reports never ask.
    static bool enabled = true;
    // The message is passed as an argument of "%s", so percent signs in it are printed as they
    // are. The lock is free again when ReportAssert returns, so a stop in the debugger doesn't
    // block reports from other threads.
    const bool stop = message ? ReportAssert(false, enabled, expression, file, line, function, "%s", message)
                              : ReportAssert(false, enabled, expression, file, line, function);
    if (stop)
        platform::breakIntoDebugger();
}
