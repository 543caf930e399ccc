#include "assembler/messages/log_context.h"

#include <iostream>

namespace Log {

LogContext::LogContext() : errorStream_(&std::cerr), outputStream_(&std::cout) {}

void LogContext::report(const LogMessage &message) {
    if (isShown(message))
        emit(message);
}

void LogContext::reportOnce(const LogMessage &message) {
    if (isShown(message) && printedTexts_.insert(message.text()).second)
        emit(message);
}

bool LogContext::isShown(const LogMessage &message) const {
    if (message.severity() != Severity::Warning)
        return true;
    if (scopeWarningsOff || allWarningsOff)
        return false;
    for (const WarningSwitches *switches : {&scopeWarnings_, &commandLineWarnings_}) {
        const auto found = switches->find(message.warningNumber());
        if (found != switches->end())
            return found->second == Shown;
    }
    return showAllWarnings || !message.isHiddenByDefault();
}

void LogContext::emit(const LogMessage &message) {
    const bool isFault = message.severity() >= Severity::Warning;
    if (message.severity() == Severity::Error)
        ++errors_;
    if (message.severity() == Severity::Warning) {
        ++warnings_;
        if (maxShownWarnings > 0 && shownWarnings_ >= maxShownWarnings)
            return;
        ++shownWarnings_;
    }
    if (isFault && limit != nullptr && !limit->allowMessage(message))
        return;
    std::ostream &stream = isFault ? *errorStream_ : *outputStream_;
    stream << message << '\n' << std::flush;
}

void LogContext::setCounts(int32_t errors, int32_t warnings) {
    errors_ = errors;
    warnings_ = warnings;
}

void LogContext::addCounts(const LogContext &other) {
    errors_ += other.errors_;
    warnings_ += other.warnings_;
    shownWarnings_ += other.warnings_;
}

void LogContext::clearWarningScope() {
    scopeWarnings_.clear();
    scopeWarningsOff = false;
}

} // namespace Log
