#include "assembler/text/line_list.h"

#include "assembler/text/character_block.h"

#include <algorithm>
#include <cstring>

char *TextStore::reserve(size_t bytes) {
    if (bytes > room_) {
        room_ = std::max(bytes, nextBlock_);
        nextBlock_ = std::min(8 * nextBlock_, platform::largePage);
        // Left as it is: pages that no text reaches cost nothing.
        free_ = blocks_.emplace_back(platform::allocateBuffer(room_)).get();
    }
    return free_;
}

std::string_view TextStore::keep(size_t bytes) {
    const std::string_view kept(free_, bytes);
    free_ += bytes;
    room_ -= bytes;
    return kept;
}

std::string_view TextStore::addLine(std::string_view text) {
    char *copy = reserve(text.size() + 1);
    std::copy(text.begin(), text.end(), copy);
    copy[text.size()] = '\n';
    return keep(text.size() + 1).substr(0, text.size());
}

SourceLine LineRun::first() const {
    const void *lineFeed = std::memchr(begin, '\n', end - begin - 1); // the last character is one
    const size_t size = lineFeed ? static_cast<const char *>(lineFeed) - begin : end - begin - 1;
    return {{begin, size}, line, file};
}

void LineRun::dropFirst(size_t length) {
    begin += length + 1;
    line += !hasOneNumber;
    skipToText();
}

void LineRun::dropCode() {
    constexpr ptrdiff_t size = sizeof(CharacterBlock);
    while (!isEmpty() && *begin != '.') {
        // On in big steps as long as no word begins with a point, and back to the start of the line reached.
        const char *position = begin;
        for (; end - position > size; position += size) {
            const CharacterBlock characters = loadBlock(position);
            if (isAnySet((characters <= ' ') & (loadBlock(position + 1) == '.')))
                break;
            line += hasOneNumber ? 0 : countSet(characters == '\n');
        }
        while (position != begin && position[-1] != '\n')
            --position;
        begin = position;
        skipToText();
        if (!isEmpty() && *begin != '.')
            dropFirst(first().text().size());
    }
}

void LineRun::skipToText() {
    for (; begin != end && (*begin == '\n' || *begin == ' '); ++begin)
        line += *begin == '\n' && !hasOneNumber;
}

bool LineRun::reaches(const char *next) const {
    return end == next || (end + 1 == next && *end == ' ');
}

LineList::Iterator::Iterator(Runs::const_iterator next, Runs::const_iterator end) : next_(next), end_(end) {
    if (next_ != end_)
        run_ = *next_++;
}

LineList::Iterator &LineList::Iterator::operator++() {
    run_.dropFirst(run_.first().text().size());
    if (run_.isEmpty() && next_ != end_)
        run_ = *next_++;
    return *this;
}

SourceLine LineList::takeFront() {
    LineRun &run = runs_.front();
    SourceLine line = run.first();
    run.dropFirst(line.text().size());
    if (run.isEmpty())
        runs_.pop_front();
    return line;
}

void LineList::moveCodeTo(LineList &other) {
    while (!runs_.empty() && runs_.front().firstCharacter() != '.') {
        LineRun &rest = runs_.front();
        LineRun code = rest;
        rest.dropCode();
        code.end = rest.begin;
        other.append(code, rest.line);
        if (rest.isEmpty())
            runs_.pop_front();
    }
}

void LineList::append(const SourceLine &line) {
    std::string_view text = line.text();
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    if (text.empty())
        return;
    const char *const begin = text.data();
    const char *const end = begin + text.size() + 1;
    if (!runs_.empty() && runs_.back().reaches(begin) && runs_.back().file == line.file()) {
        LineRun &last = runs_.back();
        // A run of a single line can still become one of either kind.
        if (line.line() == last.line && nextLine_ == last.line + 1u)
            last.hasOneNumber = true;
        if (line.line() == (last.hasOneNumber ? last.line : nextLine_)) {
            last.end = end;
            nextLine_ = line.line() + 1;
            return;
        }
    }
    runs_.push_back(
        {.begin = begin, .end = end, .file = line.file(), .line = line.line(), .nesting = nesting_});
    nextLine_ = line.line() + 1;
}

void LineList::append(LineRun run, uint32_t nextLine) {
    run.skipToText();
    if (run.isEmpty())
        return;
    if (!runs_.empty() && runs_.back().reaches(run.begin) && runs_.back().file == run.file &&
        !runs_.back().hasOneNumber && !run.hasOneNumber && nextLine_ == run.line)
        runs_.back().end = run.end;
    else
        runs_.push_back(run);
    nextLine_ = nextLine;
}

void LineList::prepend(LineRun run) {
    run.skipToText();
    if (!run.isEmpty())
        runs_.push_front(run);
}

std::string_view LineList::lastText() const {
    const LineRun &last = runs_.back();
    std::string_view text(last.begin, last.end);
    text = text.substr(0, text.find_last_not_of("\n ") + 1);
    text = text.substr(text.rfind('\n') + 1);
    return text.substr(text.find_first_not_of(' '));
}
