#include "assembler/reader/line_scanner.h"

#include "assembler/text/character_block.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

enum class Kind : uint8_t { Plain, Space, Quote, Slash, Backslash, Bad };

constexpr std::array<Kind, 256> makeKinds() {
    std::array<Kind, 256> kinds{};
    for (int character = 0; character < 256; ++character)
        kinds[character] = character > ' ' && character < 0x7F ? Kind::Plain : Kind::Bad;
    kinds[' '] = kinds['\t'] = kinds['\v'] = kinds['\f'] = Kind::Space;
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

Kind kindOf(char character) {
    return kinds[static_cast<uint8_t>(character)];
}

// Takes a text character by character.
struct Machine {
    char *end;              // of the output
    char *blanks = nullptr; // where the blanks at the end begin, if they are to go when the line ends there
    State state;
    State beforeSlash = State::LineStart; // also before a comment

    // False if the character is allowed in comments and strings only.
    bool take(char character);
    bool takeInCode(char character);
    void takeInComment(char character);
    void finishLine();

    void put(char character) {
        *end++ = character;
        blanks = nullptr;
    }
    void putBlank() {
        if (!blanks)
            blanks = end;
        *end++ = ' ';
    }
};

bool Machine::take(char character) {
    const bool isBad = kindOf(character) == Kind::Bad;
    switch (state) {
    case State::LineStart:
    case State::Code:
    case State::Blank:
        return takeInCode(character);
    case State::Slash:
        if (character == '*') {
            state = State::Block;
            return true;
        }
        if (character == '/') {
            state = State::LineComment;
            return true;
        }
        put('/');
        put(character);
        state = State::Code;
        return !isBad;
    case State::Escape:
        put(character);
        state = State::Code;
        return !isBad;
    case State::String:
        put(character);
        if (character == '"')
            state = State::Code;
        else if (character == '\\')
            state = State::StringEscape;
        return true;
    case State::StringEscape:
        put(character);
        state = State::String;
        return true;
    case State::LineComment:
    case State::Block:
    case State::BlockStar:
        break;
    }
    takeInComment(character);
    return true;
}

bool Machine::takeInCode(char character) {
    switch (kindOf(character)) {
    case Kind::Plain:
        state = State::Code;
        break;
    case Kind::Quote:
        state = State::String;
        break;
    case Kind::Backslash:
        state = State::Escape;
        break;
    case Kind::Space:
        if (state == State::Code)
            putBlank();
        state = State::Blank;
        return true;
    case Kind::Slash:
        beforeSlash = state;
        state = State::Slash;
        return true;
    default:
        return false;
    }
    put(character);
    return true;
}

void Machine::takeInComment(char character) {
    if (state == State::BlockStar && character == '/') {
        // Between two words a comment is a blank; at a line's start it is nothing.
        if (beforeSlash == State::Code)
            putBlank();
        state = beforeSlash;
    } else if (state != State::LineComment) {
        state = character == '*' ? State::BlockStar : State::Block;
    }
}

void Machine::finishLine() {
    if (state == State::Slash)
        put('/');
    if (blanks)
        end = blanks;
    put('\n');
    state = state == State::Block || state == State::BlockStar ? State::Block : State::LineStart;
    beforeSlash = State::LineStart;
}

// The same as Kind::Plain.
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
    const char *from = next;
    char *to = out;
    uint32_t lines = 0;
    while (end - from > size) {
        const CharacterBlock characters = loadBlock(from);
        const CharacterBlock following = loadBlock(from + 1);
        const CharacterBlock lineFeeds = characters == '\n';
        const CharacterBlock blanks = (characters == ' ') | (characters == '\t');
        // A slash may begin a comment, which takes the blank before it along.
        const CharacterBlock beforeWord = (following > ' ') & ~(following == '/');
        const CharacterBlock normalised = (characters & ~blanks) | (blanks & ' ');
        std::memcpy(to, &normalised, size);
        const CharacterBlock taken = arePlain(characters) | lineFeeds | (blanks & beforeWord);
        if (isAnySet(~taken)) {
            const size_t count = countLeadingSet(taken);
            lines += std::count(from, from + count, '\n');
            from += count;
            to += count;
            break;
        }
        lines += countSet(lineFeeds);
        from += size;
        to += size;
    }
    next = from;
    out = to;
    return lines;
}

} // namespace

std::string_view LineScanner::scan(std::string_view text, char *&out) {
    const char *next = text.data();
    const char *const end = next + text.size();
    Machine machine{.end = out, .state = isInsideComment_ ? State::Block : State::LineStart};
    while (next != end) {
        if ((machine.state == State::LineStart || machine.state == State::Code) && !machine.blanks) {
            const char *begin = next;
            lineCount_ += copyPlainText(next, end, machine.end);
            if (next != begin)
                machine.state = next[-1] == '\n' ? State::LineStart : State::Code;
            if (next == end)
                break;
        }
        char character = *next++;
        if (character == '\r' && next != end && *next == '\n')
            ++next;
        if (character == '\r' || character == '\n') {
            machine.finishLine();
            ++lineCount_;
        } else if (!machine.take(character)) {
            // The line that holds it is given up.
            while (machine.end != out && machine.end[-1] != '\n')
                --machine.end;
            out = machine.end;
            return {next - 1, end};
        }
    }
    if (!text.empty() && text.back() != '\n' && text.back() != '\r') {
        machine.finishLine();
        ++lineCount_;
    }
    out = machine.end;
    isInsideComment_ = machine.state == State::Block;
    return {};
}
