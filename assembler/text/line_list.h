// The lines of a source between reading and parsing, and the memory that keeps their text.
#pragma once

#include "assembler/text/source_line.h"
#include "platform/memory.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <iterator>
#include <string_view>
#include <vector>

// Memory for text that lives as long as its source: it grows at the end and never moves.
class TextStore {
public:
    // Room for so many bytes behind everything kept so far; good until the next call.
    char *reserve(size_t bytes);
    // The first so many of the reserved bytes are to stay.
    std::string_view keep(size_t bytes);
    // Keeps a copy of a line's text, with the line feed that a LineList expects behind it.
    std::string_view addLine(std::string_view text);

private:
    std::vector<platform::Buffer> blocks_;
    char *free_ = nullptr;
    size_t room_ = 0;
    size_t nextBlock_ = 4096;
};

// How many macro calls and including files stand around a line.
struct Nesting {
    uint32_t macros : 24 = 0;
    uint32_t includes : 8 = 0;
};

// Lines that follow each other in one file, as they lie in memory: each ends with a line feed, blanks before
// its text don't belong to it, and one without text only counts. So a source that needs no change costs its
// text and nothing more.
struct LineRun {
    const char *begin = nullptr;
    const char *end = nullptr;
    InternedString file;
    uint32_t line : 31 = 0;        // number of the first one
    uint32_t hasOneNumber : 1 = 0; // what a macro call became: every line has the number of the call
    Nesting nesting{};

    bool isEmpty() const { return begin == end; }
    char firstCharacter() const { return *begin; }
    SourceLine first() const;
    // Goes on behind a first line of so many characters to the next one with text.
    void dropFirst(size_t length);
    // Goes on to the next line that begins with a point.
    void dropCode();
    // Goes on to the first character of a line's text.
    void skipToText();
    // Whether the text there follows this run, at most behind a blank.
    bool reaches(const char *next) const;
};

// Lines to be taken from the front, one by one. None of them is empty or begins with a blank.
class LineList {
public:
    LineList() = default;
    // Lines appended one by one get this nesting.
    explicit LineList(Nesting nesting) : nesting_(nesting) {}

    class Iterator {
    public:
        using iterator_category = std::input_iterator_tag;
        using value_type = SourceLine;
        using difference_type = std::ptrdiff_t;
        using pointer = const SourceLine *;
        using reference = SourceLine;

        SourceLine operator*() const { return run_.first(); }
        Iterator &operator++();
        bool operator==(std::default_sentinel_t) const { return run_.isEmpty(); }

    private:
        friend class LineList;
        using Runs = std::deque<LineRun>;
        Iterator(Runs::const_iterator next, Runs::const_iterator end);

        LineRun run_; // what is left of it
        Runs::const_iterator next_;
        Runs::const_iterator end_;
    };

    Iterator begin() const { return {runs_.begin(), runs_.end()}; }
    std::default_sentinel_t end() const { return {}; }

    bool empty() const { return runs_.empty(); }
    void clear() { runs_.clear(); }
    // The run that the next line belongs to; there must be one.
    const LineRun &frontRun() const { return runs_.front(); }
    SourceLine takeFront();

    // Moves the lines before the next one that begins with a point to the end of another list.
    void moveCodeTo(LineList &other);

    // The line's text needs a line feed behind it.
    void append(const SourceLine &line);
    // The number is that of the line behind the run.
    void append(LineRun run, uint32_t nextLine);
    // Puts a run before all lines.
    void prepend(LineRun run);
    void prepend(const LineList &lines) {
        runs_.insert(runs_.begin(), lines.runs_.begin(), lines.runs_.end());
    }
    // The last line's text and file; there must be one.
    std::string_view lastText() const;
    InternedString lastFile() const { return runs_.back().file; }

private:
    std::deque<LineRun> runs_; // each begins with a line that has text
    uint32_t nextLine_ = 0;    // number of a line that would follow the last one
    Nesting nesting_;
};
