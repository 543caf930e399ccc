/*
 * Turns source text into normalised lines: comments go, white space is reduced, and line ends
 * become line feeds. Each call of scan runs a state machine over text that begins at a line's
 * start. copyPlainText goes ahead of it through plain words, sixteen bytes at a time, and hands
 * over at the first byte that needs a decision. An open block comment and the line count carry
 * over to the next call, but an open string or a held slash doesn't, so a text has to end with a
 * whole line unless it is the last.
 */
#include "assembler/source/line_scanner.h"

#include "assembler/text/character_block.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

enum class Kind : uint8_t { Plain, Space, LineFeed, CarriageReturn, Quote, Slash, Backslash, Bad };

constexpr std::array<Kind, 256> makeKinds() {
    std::array<Kind, 256> kinds{};
    // Control characters, 0x7F and all bytes above it are bad. The assignments below take white
    // space and line ends out again, so they have to come after the loop.
    for (int character = 0; character < 256; ++character)
        kinds[character] = character > ' ' && character < 0x7F ? Kind::Plain : Kind::Bad;
    kinds[' '] = kinds['\t'] = kinds['\v'] = kinds['\f'] = Kind::Space;
    kinds['\n'] = Kind::LineFeed;
    kinds['\r'] = Kind::CarriageReturn;
    kinds['"'] = Kind::Quote;
    kinds['/'] = Kind::Slash;
    kinds['\\'] = Kind::Backslash;
    return kinds;
}
constexpr std::array<Kind, 256> kinds = makeKinds();

enum class State {
    LineStart,
    Code,
    Blank, // behind white space
    Slash, // a slash is held back: it may begin a comment
    Escape,
    String,
    StringEscape,
    LineComment,
    Block,
    BlockStar, // in a comment, behind an asterisk
};

// The line being written.
struct Output {
    char *end;
    char *blanks = nullptr; // where the blanks at its end begin, if they are to go when the line ends there

    void put(char character) {
        *end++ = character;
        blanks = nullptr;
    }
    // Only the first blank of a run is remembered, so that finishLine cuts off all of them. put
    // forgets it, because the blank then stands between words.
    void putBlank() {
        if (!blanks)
            blanks = end;
        *end++ = ' ';
    }
    void finishLine() {
        if (blanks)
            end = blanks;
        put('\n');
    }
};

Kind kindOf(char character) {
    return kinds[static_cast<uint8_t>(character)];
}
bool isBadInCode(char character) {
    return kindOf(character) == Kind::Bad;
}

// This has to agree with Kind::Plain: what passes here is copied without a look at the table.
CharacterBlock arePlain(CharacterBlock characters) {
    CharacterBlock others =
        (characters == '"') | (characters == '/') | (characters == '\\') | (characters == 0x7F);
    return (characters > ' ') & ~others;
}

// Copies the text up to the first place that needs a closer look, and returns how many lines ended before.
// Most of a source is words with a single blank between them or before the first; that one stays until the
// line is read.
uint32_t copyPlainText(const char *&next, const char *end, char *&out) {
    constexpr ptrdiff_t size = sizeof(CharacterBlock);
    uint32_t lines = 0;
    while (end - next >= size) {
        CharacterBlock characters = loadBlock(next);
        CharacterBlock plain = arePlain(characters);
        CharacterBlock lineFeeds = characters == '\n';
        CharacterBlock blanks = (characters == ' ') | (characters == '\t');
        // Each place gets the flag of the byte behind it. The last place gets zero, as its
        // neighbour isn't loaded yet.
        CharacterBlock beforePlain = __builtin_shufflevector(plain, CharacterBlock{}, 1, 2, 3, 4, 5, 6, 7, 8,
                                                             9, 10, 11, 12, 13, 14, 15, 16);
        CharacterBlock normalised = (characters & ~blanks) | (blanks & ' ');
        // A whole block is written even if only its start is kept, so the output needs room behind
        // its end.
        std::memcpy(out, &normalised, size);
        ptrdiff_t copied = countLeadingSet(plain | lineFeeds | (blanks & beforePlain));
        // Whether a blank at the end is one of these shows with the next sixteen.
        bool isAll = copied >= size - 1;
        // With 15 bytes copied, the last one is no line feed, or it would have been copied too, so
        // the whole block can be counted. After a shorter run, line feeds behind the stop must not
        // count.
        lines += isAll ? countSet(lineFeeds) : std::count(next, next + copied, '\n');
        next += copied;
        out += copied;
        if (!isAll)
            break;
    }
    return lines;
}

} // namespace

void LineScanner::scan(std::string_view text, char *&out) {
    const char *next = text.data();
    const char *const end = next + text.size();
    Output output{out};
    State state = isInsideComment_ ? State::Block : State::LineStart;
    State beforeSlash = State::LineStart; // also before a comment
    badCharacter_.reset();

    auto finishLine = [&] {
        if (state == State::Slash)
            output.put('/');
        output.finishLine();
        // A string, an escape or a line comment ends with its line. A block comment goes on, but
        // an asterisk at the line's end can't pair with a slash on the next.
        state = state == State::Block || state == State::BlockStar ? State::Block : State::LineStart;
        // A comment that reaches a new line ends as if it had begun there, so no blank is written
        // for it.
        beforeSlash = State::LineStart;
        ++lineCount_;
    };
    // The line that holds the character is given up.
    auto stopAt = [&](char character) {
        // The line isn't counted, so its number is lineCount() + 1.
        badCharacter_ = character;
        while (output.end != out && output.end[-1] != '\n')
            --output.end;
        out = output.end;
    };

    while (next != end) {
        if ((state == State::LineStart || state == State::Code) && !output.blanks) {
            const char *begin = next;
            lineCount_ += copyPlainText(next, end, output.end);
            // A blank is only copied along with the plain character after it, so the run ends in a
            // word or a line feed, and its last byte tells the state.
            if (next != begin)
                state = next[-1] == '\n' ? State::LineStart : State::Code;
            if (next == end)
                break;
        }
        char character = *next++;
        Kind kind = kindOf(character);
        // Line ends are dealt with before the states, so they count in strings and comments too. A
        // carriage return and its line feed are one end; a carriage return alone is also one.
        if (kind == Kind::LineFeed || kind == Kind::CarriageReturn) {
            if (kind == Kind::CarriageReturn && next != end && *next == '\n')
                ++next;
            finishLine();
            continue;
        }
        switch (state) {
        case State::LineStart:
        case State::Code:
        case State::Blank:
            switch (kind) {
            case Kind::Plain:
                output.put(character);
                state = State::Code;
                break;
            case Kind::Space:
                // White space at a line's start finds another state and isn't written, nor is a
                // second blank behind a word.
                if (state == State::Code)
                    output.putBlank();
                state = State::Blank;
                break;
            case Kind::Quote:
                output.put(character);
                state = State::String;
                break;
            case Kind::Backslash:
                output.put(character);
                state = State::Escape;
                break;
            case Kind::Slash:
                beforeSlash = state;
                state = State::Slash;
                break;
            default:
                return stopAt(character);
            }
            break;
        case State::Slash:
            if (character == '*') {
                state = State::Block;
            } else if (character == '/') {
                state = State::LineComment;
            } else if (isBadInCode(character)) {
                return stopAt(character);
            } else {
                output.put('/');
                output.put(character);
                state = State::Code;
            }
            break;
        case State::Escape:
            if (isBadInCode(character)) {
                return stopAt(character);
            }
            // The character loses its usual meaning, so an escaped quote opens no string.
            output.put(character);
            state = State::Code;
            break;
        case State::String:
            // Bad characters aren't looked for here, so a string may hold bytes that code may not.
            output.put(character);
            if (kind == Kind::Quote)
                state = State::Code;
            else if (kind == Kind::Backslash)
                state = State::StringEscape;
            break;
        case State::StringEscape:
            output.put(character);
            state = State::String;
            break;
        case State::LineComment:
            break;
        case State::Block:
            if (character == '*')
                state = State::BlockStar;
            break;
        case State::BlockStar:
            if (character == '/') {
                // Between two words a comment is a blank; at a line's start it is nothing.
                if (beforeSlash == State::Code)
                    output.putBlank();
                state = beforeSlash;
            } else if (character != '*') {
                state = State::Block;
            }
            break;
        }
    }
    // A last line without an end gets one. After this the state can only be LineStart or Block,
    // which is why the test below needs no other.
    if (!text.empty() && text.back() != '\n' && text.back() != '\r')
        finishLine();
    out = output.end;
    isInsideComment_ = state == State::Block;
}
