// What a diagnostic is made of. A message is built from its definition in catalogue.h and the values for its
// text, and lives for one statement: log.report(Log::ERR_FILE_NOT_FOUND(name)). Its text is formatted only
// when asked for.
#pragma once

#include "assembler/messages/source_location.h"

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

namespace Log {

enum class Severity { Raw, Info, Note, Warning, Error };

// The constant side of a message.
struct Definition {
    Severity severity;
    // With a directive for each value: %s a text, %d or %u a number in decimal, %02X and %08X in hexadecimal.
    std::string_view format;
    int warningNumber = 0; // 0 for everything but warnings
    bool hidden = false;   // a warning that is shown on request alone
    bool trimmed = false;  // the text loses the white space at its end
};

// A value for a message's text: a view of a text, or a number.
class Value {
public:
    Value() = default;
    Value(std::string_view text) : text_(text) {}
    template <std::integral Number>
    Value(Number number)
        : number_(static_cast<uint64_t>(number)), isNegative_(std::signed_integral<Number> && number < 0) {}

    size_t textSize() const { return text_.size(); }
    void appendText(std::string &out) const { out += text_; }
    void appendDecimal(std::string &out) const;
    void appendHexadecimal(std::string &out, int minimumDigits) const;

private:
    std::string_view text_;
    uint64_t number_ = 0; // a negative one in two's complement
    bool isNegative_ = false;
};

class LogMessage {
public:
    static constexpr size_t MaxValues = 4;
    using Values = std::array<Value, MaxValues>;

    LogMessage(const Definition &definition, const Values &values)
        : definition_(definition), values_(values) {}
    LogMessage(const Definition &definition, const SourceLocation &location, const Values &values)
        : definition_(definition), location_(location), isLocated_(true), values_(values) {}

    Severity severity() const { return definition_.severity; }
    int warningNumber() const { return definition_.warningNumber; }
    bool isHiddenByDefault() const { return definition_.hidden; }
    // Null if it is about no place in the source.
    const SourceLocation *location() const { return isLocated_ ? &location_ : nullptr; }
    // How many characters its values and its place bring along, which can be far more than its own.
    size_t sizeOfValues() const;
    std::string text() const;
    // The whole line with its prefix and its place in the source, without an end of line.
    std::string toString() const;

private:
    const Definition &definition_;
    SourceLocation location_;
    bool isLocated_ = false;
    Values values_;
};

std::ostream &operator<<(std::ostream &stream, const LogMessage &message);

// A message that takes these values, in this order.
template <typename... Values>
struct Message : Definition {
    static_assert(sizeof...(Values) <= LogMessage::MaxValues);
    LogMessage operator()(Values... values) const { return {*this, {Value(values)...}}; }
};

// The same about a place in the source, which comes before the values.
template <typename... Values>
struct LocatedMessage : Definition {
    static_assert(sizeof...(Values) <= LogMessage::MaxValues);
    LogMessage operator()(const SourceLocation &location, Values... values) const {
        return {*this, location, {Value(values)...}};
    }
};

} // namespace Log
