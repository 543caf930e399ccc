#include "assembler/reader/source_reader.h"

#include "assembler/reader/line_scanner.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

// So much of a text that can't be read on is searched for names of files. Nobody writes longer ones by hand.
constexpr size_t MostHidden = 16 << 20;

// What stands behind ".incbin" or ".include", wherever that is and even if it is misspelt.
std::string_view afterInclude(std::string_view line) {
    for (const std::string_view word : {"INCB", "INCL"})
        if (const auto found = std::ranges::search(line, word, {}, toUpper); !found.empty())
            return {found.end(), line.end()};
    return {};
}

bool isQuote(char character) {
    return character == '"';
}

// A wrong name may have any marks around it, also quotes that aren't ASCII.
bool endsWord(char character) {
    constexpr CharacterSet marks("\",;'()<>");
    const uint8_t code = static_cast<uint8_t>(character);
    return code <= ' ' || code >= 0x80 || marks.contains(character);
}

void cut(std::string_view text, bool (*isMark)(char), std::vector<std::string_view> &parts) {
    for (auto begin = text.begin(); begin != text.end();) {
        const auto end = std::find_if(begin, text.end(), isMark);
        if (end != begin)
            parts.emplace_back(begin, end);
        begin = std::find_if_not(end, text.end(), isMark);
    }
}

// The names that a wrong operand may mean. Between quotes they can have blanks.
std::vector<std::string_view> likelyNames(std::string_view operand) {
    std::vector<std::string_view> names;
    cut(operand, isQuote, names);
    cut(operand, endsWord, names);
    return names;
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
    if (path)
        keepSafe(*path);
    else
        findLikely(name, includeFolders, includingFile);
    return path;
}

void SourceReader::findFilesOf(const LineList &rest, const std::vector<std::string> &includeFolders) {
    for (const SourceLine &line : rest)
        findLikely(afterInclude(line.text()), includeFolders, line.file());
}

void SourceReader::findLikely(std::string_view operand, const std::vector<std::string> &includeFolders,
                              InternedString includingFile) {
    for (const std::string_view name : likelyNames(operand)) {
        if (ExpansionLimits::fileCost(name) > searchRoom_)
            return;
        searchRoom_ -= ExpansionLimits::fileCost(name);
        if (std::optional<std::string> path =
                findIncludeFile(name, includeFolders, includingFile, isExistingFile))
            keepSafe(*path);
    }
}

void SourceReader::keepSafe(const std::string &path) {
    if (std::optional<platform::RegularFile> regular = platform::regularFile(path))
        namedFiles_.insert(regular->identity);
}

std::optional<uint32_t> SourceReader::readLines(RawText &text, InternedString file, Nesting nesting,
                                                LineList &to, const SourceLocation *countedFor) {
    LineScanner scanner;
    std::string comment; // the text it hides if it has no end
    for (std::string_view raw; !(raw = text.readLines()).empty();) {
        LineRun run{.file = file, .line = scanner.lineCount() + 1, .nesting = nesting};
        char *const begin = texts.reserve(raw.size() + LineScanner::OutputSlack);
        char *end = begin;
        const std::string_view rest = scanner.scan(raw, end);
        texts.keep(end - begin);
        if (countedFor == nullptr)
            limits.addOwnText(raw.size());
        else if (!limits.allow(raw.size() + (scanner.lineCount() + 1 - run.line) * ExpansionLimits::LineCost,
                               *countedFor))
            return std::nullopt;
        run.begin = begin;
        run.end = end;
        to.append(run, scanner.lineCount() + 1);
        linesToSearch.append(run, scanner.lineCount() + 1);
        if (!rest.empty()) {
            SourceLocation location{file, scanner.lineCount() + 1};
            const uint8_t bad = rest.front();
            if (bad >= 0x80)
                log_.report(Log::ERR_INVALID_NONASCII(location, bad));
            else
                log_.report(Log::ERR_INVALID_NONPRINT(location, bad));
            if (countedFor == nullptr)
                keepHidden(raw.substr(raw.find_last_of("\r\n", raw.size() - rest.size()) + 1), text, file);
            return std::nullopt;
        }
        if (!scanner.isInsideComment())
            comment.clear();
        else if (comment.size() < MostHidden)
            comment += raw.substr(0, MostHidden);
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
        if (countedFor == nullptr)
            keepHidden(comment, text, file);
        return std::nullopt;
    }
    return scanner.lineCount();
}

void SourceReader::keepHidden(std::string_view raw, RawText &text, InternedString file) {
    std::string hidden;
    for (; !raw.empty() && hidden.size() < MostHidden; raw = text.readLines())
        hidden += raw.substr(0, MostHidden);
    linesToSearch.append({texts.addLine(hidden), 0, file});
}
