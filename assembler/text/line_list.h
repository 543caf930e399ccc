// The lines of a source between reading and parsing, and the memory that keeps their text.
#pragma once

#include "assembler/text/source_line.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <iterator>
#include <memory>
#include <string_view>

// Memory for text that lives as long as its source: it grows at the end and never moves.
class TextStore {
public:
    // Room for so many bytes behind everything kept so far; good until the next call.
    char *reserve(size_t bytes);
    // The first so many of the reserved bytes are to stay.
    std::string_view keep(size_t bytes);
    // Keeps a copy of a line's text, with the line feed that a LineList expects behind it.
    std::string_view addLine(std::string_view text);
    // Frees what was kept long before this text. Nothing happens if it isn't from here.
    void releaseBefore(std::string_view text);

private:
    struct Block {
        std::unique_ptr<char[]> memory;
        size_t size;

        bool holds(const char *position) const {
            return std::less_equal<>()(memory.get(), position) &&
                   std::less<>()(position, memory.get() + size);
        }
    };

    std::deque<Block> blocks_;
    char *free_ = nullptr;
    size_t room_ = 0;
    size_t nextBlock_ = 4096;
};

// How many macro calls and including files stand around a line.
struct Nesting {
    uint32_t macros : 24 = 0;
    uint32_t includes : 8 = 0;
};

// Lines that aren't in memory as long as nobody looks at them.
class StoredLines {
public:
    // The lines as a LineRun has them, from the text of the first one on.
    virtual std::string_view load() = 0;

protected:
    ~StoredLines() = default;
};

// Lines that follow each other in one file, as they lie in memory: each ends with a line feed, blanks before
// its text don't belong to it, and one without text only counts. So a source that needs no change costs its
// text at the most.
struct LineRun {
    const char *text = nullptr;
    const char *end = nullptr;
    StoredLines *stored = nullptr; // until they are loaded
    InternedString file;
    uint32_t line : 31 = 0;        // number of the first one
    uint32_t hasOneNumber : 1 = 0; // what a macro call became: every line has the number of the call
    Nesting nesting{};

    bool isEmpty() const { return text == end && !stored; }
    void load();
    SourceLine first() const;
    // Goes on behind the first line, whose text is given, to the next one with text.
    void dropFirst(std::string_view firstText);
    // Goes on to the first character of a line's text.
    void skipToText() {
        for (; text != end && (*text == '\n' || *text == ' '); ++text)
            line += *text == '\n' && !hasOneNumber;
    }
    // Whether the text there follows this run, at most behind a blank.
    bool reaches(const char *next) const;
};

// Lines to be taken from the front, one by one. None of them is empty.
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
        Iterator(Runs::iterator next, Runs::iterator end);
        void startNextRun();

        LineRun run_; // what is left of it
        Runs::iterator next_;
        Runs::iterator end_;
    };

    Iterator begin() const { return {runs_.begin(), runs_.end()}; }
    std::default_sentinel_t end() const { return {}; }

    bool empty() const { return runs_.empty(); }
    void clear() { runs_.clear(); }
    // The run that the next line belongs to; there must be one.
    const LineRun &frontRun() const {
        runs_.front().load();
        return runs_.front();
    }
    SourceLine takeFront();

    // Moves the lines before the next one that begins with a point, and stored ones, to the end of another
    // list.
    void moveCodeTo(LineList &other);

    // The line's text must be part of a run or come from TextStore::addLine.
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
    mutable std::deque<LineRun> runs_; // each begins with a line that has text; looking at it loads it
    uint32_t nextLine_ = 0;            // number of a line that would follow the last one
    Nesting nesting_;
};
