#include "assembler/text/line_list.h"

#include <algorithm>
#include <cstring>

char *TextStore::reserve(size_t bytes) {
    if (bytes > room_) {
        constexpr size_t LargestBlock = 1 << 20;
        room_ = std::max(bytes, nextBlock_);
        nextBlock_ = std::min(2 * nextBlock_, LargestBlock);
        // Left as it is: pages that no text reaches cost nothing.
        blocks_.push_back(std::make_unique_for_overwrite<char[]>(room_));
        free_ = blocks_.back().get();
    }
    return free_;
}

std::string_view TextStore::keep(size_t bytes) {
    std::string_view kept(free_, bytes);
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
    const void *lineEnd = std::memchr(text, '\n', end - text);
    return {{text, static_cast<const char *>(lineEnd)}, line, file};
}

void LineRun::dropFirst(std::string_view firstText) {
    text += firstText.size() + 1;
    line += !hasOneNumber;
    skipEmptyLines();
}

void LineRun::skipEmptyLines() {
    while (text != end && *text == '\n') {
        ++text;
        line += !hasOneNumber;
    }
}

LineList::Iterator::Iterator(Runs::const_iterator next, Runs::const_iterator end) : next_(next), end_(end) {
    if (next_ != end_)
        run_ = *next_++;
}

LineList::Iterator &LineList::Iterator::operator++() {
    run_.dropFirst(run_.first().text());
    if (run_.isEmpty() && next_ != end_)
        run_ = *next_++;
    return *this;
}

SourceLine LineList::takeFront() {
    LineRun &run = runs_.front();
    SourceLine line = run.first();
    run.dropFirst(line.text());
    if (run.isEmpty())
        runs_.pop_front();
    return line;
}

void LineList::append(const SourceLine &line) {
    std::string_view text = line.text();
    if (text.empty())
        return;
    const char *end = text.data() + text.size() + 1;
    if (!runs_.empty() && runs_.back().end == text.data() && runs_.back().file == line.file()) {
        LineRun &last = runs_.back();
        // A run of a single line can still become one of either kind.
        bool isSingle = !last.hasOneNumber && lastLine_ == last.line;
        if (isSingle && line.line() == last.line)
            last.hasOneNumber = true;
        if (line.line() == (last.hasOneNumber ? last.line : lastLine_ + 1)) {
            last.end = end;
            lastLine_ = line.line();
            return;
        }
    }
    runs_.push_back(
        {.text = text.data(), .end = end, .file = line.file(), .line = line.line(), .nesting = nesting_});
    lastLine_ = line.line();
}

void LineList::append(LineRun run) {
    run.skipEmptyLines();
    if (run.isEmpty())
        return;
    runs_.push_back(run);
    lastLine_ = UnknownLine;
}

void LineList::prepend(LineRun run) {
    run.skipEmptyLines();
    if (!run.isEmpty())
        runs_.push_front(run);
}

std::string_view LineList::lastText() const {
    std::string_view text(runs_.back().text, runs_.back().end - runs_.back().text);
    text = text.substr(0, text.find_last_not_of('\n') + 1);
    return text.substr(text.rfind('\n') + 1);
}
