// Reads sources into lines without comments and superfluous white space, and owns the memory of all text that
// is read or made on the way to the parser.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/source/raw_text.h"
#include "assembler/text/interned_string.h"
#include "assembler/text/line_list.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

class SourceReader {
public:
    explicit SourceReader(Log::LogContext &log) : log_(log) {}

    // These read the main source, a file or a text without a name. False if there is nothing to assemble:
    // what is wrong has been reported. "-" is the standard input.
    bool openFile(std::string_view name);
    bool openBuffer(const char *text, size_t length);

    // The lines of another file, up to the first error if there is one.
    LineList readIncluded(std::string_view name, Nesting nesting);

    LineList lines;
    TextStore texts;
    StringPool names;

private:
    // Reads to the end and returns the number of lines; nothing after an error, which is reported.
    std::optional<uint32_t> readLines(RawText &text, InternedString file, Nesting nesting, LineList &to);

    Log::LogContext &log_;
};
