// Reads a source into lines without comments and superfluous white space, and owns the memory of all text
// that is read or made on the way to the parser.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/interned_string.h"
#include "assembler/text/line_list.h"

#include <cstddef>
#include <cstdint>
#include <streambuf>
#include <string_view>

class LineScanner;

class SourceReader {
public:
    explicit SourceReader(Log::LogContext &log) : log_(log) {}

    // The main source; "-" is the standard input. False if there is nothing to assemble: what is wrong has
    // been reported.
    bool openFile(std::string_view name);
    // The main source from memory. It has no name, and the text is needed no longer afterwards.
    bool openBuffer(const char *text, size_t length);
    // The lines of another file, up to the first error if there is one.
    LineList readIncluded(std::string_view name, Nesting nesting);

    LineList lines;
    TextStore texts;
    StringPool names;

private:
    // These take a run that has the file's name and put its lines behind those of the list.
    bool readFile(LineRun run, LineList &into);
    bool readLines(std::streambuf &stream, LineRun run, LineList &into);
    bool scan(LineScanner &scanner, std::string_view text, LineRun run, LineList &into);
    // What is to be said once the whole text is read.
    bool finish(const LineScanner &scanner, LineRun run, const LineList &read);

    Log::LogContext &log_;
};
