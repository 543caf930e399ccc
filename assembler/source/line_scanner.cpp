#include "assembler/source/line_scanner.h"

#include <array>

namespace {

enum class Kind : uint8_t { Plain, Space, LineFeed, CarriageReturn, Quote, Slash, Backslash, Bad };

constexpr std::array<Kind, 256> makeKinds() {
    std::array<Kind, 256> kinds{};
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

bool isBadInCode(char character) {
    return kinds[static_cast<uint8_t>(character)] == Kind::Bad;
}

} // namespace

void LineScanner::scan(std::string_view text, char *&out) {
    const char *next = text.data();
    const char *const end = next + text.size();
    Output output{out};
    State state = isInsideComment_ ? State::Block : State::LineStart;
    State beforeSlash = State::LineStart; // also before a comment
    const char *lineStart = next;
    badCharacter_.reset();

    auto finishLine = [&] {
        if (state == State::Slash)
            output.put('/');
        output.finishLine();
        out = output.end;
        state = state == State::Block || state == State::BlockStar ? State::Block : State::LineStart;
        beforeSlash = State::LineStart;
        ++lineCount_;
        lineStart = next;
    };

    while (next != end) {
        char character = *next++;
        Kind kind = kinds[static_cast<uint8_t>(character)];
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
                while (next != end && kinds[static_cast<uint8_t>(*next)] == Kind::Plain)
                    *output.end++ = *next++;
                state = State::Code;
                break;
            case Kind::Space:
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
                badCharacter_ = character;
                return;
            }
            break;
        case State::Slash:
            if (character == '*') {
                state = State::Block;
            } else if (character == '/') {
                state = State::LineComment;
            } else if (isBadInCode(character)) {
                badCharacter_ = character;
                return;
            } else {
                output.put('/');
                output.put(character);
                state = State::Code;
            }
            break;
        case State::Escape:
            if (isBadInCode(character)) {
                badCharacter_ = character;
                return;
            }
            output.put(character);
            state = State::Code;
            break;
        case State::String:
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
    if (next != lineStart)
        finishLine();
    isInsideComment_ = state == State::Block;
}
