// How the assembler cuts text into parts, and what a word is. A blank is the space character alone; a tab is
// an ordinary character. Everything here works on views of the caller's text, which must outlive them.
#pragma once

#include "assembler/text/character_set.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct TokenDelimiters {
    // A token that begins with a double quote runs to the closing one and loses both; a backslash keeps the
    // character behind it from closing the token, and both stay.
    // With PlainQuotes a quote is a character like any other.
    enum Mode : uint8_t { QuotedTokens, PlainQuotes };

    CharacterSet characters; // if empty, only the text's end ends a token
    Mode mode = QuotedTokens;

    bool operator==(const TokenDelimiters &) const = default;
};

// What separates the operands of directives.
inline constexpr TokenDelimiters operandDelimiters{" ,;"};

class TokenIterator {
public:
    // On the first token of the text; exhausted at once if the text is empty.
    TokenIterator(std::string_view text, TokenDelimiters delimiters);
    static TokenIterator exhausted(std::string_view text, TokenDelimiters delimiters);

    void next();
    std::string_view token() const { return {tokenBegin_, static_cast<size_t>(tokenEnd_ - tokenBegin_)}; }
    // What stands behind the token and its delimiter.
    std::string_view remaining() const { return {cursor_, static_cast<size_t>(textEnd_ - cursor_)}; }
    // The character that ended the token; if none did, the last one read. 0 in an empty text.
    char delimiterBefore() const { return cursor_ == text_ ? '\0' : cursor_[-1]; }
    bool isQuoted() const;

    bool operator==(const TokenIterator &other) const {
        return tokenBegin_ == other.tokenBegin_ && tokenEnd_ == other.tokenEnd_ && cursor_ == other.cursor_ &&
               isExhausted_ == other.isExhausted_ && delimiters_ == other.delimiters_;
    }

private:
    struct AtEnd {};
    TokenIterator(std::string_view text, TokenDelimiters delimiters, AtEnd);

    bool nextQuoted(const char *from);
    void nextPlain(const char *from);
    void finishToken(const char *begin, const char *end, const char *behind);
    bool isDelimiter(char character) const { return delimiters_.characters.contains(character); }

    const char *text_;
    const char *textEnd_;
    const char *tokenBegin_;
    const char *tokenEnd_;
    const char *cursor_; // behind the token, the blanks after it and one delimiter
    TokenDelimiters delimiters_;
    bool isExhausted_ = false;
};

// for (TokenIterator token = tokens.begin(); token != tokens.end(); token.next())
class Tokenizer {
public:
    Tokenizer(std::string_view text, TokenDelimiters delimiters)
        : begin_(text, delimiters), end_(TokenIterator::exhausted(text, delimiters)) {}

    const TokenIterator &begin() const { return begin_; }
    const TokenIterator &end() const { return end_; }

private:
    TokenIterator begin_;
    TokenIterator end_;
};

std::string_view firstToken(std::string_view text, TokenDelimiters delimiters);
std::string_view afterFirstToken(std::string_view text, TokenDelimiters delimiters);
std::string_view firstWord(std::string_view text);
std::string_view afterFirstWord(std::string_view text);

bool isQuotedString(std::string_view text);
// The text between the quotes, escapes as they are; a text that isn't quoted stays as it is.
std::string_view unquote(std::string_view text);

bool isLocalLabelName(std::string_view text);  // ".L" and more
bool isHiddenLabelName(std::string_view text); // the same, or ".I" and more
inline bool isTokenDelimiter(char character) {
    constexpr CharacterSet delimiters(" ,()+-*/%<>=!~&|;}{[]\\");
    return character == '\0' || delimiters.contains(character);
}
inline bool isLabelDefinition(std::string_view text) {
    return text.ends_with(':') && text.find_first_of(" ,") == std::string_view::npos;
}
inline bool isDirective(std::string_view text) {
    return text.starts_with('.') && !isHiddenLabelName(text) && !isLabelDefinition(text);
}

// 1 for a symbol and a number, 2 for two symbols, 0 for everything else.
int classifySymbolExpression(std::string_view text);

// White space here is blank, tab, line feed, vertical tab, form feed and carriage return.
bool isSpace(char character);
std::string_view trim(std::string_view text);
std::string_view trimLeft(std::string_view text);
std::string_view trimRight(std::string_view text);

// Letters are those of ASCII; the host's locale has no say.
constexpr char toUpper(char character) {
    return character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A') : character;
}
std::string upperCase(std::string_view text);
bool equalsIgnoreCase(std::string_view left, std::string_view right);
constexpr bool isDigit(char character) {
    return character >= '0' && character <= '9';
}
