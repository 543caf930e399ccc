#include "assembler/text/line_list.h"

#include <algorithm>
#include <cstring>

char *TextStore::reserve(size_t bytes) {
    if (bytes > room_) {
        constexpr size_t LargestBlock = 1 << 18;
        room_ = std::max(bytes, nextBlock_);
        nextBlock_ = std::min(2 * nextBlock_, LargestBlock);
        // Left as it is: pages that no text reaches cost nothing.
        blocks_.push_back({std::make_unique_for_overwrite<char[]>(room_), room_});
        free_ = blocks_.back().memory.get();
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

void TextStore::releaseBefore(std::string_view text) {
    if (blocks_.size() < 2 || blocks_.front().holds(text.data()))
        return;
    auto isHere = [text](const Block &block) { return block.holds(text.data()); };
    auto block = std::find_if(blocks_.begin(), blocks_.end(), isHere);
    if (block != blocks_.end())
        blocks_.erase(blocks_.begin(), block);
}

void LineRun::load() {
    if (!stored)
        return;
    const std::string_view lines = stored->load();
    text = lines.data();
    end = text + lines.size();
    stored = nullptr;
}

SourceLine LineRun::first() const {
    const void *lineEnd = std::memchr(text, '\n', end - text);
    return {{text, static_cast<const char *>(lineEnd)}, line, file};
}

void LineRun::dropFirst(std::string_view firstText) {
    text += firstText.size() + 1;
    line += !hasOneNumber;
    skipToText();
}

bool LineRun::reaches(const char *next) const {
    return end && (end == next || (end + 1 == next && *end == ' '));
}

LineList::Iterator::Iterator(Runs::iterator next, Runs::iterator end) : next_(next), end_(end) {
    startNextRun();
}

void LineList::Iterator::startNextRun() {
    if (next_ == end_)
        return;
    next_->load();
    run_ = *next_++;
}

LineList::Iterator &LineList::Iterator::operator++() {
    run_.dropFirst(run_.first().text());
    if (run_.isEmpty())
        startNextRun();
    return *this;
}

SourceLine LineList::takeFront() {
    LineRun &run = runs_.front();
    run.load();
    SourceLine line = run.first();
    run.dropFirst(line.text());
    if (run.isEmpty())
        runs_.pop_front();
    return line;
}

void LineList::moveCodeTo(LineList &other) {
    while (!runs_.empty() && (runs_.front().stored || *runs_.front().text != '.')) {
        LineRun &rest = runs_.front();
        if (rest.stored) {
            other.runs_.push_back(rest);
            runs_.pop_front();
            continue;
        }
        LineRun code = rest;
        do {
            const void *lineFeed = std::memchr(rest.text, '\n', rest.end - rest.text);
            rest.dropFirst({rest.text, static_cast<const char *>(lineFeed)});
        } while (!rest.isEmpty() && *rest.text != '.');
        code.end = rest.text;
        other.append(code, rest.line);
        if (rest.isEmpty())
            runs_.pop_front();
    }
}

void LineList::append(const SourceLine &line) {
    std::string_view text = line.text();
    if (text.empty())
        return;
    const char *end = text.data() + text.size() + 1;
    if (!runs_.empty() && runs_.back().reaches(text.data()) && runs_.back().file == line.file()) {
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
        {.text = text.data(), .end = end, .file = line.file(), .line = line.line(), .nesting = nesting_});
    nextLine_ = line.line() + 1;
}

void LineList::append(LineRun run, uint32_t nextLine) {
    run.skipToText();
    if (run.isEmpty())
        return;
    if (!run.stored && !runs_.empty() && runs_.back().reaches(run.text) && runs_.back().file == run.file &&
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
    runs_.back().load();
    std::string_view text(runs_.back().text, runs_.back().end - runs_.back().text);
    text = text.substr(0, text.find_last_not_of("\n ") + 1);
    text = text.substr(text.rfind('\n') + 1);
    return text.substr(text.find_first_not_of(' '));
}
