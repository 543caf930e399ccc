#include "assembler/source/source_reader.h"

#include "assembler/source/line_scanner.h"
#include "assembler/source/preprocessor_directives.h"
#include "assembler/text/character_block.h"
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

// A pipe isn't one, however much comes out of it.
bool isLongFile(std::streambuf &stream, std::streamoff size) {
    const std::streamoff end = stream.pubseekoff(0, std::ios::end);
    return stream.pubseekoff(0, std::ios::beg) == std::streampos(0) && end > size;
}

// Whether the line that the point may begin is one for the preprocessor, or one that it complains about.
bool beginsPreprocessorLine(std::string_view lines, size_t point) {
    const std::string_view before = lines.substr(0, point);
    if (!before.empty() && !before.ends_with('\n') && !before.ends_with("\n "))
        return false;
    const std::string_view line = lines.substr(point, lines.find('\n', point) - point);
    return line == "." || preprocessorDirectiveIndex(directiveWord(line)) != PreprocessorDirective::None;
}

// Whether there is such a line among these, the first of which has no blank before it.
bool concernsPreprocessor(std::string_view lines) {
    constexpr size_t blockSize = sizeof(CharacterBlock);
    const auto isPoint = [&](size_t index) {
        return lines[index] == '.' && beginsPreprocessorLine(lines, index);
    };
    if (isPoint(0))
        return true;
    size_t index = 1;
    for (; index + blockSize <= lines.size(); index += blockSize) {
        const CharacterBlock before = loadBlock(&lines[index - 1]);
        if (!isAnySet((loadBlock(&lines[index]) == '.') & ((before == '\n') | (before == ' '))))
            continue;
        for (size_t offset = 0; offset != blockSize; ++offset)
            if (isPoint(index + offset))
                return true;
    }
    for (; index != lines.size(); ++index)
        if (isPoint(index))
            return true;
    return false;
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
    std::ifstream included;
    std::ifstream &stream = run.nesting.includes == 0 ? mainFile_ : included;
    stream.open(resolvePath(name), std::ios::binary);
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
    const bool canReadAgain = &stream == mainFile_.rdbuf() && isLongFile(stream, ChunkSize);
    std::streamoff offset = 0;
    while (size_t read = stream.sgetn(buffer.data() + pending, buffer.size() - pending)) {
        std::string_view text(buffer.data(), pending + read);
        size_t whole = wholeLines(text);
        if (!scan(scanner, text.substr(0, whole), run, into,
                  canReadAgain ? std::optional(offset) : std::nullopt))
            return false;
        offset += static_cast<std::streamoff>(whole);
        pending = text.size() - whole;
        std::memmove(buffer.data(), buffer.data() + whole, pending);
        if (pending == buffer.size())
            buffer.resize(2 * buffer.size());
    }
    return scan(scanner, {buffer.data(), pending}, run, into) && finish(scanner, run, into);
}

bool SourceReader::scan(LineScanner &scanner, std::string_view text, LineRun run, LineList &into,
                        std::optional<std::streamoff> offset) {
    const bool beginsInsideComment = scanner.isInsideComment();
    char *begin = texts.reserve(text.size() + LineScanner::OutputSlack);
    char *end = begin;
    run.line = scanner.lineCount() + 1;
    scanner.scan(text, end);
    run.text = begin;
    run.end = end;
    run.skipToText();
    if (offset && !run.isEmpty() && !beginsInsideComment && !scanner.isInsideComment() &&
        !scanner.badCharacter() && !concernsPreprocessor({run.text, run.end})) {
        run.stored = &storedLines_.emplace_back(*this, *offset, text.size(), run.first().location());
        run.text = run.end = nullptr;
    } else {
        texts.keep(end - begin);
    }
    into.append(run, scanner.lineCount() + 1);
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

std::string_view SourceReader::FileLines::load() {
    std::string &text = reader_.textReadAgain_;
    text.resize(size_);
    reader_.mainFile_.clear();
    reader_.mainFile_.seekg(offset_);
    reader_.mainFile_.read(text.data(), static_cast<std::streamsize>(size_));

    TextStore &store = reader_.isParsing_ ? reader_.readAgain_ : reader_.texts;
    char *begin = store.reserve(size_ + LineScanner::OutputSlack);
    char *end = begin;
    LineScanner scanner;
    scanner.scan(text, end);
    LineRun lines;
    lines.text = begin;
    lines.end = end;
    lines.skipToText();
    if (!reader_.mainFile_ || scanner.badCharacter() || scanner.isInsideComment() || lines.isEmpty()) {
        reader_.log_.report(
            Log::ERR_FILEERR_GENERAL_STRING(location_, "The file was changed while it was read"));
        return "#\n"; // a line that says nothing
    }
    store.keep(end - begin);
    return {lines.text, lines.end};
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
