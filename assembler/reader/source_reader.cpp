/*
 * Reads the main source and included files into lists of lines. openFile() and openBuffer() fill
 * the main list, readIncluded() returns one of its own, and all three go through readLines(). That
 * takes stretches of whole lines from RawText, has a LineScanner write them to memory from texts,
 * and appends each stretch as a run. On the way it searches the raw text for the output's name and
 * either charges the budget or adds to the free items.
 */
#include "assembler/reader/source_reader.h"

#include "assembler/reader/line_scanner.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

bool SourceReader::openFile(std::string_view name) {
    InternedString file = names.internString(name);
    platform::InputFile input = open(file.text()).file;
    if (input.isOpen()) {
        RawText text(std::move(input));
        const bool isWhole = readLines(text, file, {}, lines).has_value();
        // Only a failed read goes on to the message below; for other errors readLines() has
        // reported already.
        if (!text.hasFailed())
            return isWhole;
    }
    log_.report(Log::ERR_FILE_NOT_FOUND(name));
    return false;
}

bool SourceReader::openBuffer(const char *text, size_t length) {
    RawText raw({text, length});
    return readLines(raw, {}, {}, lines).has_value();
}

LineList SourceReader::readIncluded(std::string_view name, Nesting nesting, const SourceLocation &location) {
    LineList included;
    InternedString file = names.internString(name);
    auto [input, isCounted] = open(file.text());
    if (isCounted && !limits.allow(ExpansionLimits::fileCost(name), location))
        return included;
    std::optional<uint32_t> lineCount;
    bool canBeRead = input.isOpen();
    if (canBeRead) {
        RawText text(std::move(input));
        lineCount = readLines(text, file, nesting, included, isCounted ? &location : nullptr);
        canBeRead = !text.hasFailed();
    }
    if (!canBeRead)
        log_.report(Log::ERR_FILEERR_FILE_NOT_FOUND(location, name));
    else if (lineCount && !included.empty() && equalsIgnoreCase(included.lastText(), ".end"))
        log_.report(Log::WARN_END_IN_INCLUDED_FILE(file, *lineCount));
    return included;
}

SourceReader::OpenedFile SourceReader::open(const std::string &name) {
    OpenedFile opened{name == "-" ? platform::InputFile::standardInput()
                                  : platform::InputFile(resolvePath(name))};
    // A file counts if its identity has been seen before or its size is given as 0. The main file
    // comes through here too, so a regular one that includes itself counts from its first include
    // on.
    if (opened.file.isOpen())
        if (std::optional<platform::RegularFile> regular = opened.file.regularFile())
            opened.isCounted = !openedFiles_.insert(regular->identity).second || regular->size == 0;
    return opened;
}

// Returns the number of lines, or nothing after a bad character, a spent budget, an endless line
// or an open comment. A failed read alone still gives a number, so callers have to ask
// hasFailed(). Lines appended before an error stay in the list.
std::optional<uint32_t> SourceReader::readLines(RawText &text, InternedString file, Nesting nesting,
                                                LineList &to, const SourceLocation *countedFor) {
    LineScanner scanner;
    for (std::string_view raw; !(raw = text.readLines()).empty();) {
        // This is the text before scanning, so a name in a comment is found as well.
        searchOutput(raw);
        LineRun run{.file = file, .line = scanner.lineCount() + 1, .nesting = nesting};
        char *const begin = texts.reserve(raw.size() + LineScanner::OutputSlack);
        char *end = begin;
        const std::string_view rest = scanner.scan(raw, end);
        texts.keep(end - begin);
        // Three lines with 100 bytes in all cost 100 + 3 * 32 = 196. If that is refused, this
        // stretch isn't appended.
        if (countedFor == nullptr)
            limits.addOwnText(raw.size());
        else if (!limits.allow(raw.size() + (scanner.lineCount() + 1 - run.line) * ExpansionLimits::LineCost,
                               *countedFor))
            return std::nullopt;
        run.begin = begin;
        run.end = end;
        to.append(run, scanner.lineCount() + 1);
        if (!rest.empty()) {
            // The scanner gave up the line with the bad character without counting it, so its
            // number is one more than the count.
            SourceLocation location{file, scanner.lineCount() + 1};
            const uint8_t bad = rest.front();
            if (bad >= 0x80)
                log_.report(Log::ERR_INVALID_NONASCII(location, bad));
            else
                log_.report(Log::ERR_INVALID_NONPRINT(location, bad));
            // The current stretch has been searched to its end, so only those behind it are left.
            if (countedFor == nullptr)
                searchRest(text);
            return std::nullopt;
        }
    }
    if (text.hasEndlessLine()) {
        // The long line was never handed out or searched, so the name has to be presumed in it.
        mayNameOutput_ = true;
        if (countedFor == nullptr || limits.allow(RawText::LongestLine, *countedFor))
            log_.report(Log::ERR_FILEERR_GENERAL_STRING({file, scanner.lineCount() + 1},
                                                        "The line is longer than 256 MiB"));
        return std::nullopt;
    }
    // Every file closes its own comments.
    if (!text.hasFailed() && scanner.isInsideComment()) {
        log_.report(Log::ERR_MULTILINE_COMMENT_UNENDED());
        return std::nullopt;
    }
    return scanner.lineCount();
}

void SourceReader::searchOutput(std::string_view text) {
    mayNameOutput_ = mayNameOutput_ || text.find(outputName_) != std::string_view::npos;
}

void SourceReader::searchRest(RawText &text) {
    size_t searched = 0;
    for (std::string_view raw; !mayNameOutput_ && !(raw = text.readLines()).empty(); searched += raw.size()) {
        searchOutput(raw);
        // After more than 256 MiB the name is presumed to occur, which ends the loop even for
        // input that never stops.
        mayNameOutput_ |= searched > RawText::LongestLine;
    }
}
