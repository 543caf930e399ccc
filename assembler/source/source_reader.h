// Reads a source into lines without comments and superfluous white space, and owns the memory of all text
// that is read or made on the way to the parser.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/interned_string.h"
#include "assembler/text/line_list.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <fstream>
#include <optional>
#include <streambuf>
#include <string>
#include <string_view>

class LineScanner;

class SourceReader {
public:
    explicit SourceReader(Log::LogContext &log) : log_(log) {}

    // The main source; "-" is the standard input. False if there is nothing to assemble: what is wrong has
    // been reported. Stretches of a big file that mean nothing to the preprocessor aren't kept but read again
    // when their turn comes.
    bool openFile(std::string_view name);
    // The main source from memory. It has no name, and the text is needed no longer afterwards.
    bool openBuffer(const char *text, size_t length);
    // The lines of another file, up to the first error if there is one.
    LineList readIncluded(std::string_view name, Nesting nesting);

    // From now on lines are taken once and in order, so that what is read again can go behind them.
    void beginParsing() { isParsing_ = true; }
    // Frees what was read again long before this line, which has been taken from the list.
    void releaseBefore(const SourceLine &line) { readAgain_.releaseBefore(line.text()); }

    // Frees all text. Only the names of the files stay.
    void releaseText() {
        texts = {};
        readAgain_ = {};
    }

    LineList lines;
    TextStore texts;
    StringPool names;

private:
    // A stretch of the main file that is read again when it is needed.
    class FileLines final : public StoredLines {
    public:
        FileLines(SourceReader &reader, std::streamoff offset, size_t size, SourceLocation location)
            : reader_(reader), offset_(offset), size_(size), location_(location) {}
        std::string_view load() override;

    private:
        SourceReader &reader_;
        std::streamoff offset_;
        size_t size_;
        SourceLocation location_;
    };

    // These take a run that has the file's name and put its lines behind those of the list.
    bool readFile(LineRun run, LineList &into);
    bool readLines(std::streambuf &stream, LineRun run, LineList &into);
    // The offset is that of the text in the main file, if it can be read again.
    bool scan(LineScanner &scanner, std::string_view text, LineRun run, LineList &into,
              std::optional<std::streamoff> offset = {});
    // What is to be said once the whole text is read.
    bool finish(const LineScanner &scanner, LineRun run, const LineList &read);

    Log::LogContext &log_;
    std::ifstream mainFile_;
    std::deque<FileLines> storedLines_;
    std::string textReadAgain_; // as it stands in the file
    TextStore readAgain_;       // stored lines since parsing began
    bool isParsing_ = false;
};
