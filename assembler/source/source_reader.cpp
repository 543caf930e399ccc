#include "assembler/source/source_reader.h"

#include "assembler/source/line_scanner.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iostream>
#include <vector>

namespace {

// The part of the text that ends with a whole line. A carriage return at the very end may have its line feed
// still to come.
size_t wholeLines(std::string_view text) {
    size_t lineFeed = text.rfind('\n');
    if (lineFeed != std::string_view::npos)
        return lineFeed + 1;
    size_t carriageReturn = text.substr(0, text.empty() ? 0 : text.size() - 1).rfind('\r');
    return carriageReturn == std::string_view::npos ? 0 : carriageReturn + 1;
}

} // namespace

bool SourceReader::openFile(std::string_view name) {
    return readFile({.file = names.intern(name)}, lines);
}

bool SourceReader::openBuffer(const char *text, size_t length) {
    LineScanner scanner;
    return scan(scanner, {text, length}, {}, lines) && finish(scanner, {}, lines);
}

LineList SourceReader::readIncluded(std::string_view name, Nesting nesting) {
    LineList included;
    readFile({.file = names.intern(name), .nesting = nesting}, included);
    return included;
}

bool SourceReader::readFile(LineRun run, LineList &into) {
    const std::string &name = run.file.text();
    if (name == "-")
        return readLines(*std::cin.rdbuf(), run, into);
    std::ifstream stream(resolvePath(name), std::ios::binary);
    if (!stream) {
        log_.report(Log::ERR_FILE_NOT_FOUND(name));
        return false;
    }
    return readLines(*stream.rdbuf(), run, into);
}

bool SourceReader::readLines(std::streambuf &stream, LineRun run, LineList &into) {
    constexpr size_t ChunkSize = 128 * 1024;
    LineScanner scanner;
    std::vector<char> buffer(ChunkSize);
    size_t pending = 0; // bytes of an unfinished line at the buffer's start
    while (size_t read = stream.sgetn(buffer.data() + pending, buffer.size() - pending)) {
        std::string_view text(buffer.data(), pending + read);
        size_t whole = wholeLines(text);
        if (!scan(scanner, text.substr(0, whole), run, into))
            return false;
        pending = text.size() - whole;
        std::memmove(buffer.data(), buffer.data() + whole, pending);
        if (pending == buffer.size())
            buffer.resize(2 * buffer.size());
    }
    return scan(scanner, {buffer.data(), pending}, run, into) && finish(scanner, run, into);
}

bool SourceReader::scan(LineScanner &scanner, std::string_view text, LineRun run, LineList &into) {
    char *begin = texts.reserve(text.size() + 1);
    char *end = begin;
    run.line = scanner.lineCount() + 1;
    scanner.scan(text, end);
    texts.keep(end - begin);
    run.text = begin;
    run.end = end;
    into.append(run);
    std::optional<uint8_t> bad = scanner.badCharacter();
    if (!bad)
        return true;
    SourceLocation location{run.file, scanner.lineCount() + 1};
    if (*bad >= 0x80)
        log_.report(Log::ERR_INVALID_NONASCII(location, *bad));
    else
        log_.report(Log::ERR_INVALID_NONPRINT(location, *bad));
    return false;
}

bool SourceReader::finish(const LineScanner &scanner, LineRun run, const LineList &read) {
    if (scanner.isInsideComment()) {
        log_.report(Log::ERR_MULTILINE_COMMENT_UNENDED());
        return false;
    }
    if (run.nesting.includes > 0 && !read.empty() && equalsIgnoreCase(read.lastText(), ".end"))
        log_.report(Log::WARN_END_IN_INCLUDED_FILE(run.file, scanner.lineCount()));
    return true;
}
