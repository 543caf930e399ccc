// Reads sources into lines without comments and superfluous white space, and owns the memory of all text that
// is read or made on the way to the parser.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/source/line_scanner.h"
#include "assembler/source/raw_text.h"
#include "assembler/text/interned_string.h"
#include "assembler/text/line_list.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <exception>
#include <memory>
#include <string_view>
#include <vector>

// The main source is read piece by piece. Once the preprocessor is through with a piece, its text can leave
// the memory; the parser has it read again. So a big source takes no more room than what becomes of it.
class SourceReader {
public:
    explicit SourceReader(Log::LogContext &log) : log_(log) {}

    // The main source; "-" is the standard input. False if there is nothing to assemble: what is wrong has
    // been reported.
    bool openFile(std::string_view name);
    // The main source from memory. It has no name, and has to stay there as long as its lines are used.
    bool openBuffer(const char *text, size_t length);

    // Thrown where reading on meets an error in the main source, which has been reported: there is nothing to
    // assemble.
    class BrokenSource : public std::exception {};

    // Reads on if all lines are taken. False at the source's end.
    bool hasLines() { return !lines.empty() || readMore(); }
    // Takes all lines still to come.
    void skipAll();
    // Lets the text of the pieces before this one go. Lines that were taken from them lose theirs.
    void dropBefore(const TextPiece *piece);
    // Frees all text. Only the names of the files stay.
    void releaseText();

    // The lines of another file, up to the first error if there is one.
    LineList readIncluded(std::string_view name, Nesting nesting);

    LineList lines;
    TextStore texts;
    StringPool names;

private:
    struct Buffer {
        std::unique_ptr<char[]> memory;
        size_t size;
    };

    // A part of the main source.
    class Piece : public TextPiece {
    public:
        Piece(SourceReader &reader, uint64_t offset, size_t size, const LineScanner &scanner);

        // Scans the raw text, and returns the size of what it becomes.
        uint32_t scan(LineScanner &scanner, std::string_view raw);
        void drop();

    private:
        void restore() override;

        SourceReader &reader_;
        uint64_t offset_; // in the raw text
        size_t size_;
        bool startsInsideComment_;
        Buffer buffer_{};
    };

    bool readFirst();
    bool readMore();
    // These report what ended the scan before its time, if anything did.
    bool checkCharacters(const LineScanner &scanner, InternedString file);
    bool checkEnd(const LineScanner &scanner);

    Log::LogContext &log_;
    RawText main_;
    uint64_t position_ = 0; // in the main source
    LineScanner scanner_;
    InternedString mainName_;
    std::deque<Piece> pieces_;
    std::vector<Piece *> present_; // those with their text
    std::vector<Buffer> spareBuffers_;
};
