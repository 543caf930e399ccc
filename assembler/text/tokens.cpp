/*
 * Cuts text into tokens and words without copying it. TokenIterator keeps pointers into the text:
 * next() skips blanks and tries nextQuoted or nextPlain, and both hand what they find to
 * finishToken, which moves the cursor behind the token and one delimiter. A loop ends when the
 * iterator equals the exhausted one. The free functions build on the iterator or narrow views
 * themselves; upperCase alone returns a copy.
 */
#include "assembler/text/tokens.h"

#include "assembler/text/numbers.h"

#include <algorithm>

namespace {

const char *skipBlanks(const char *from, const char *end) {
    while (from != end && *from == ' ')
        ++from;
    return from;
}

std::string_view withoutLeadingBlanks(std::string_view text) {
    // In a text of blanks alone the search gives npos; min turns it into the length, since substr
    // throws beyond the end.
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

} // namespace

// The state in which every iteration has to end: token and cursor at the text's end, and
// exhausted. operator== compares all of these, so nextPlain must leave exactly the same values
// behind. textEnd_ has to stay declared before the members that are set from it.
TokenIterator::TokenIterator(std::string_view text, TokenDelimiters delimiters, AtEnd)
    : text_(text.data()), textEnd_(text.data() + text.size()), tokenBegin_(textEnd_), tokenEnd_(textEnd_),
      cursor_(textEnd_), delimiters_(delimiters), isExhausted_(true) {}

TokenIterator::TokenIterator(std::string_view text, TokenDelimiters delimiters)
    : TokenIterator(text, delimiters, AtEnd()) {
    if (text.empty())
        return;
    isExhausted_ = false;
    tokenBegin_ = cursor_ = text_;
    next();
}

TokenIterator TokenIterator::exhausted(std::string_view text, TokenDelimiters delimiters) {
    return {text, delimiters, AtEnd()};
}

void TokenIterator::next() {
    const char *from = skipBlanks(cursor_, textEnd_);
    const bool atQuote =
        delimiters_.mode == TokenDelimiters::QuotedTokens && from != textEnd_ && *from == '"';
    if (!atQuote || !nextQuoted(from))
        nextPlain(from);
}

// False if the quote isn't closed: then it is a character like any other.
bool TokenIterator::nextQuoted(const char *quote) {
    // In "a\"b",c the token is a\"b, since the character behind a backslash is skipped. That skip
    // can carry the position beyond the end, hence the comparison with < instead of !=.
    for (const char *at = quote + 1; at < textEnd_; ++at) {
        if (*at == '"') {
            finishToken(quote + 1, at, at + 1);
            return true;
        }
        if (*at == '\\')
            ++at;
    }
    return false;
}

void TokenIterator::nextPlain(const char *from) {
    // Cut at commas, "a," gives "a" and an empty token. After "a" the cursor is at the end but
    // tokenBegin_ is not, so the comma opens the empty token; on the next call both are at the
    // end, and the iterator is exhausted. A blank at the end opens nothing, even where it is a
    // delimiter.
    if (cursor_ == textEnd_) {
        // A delimiter at the end of the text opens one more token, which is empty.
        const bool opensToken =
            !isExhausted_ && tokenBegin_ != cursor_ && textEnd_[-1] != ' ' && isDelimiter(textEnd_[-1]);
        tokenBegin_ = tokenEnd_ = textEnd_;
        isExhausted_ = !opensToken;
        return;
    }
    const char *end = from;
    // A token that starts on a delimiter is empty, so "a,,b" gives "a", "" and "b".
    while (end != textEnd_ && !isDelimiter(*end))
        ++end;
    finishToken(from, end, end);
}

void TokenIterator::finishToken(const char *begin, const char *end, const char *behind) {
    tokenBegin_ = begin;
    tokenEnd_ = end;
    // Blanks go before the delimiter is looked for: with " ,;" the text "a , b" has two tokens.
    // Were the blank itself taken as the delimiter, the comma would add an empty one. Only one
    // delimiter goes, which keeps the empty token in ",,".
    cursor_ = skipBlanks(behind, textEnd_);
    if (cursor_ != textEnd_ && isDelimiter(*cursor_))
        ++cursor_;
}

bool TokenIterator::isQuoted() const {
    if (delimiters_.mode == TokenDelimiters::PlainQuotes)
        return tokenBegin_ != tokenEnd_ && *tokenBegin_ == '"' && tokenEnd_[-1] == '"';
    // The token has lost its quotes by now, so they are looked for around it. The first two tests
    // keep these looks within the text.
    return tokenBegin_ != text_ && tokenEnd_ != textEnd_ && tokenBegin_[-1] == '"' && *tokenEnd_ == '"';
}

std::string_view firstToken(std::string_view text, TokenDelimiters delimiters) {
    return TokenIterator(text, delimiters).token();
}

std::string_view afterFirstToken(std::string_view text, TokenDelimiters delimiters) {
    return withoutLeadingBlanks(TokenIterator(text, delimiters).remaining());
}

std::string_view firstWord(std::string_view text) {
    text = withoutLeadingBlanks(text);
    return text.substr(0, text.find(' '));
}

std::string_view afterFirstWord(std::string_view text) {
    text = withoutLeadingBlanks(text);
    return withoutLeadingBlanks(text.substr(std::min(text.find(' '), text.size())));
}

bool isQuotedString(std::string_view text) {
    // A closing quote right behind a backslash is taken for an escaped one, and the text for
    // unquoted.
    return text.size() >= 2 && text.front() == '"' && text.back() == '"' &&
           (text.size() == 2 || text[text.size() - 2] != '\\');
}

std::string_view unquote(std::string_view text) {
    return isQuotedString(text) ? text.substr(1, text.size() - 2) : text;
}

bool isLocalLabelName(std::string_view text) {
    return text.size() > 2 && text.starts_with(".L");
}

bool isHiddenLabelName(std::string_view text) {
    return text.size() > 2 && text[0] == '.' && (text[1] == 'L' || text[1] == 'I');
}

// "name+4" gives 1 and "name-other" 2, also with a number added; a symbol or a number alone gives
// 0. The signs are delimiters, so two in a row leave an empty part, which is passed over. A part
// that is no number but has only digits, brackets, "*" or "/" ends the search with 0.
int classifySymbolExpression(std::string_view text) {
    int symbols = 0;
    bool hasNumber = false;
    const Tokenizer tokens(text, {"+-, "});
    for (TokenIterator part = tokens.begin(); part != tokens.end(); part.next()) {
        int32_t number = 0;
        if (parseInt32(part.token(), number))
            hasNumber = true;
        else if (part.token().find_first_not_of("()+-*/, 0123456789") != std::string_view::npos)
            ++symbols;
        else if (!part.token().empty())
            return 0;
    }
    if (symbols == 2)
        return 2;
    return symbols == 1 && hasNumber ? 1 : 0;
}

bool isSpace(char character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

std::string_view trimLeft(std::string_view text) {
    while (!text.empty() && isSpace(text.front()))
        text.remove_prefix(1);
    return text;
}

std::string_view trimRight(std::string_view text) {
    while (!text.empty() && isSpace(text.back()))
        text.remove_suffix(1);
    return text;
}

std::string_view trim(std::string_view text) {
    return trimLeft(trimRight(text));
}

std::string upperCase(std::string_view text) {
    std::string upper(text);
    std::ranges::transform(upper, upper.begin(), toUpper);
    return upper;
}

bool equalsIgnoreCase(std::string_view left, std::string_view right) {
    // Given both ends, std::equal finds texts of different length unequal and doesn't read past
    // the shorter one.
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                      [](char one, char other) { return toUpper(one) == toUpper(other); });
}
