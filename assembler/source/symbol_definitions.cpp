/*
 * Keeps symbol definitions in the order they were made and replaces their names in text. An index
 * into definitions_ is also an age, the smaller the older, and definitions whose names share a
 * first token form a chain that starts in byFirstToken_. Lookups ask lengths_ first, then the map,
 * then walk the chain. substitute makes a single pass over the tokens or, if some name holds a
 * delimiter, one pass for each definition used. Both go only from older to newer definitions, so
 * they end even if values name each other.
 */
#include "assembler/source/symbol_definitions.h"

#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

size_t tokenEnd(std::string_view text, size_t position) {
    while (position < text.size() && !isTokenDelimiter(text[position]))
        ++position;
    return position;
}

uint64_t lengthBit(std::string_view token) {
    // A token of 3 characters gives bit 3. All lengths from 63 on share the last bit, so mayHold
    // can say yes for a token that isn't there, but not no for one that is.
    return uint64_t{1} << std::min<size_t>(token.size(), 63);
}
uint8_t firstByte(std::string_view token) {
    return token.empty() ? 0 : static_cast<uint8_t>(token.front());
}

} // namespace

void SymbolDefinitions::add(std::string_view name, std::string_view value) {
    std::string_view token = firstTokenOf(name);
    auto [first, isNew] = byFirstToken_.try_emplace(token, None);
    // The new definition becomes the head of its chain, with the former head, or None, as its
    // next. Chains therefore run from newest to oldest.
    definitions_.push_back({name, value, first->second});
    first->second = static_cast<Index>(definitions_.size() - 1);
    // remove leaves these marks as they are, since other names may share them. A stale one costs a
    // map lookup or the slower way through substitute, but changes no result.
    lengths_[firstByte(token)] |= lengthBit(token);
    holdsDelimiters_ |= token.size() != name.size();
}

bool SymbolDefinitions::remove(std::string_view name) {
    Index index = findIndex(name);
    if (index == None)
        return false;
    Definition &definition = definitions_[index];
    auto first = byFirstToken_.find(firstTokenOf(name));
    // Pointing at the link itself lets the head of the chain and its later members be taken out in
    // the same way.
    Index *link = &first->second;
    while (*link != index)
        link = &definitions_[*link].next;
    *link = definition.next;
    // empty() looks at the map alone, so a chain without members has to go.
    if (first->second == None)
        byFirstToken_.erase(first);
    // The slot stays, as erasing it would shift the indexes that the map and the chains hold.
    definition = {};
    return true;
}

void SymbolDefinitions::clear() {
    *this = {};
}

std::optional<std::string_view> SymbolDefinitions::find(std::string_view name) const {
    Index index = findIndex(name);
    if (index == None)
        return std::nullopt;
    return definitions_[index].value;
}

std::optional<std::string_view> SymbolDefinitions::substitute(std::string_view text, std::string &buffer,
                                                              size_t maxSize) const {
    Index index = byFirstToken_.empty() ? None : findFirstUsed(text, 0);
    if (index != None && !holdsDelimiters_) {
        buffer.clear();
        return replaceTokens(text, buffer, maxSize) ? std::optional<std::string_view>(buffer) : std::nullopt;
    }
    // A name with a delimiter can begin in one value and end behind it, so the definitions take turns.
    for (; index != None; index = findFirstUsed(text, index + 1)) {
        // From the second round on, the text lies in the buffer, so the result is built apart and
        // then swapped in.
        std::string result;
        if (!replace(definitions_[index], text, result, maxSize))
            return std::nullopt;
        buffer.swap(result);
        text = buffer;
    }
    return text;
}

std::string_view SymbolDefinitions::firstTokenOf(std::string_view name) {
    return name.substr(0, tokenEnd(name, 0));
}

SymbolDefinitions::Index SymbolDefinitions::findIndex(std::string_view name, Index from) const {
    std::string_view token = firstTokenOf(name);
    if (!mayHold(token))
        return None;
    auto first = byFirstToken_.find(token);
    // None is the largest index, so any definition found wins against it.
    Index oldest = None;
    for (Index index = first == byFirstToken_.end() ? None : first->second; index != None;
         index = definitions_[index].next)
        if (index >= from && definitions_[index].name == name)
            oldest = std::min(oldest, index);
    return oldest;
}

bool SymbolDefinitions::mayHold(std::string_view token) const {
    return lengths_[firstByte(token)] & lengthBit(token);
}

SymbolDefinitions::Index SymbolDefinitions::findFirstUsed(std::string_view text, Index from) const {
    Index found = None;
    for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
        end = tokenEnd(text, begin);
        std::string_view token = text.substr(begin, end - begin);
        if (!mayHold(token))
            continue;
        auto first = byFirstToken_.find(token);
        for (Index index = first == byFirstToken_.end() ? None : first->second; index != None;
             index = definitions_[index].next)
            if (index >= from && index < found && standsAt(text, begin, definitions_[index].name))
                found = index;
    }
    return found;
}

// Works through a stack of texts still to be read, with the innermost value on top. If A is
// defined as B and then B as A, the text A pushes B to be read from index 1 on, and that pushes A
// from index 2 on, where nothing replaces it: the result is A. The start index grows with each
// level, so the stack can't get deeper than the number of definitions plus one.
bool SymbolDefinitions::replaceTokens(std::string_view text, std::string &result, size_t maxSize) const {
    struct Rest {
        std::string_view text;
        Index from; // older definitions have been applied to it
    };
    std::vector<Rest> rests = {{text, 0}};
    while (!rests.empty()) {
        Rest &rest = rests.back();
        const size_t end = tokenEnd(rest.text, 0);
        const Index index = findIndex(rest.text.substr(0, end), rest.from);
        // A token that is no name goes out with the delimiter behind it. Behind a name the
        // delimiter stays in the rest, to be written after the value.
        const size_t done = index == None ? std::min(end + 1, rest.text.size()) : end;
        if (index == None)
            result += rest.text.substr(0, done);
        if (result.size() > maxSize)
            return false;
        rest.text.remove_prefix(done);
        // A finished rest is dropped before the value goes on top. The push has to come last, as
        // it may move the element that the reference stands for.
        if (rest.text.empty())
            rests.pop_back();
        if (index != None)
            rests.push_back({definitions_[index].value, index + 1});
    }
    return true;
}

bool SymbolDefinitions::standsAt(std::string_view text, size_t position, std::string_view name) {
    size_t end = position + name.size();
    return text.substr(position).starts_with(name) && (end == text.size() || isTokenDelimiter(text[end]));
}

bool SymbolDefinitions::replace(const Definition &definition, std::string_view text, std::string &result,
                                size_t maxSize) {
    size_t position = 0;
    for (size_t found; (found = text.find(definition.name, position)) != std::string_view::npos;) {
        result += text.substr(position, found - position);
        position = found + definition.name.size();
        // The character before the name is judged in the result, the one behind it in the text.
        // With the name AB, the text CAB holds no whole name and is copied as it is.
        bool isWhole =
            (result.empty() || isTokenDelimiter(result.back())) && standsAt(text, found, definition.name);
        result += isWhole ? definition.value : definition.name;
        if (result.size() > maxSize)
            return false;
    }
    result += text.substr(position);
    return result.size() <= maxSize;
}
