#include "assembler/reader/source_reader.h"

#include "assembler/reader/line_scanner.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

namespace {

// What a wrong operand means: the text in its quotes, or its first word.
std::string_view likelyName(std::string_view operand) {
    if (operand.starts_with('"'))
        return operand.substr(1, operand.find('"', 1) - 1);
    return firstToken(operand, operandDelimiters);
}

} // namespace

bool SourceReader::openFile(std::string_view name) {
    InternedString file = names.internString(name);
    platform::InputFile input = open(file.text()).file;
    if (input.isOpen()) {
        RawText text(std::move(input));
        const bool isWhole = readLines(text, file, {}, lines).has_value();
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
    if (opened.file.isOpen())
        if (std::optional<platform::RegularFile> regular = opened.file.regularFile()) {
            namedFiles_.insert(regular->identity);
            opened.isCounted = !openedFiles_.insert(regular->identity).second || regular->size == 0;
        }
    return opened;
}

std::optional<std::string> SourceReader::find(std::string_view name,
                                              const std::vector<std::string> &includeFolders,
                                              InternedString includingFile) {
    std::optional<std::string> path = findIncludeFile(name, includeFolders, includingFile);
    const std::optional<std::string> meant =
        path ? path : findIncludeFile(likelyName(name), includeFolders, includingFile, isExistingFile);
    if (meant)
        if (std::optional<platform::RegularFile> regular = platform::regularFile(*meant))
            namedFiles_.insert(regular->identity);
    return path;
}

void SourceReader::findFilesOf(const LineList &rest, const std::vector<std::string> &includeFolders) {
    uint64_t room = ExpansionLimits::Budget / 4; // the one for the source may be spent
    for (const SourceLine &line : rest) {
        const std::string_view word = firstWord(line.text());
        if (word != ".incbin" && word != ".include")
            continue;
        const std::string_view name = afterFirstWord(line.text());
        if (ExpansionLimits::fileCost(name) > room)
            return;
        room -= ExpansionLimits::fileCost(name);
        find(name, includeFolders, line.file());
    }
}

std::optional<uint32_t> SourceReader::readLines(RawText &text, InternedString file, Nesting nesting,
                                                LineList &to, const SourceLocation *countedFor) {
    LineScanner scanner;
    for (std::string_view raw; !(raw = text.readLines()).empty();) {
        LineRun run{.file = file, .line = scanner.lineCount() + 1, .nesting = nesting};
        char *const begin = texts.reserve(raw.size() + LineScanner::OutputSlack);
        char *end = begin;
        scanner.scan(raw, end);
        texts.keep(end - begin);
        if (countedFor == nullptr)
            limits.addOwnText(raw.size());
        else if (!limits.allow(raw.size() + (scanner.lineCount() + 1 - run.line) * ExpansionLimits::LineCost,
                               *countedFor))
            return std::nullopt;
        run.begin = begin;
        run.end = end;
        to.append(run, scanner.lineCount() + 1);
        linesAsRead.append(run, scanner.lineCount() + 1);
        if (std::optional<uint8_t> bad = scanner.badCharacter()) {
            SourceLocation location{file, scanner.lineCount() + 1};
            if (*bad >= 0x80)
                log_.report(Log::ERR_INVALID_NONASCII(location, *bad));
            else
                log_.report(Log::ERR_INVALID_NONPRINT(location, *bad));
            return std::nullopt;
        }
    }
    if (text.hasEndlessLine()) {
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
