/*
 * Reads a file or a buffer through RawText, has LineScanner clean each stretch into memory from
 * texts, and appends the result as a run of lines. The main source goes to the member lines and an
 * included one to a list of its own, but their text lies in the same store. The first error in a
 * text is reported and ends its reading.
 */
#include "assembler/source/source_reader.h"

#include "assembler/source/line_scanner.h"
#include "assembler/text/tokens.h"

bool SourceReader::openFile(std::string_view name) {
    InternedString file = names.intern(name);
    RawText text;
    if (!text.openFile(file.text())) {
        log_.report(Log::ERR_FILE_NOT_FOUND(name));
        return false;
    }
    return readLines(text, file, {}, lines).has_value();
}

bool SourceReader::openBuffer(const char *text, size_t length) {
    RawText raw;
    raw.open({text, length});
    return readLines(raw, {}, {}, lines).has_value();
}

LineList SourceReader::readIncluded(std::string_view name, Nesting nesting) {
    LineList included;
    InternedString file = names.intern(name);
    RawText text;
    if (!text.openFile(file.text())) {
        log_.report(Log::ERR_FILE_NOT_FOUND(name));
        return included;
    }
    const std::optional<uint32_t> lineCount = readLines(text, file, nesting, included);
    // Without a line count the reading stopped at an error, and the last line in the list need not
    // be the file's last.
    if (lineCount && !included.empty() && equalsIgnoreCase(included.lastText(), ".end"))
        log_.report(Log::WARN_END_IN_INCLUDED_FILE(file, *lineCount));
    return included;
}

std::optional<uint32_t> SourceReader::readLines(RawText &text, InternedString file, Nesting nesting,
                                                LineList &to) {
    LineScanner scanner;
    for (std::string_view raw; !(raw = text.readLines()).empty();) {
        // The run's first line number has to be taken before the scan, which moves the count on.
        LineRun run{.file = file, .line = scanner.lineCount() + 1, .nesting = nesting};
        // How much the scan will write isn't known yet, so room for the raw size and the slack is
        // reserved, and keep is then told what was used.
        char *const begin = texts.reserve(raw.size() + LineScanner::OutputSlack);
        char *end = begin;
        scanner.scan(raw, end);
        texts.keep(end - begin);
        run.begin = begin;
        run.end = end;
        to.append(run, scanner.lineCount() + 1);
        // The run has already been appended, so the lines before the bad one stay in the list. The
        // bad line itself wasn't counted, hence the 1 in its location.
        if (std::optional<uint8_t> bad = scanner.badCharacter()) {
            SourceLocation location{file, scanner.lineCount() + 1};
            if (*bad >= 0x80)
                log_.report(Log::ERR_INVALID_NONASCII(location, *bad));
            else
                log_.report(Log::ERR_INVALID_NONPRINT(location, *bad));
            return std::nullopt;
        }
    }
    // Every file closes its own comments.
    if (scanner.isInsideComment()) {
        log_.report(Log::ERR_MULTILINE_COMMENT_UNENDED());
        return std::nullopt;
    }
    return scanner.lineCount();
}
