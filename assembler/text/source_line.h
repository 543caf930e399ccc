// A line of source on its way from the reader to the parser.
#pragma once

#include "assembler/messages/source_location.h"
#include "assembler/text/interned_string.h"

#include <cstdint>
#include <string_view>

// Without comments and superfluous white space. The text is a view into a TextStore.
class SourceLine {
public:
    SourceLine(std::string_view text, uint32_t line, InternedString file)
        : text_(text.data()), length_(static_cast<uint32_t>(text.size())), line_(line), file_(file) {}

    std::string_view text() const { return {text_, length_}; }
    uint32_t line() const { return line_; }
    InternedString file() const { return file_; }
    SourceLocation location() const { return {file_, line_}; }

    // The same place in the source with another text.
    SourceLine withText(std::string_view text) const { return {text, line_, file_}; }

private:
    const char *text_;
    uint32_t length_;
    uint32_t line_;
    InternedString file_;
};
