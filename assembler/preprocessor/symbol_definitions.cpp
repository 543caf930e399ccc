/*
 * Keeps definitions in sets grouped by the first token of their names, and puts their values into
 * text. substitute() looks for a token that begins some name and hands the text back untouched if
 * there is none. Otherwise it tries replaceTokens(), a single pass with a stack, and falls back on
 * replaceInTurn(), which makes a pass for each definition that may apply, by age. Both draw on the
 * caller's Effort, which ends expansions that keep growing.
 */
#include "assembler/preprocessor/symbol_definitions.h"

#include "assembler/text/tokens.h"

#include <algorithm>
#include <map>
#include <vector>

namespace {

// Of Effort:
constexpr uint64_t StepCost = 16;  // of going on in a value
constexpr uint64_t LikelyCost = 4; // of looking for one more definition

size_t tokenEnd(std::string_view text, size_t position) {
    while (position < text.size() && !isTokenDelimiter(text[position]))
        ++position;
    return position;
}

std::string_view firstTokenOf(std::string_view name) {
    return name.substr(0, tokenEnd(name, 0));
}

uint64_t lengthBit(std::string_view token) {
    // Lengths from 63 up share the top bit, since a shift by 64 or more is undefined. "abc" gives
    // bit 3, an empty token bit 0.
    return uint64_t{1} << std::min<size_t>(token.size(), 63);
}
uint8_t firstByte(std::string_view token) {
    return token.empty() ? 0 : static_cast<uint8_t>(token.front());
}

// Stops behind so many characters.
void replace(std::string_view text, std::string_view name, std::string_view value, size_t maxSize,
             std::string &result) {
    result.clear();
    result.reserve(text.size() + value.size());
    size_t position = 0;
    for (size_t found;
         result.size() <= maxSize && (found = text.find(name, position)) != std::string_view::npos;) {
        result += text.substr(position, found - position);
        position = found + name.size();
        // The end of the result tells what stands before the name, also when the last match was
        // left alone. With X as 1, "X,XY" becomes "1,XY", since the second X has a Y behind it.
        const bool isWhole = (result.empty() || isTokenDelimiter(result.back())) &&
                             (position == text.size() || isTokenDelimiter(text[position]));
        result += isWhole ? value : name;
    }
    // Beyond maxSize the remainder goes in unreplaced. That does no harm: such a result is over
    // the limit, and substitute() discards it.
    result += text.substr(position);
}

} // namespace

void SymbolDefinitions::add(std::string_view name, std::string_view value) {
    const std::string_view token = firstTokenOf(name);
    // The number keeps several definitions of one name apart in the set, oldest first.
    byFirstToken_[token].insert({name, nextNumber_++, value});
    lengths_[firstByte(token)] |= lengthBit(token);
}

bool SymbolDefinitions::remove(std::string_view name) {
    if (!find(name))
        return false;
    const auto sameToken = byFirstToken_.find(firstTokenOf(name));
    Definitions &definitions = sameToken->second;
    // A key with number 0 and no value sorts before or level with each definition of the name, so
    // this is the oldest. Without the find() above it could be the entry of another name.
    definitions.erase(definitions.lower_bound({name}));
    // No group may stay behind empty: empty() asks the map alone, and replaceTokens() reads a
    // group's last element. The bit in lengths_ stays, as other tokens may share it; a stale one
    // costs just a lookup.
    if (definitions.empty())
        byFirstToken_.erase(sameToken);
    return true;
}

std::optional<std::string_view> SymbolDefinitions::find(std::string_view name) const {
    const auto sameToken = byFirstToken_.find(firstTokenOf(name));
    if (sameToken == byFirstToken_.end())
        return std::nullopt;
    const auto oldest = sameToken->second.lower_bound({name});
    if (oldest == sameToken->second.end() || oldest->name != name)
        return std::nullopt;
    return oldest->value;
}

const SymbolDefinitions::Definitions *SymbolDefinitions::beginningWith(std::string_view token) const {
    if (!(lengths_[firstByte(token)] & lengthBit(token)))
        return nullptr;
    const auto sameToken = byFirstToken_.find(token);
    return sameToken == byFirstToken_.end() ? nullptr : &sameToken->second;
}

std::optional<std::string_view> SymbolDefinitions::substitute(std::string_view text, std::string &buffer,
                                                              Effort &effort) const {
    bool isUsed = false;
    for (size_t begin = 0, end; begin < text.size() && !isUsed; begin = end + 1) {
        end = tokenEnd(text, begin);
        isUsed = beginningWith(text.substr(begin, end - begin)) != nullptr;
    }
    if (!isUsed)
        return text;
    if (!replaceTokens(text, buffer, effort))
        replaceInTurn(text, buffer, effort);
    // Only growth counts: from 10 bytes to 25 it is 15, from 10 to 4 it is 0 and doesn't wrap
    // around.
    effort.spent += std::max(buffer.size(), text.size()) - text.size();
    return effort.isTooMuch() ? std::nullopt : std::optional<std::string_view>(buffer);
}

bool SymbolDefinitions::replaceTokens(std::string_view text, std::string &result, Effort &effort) const {
    struct Rest {
        std::string_view text;
        uint64_t from; // older definitions have been applied to it
    };
    std::vector<Rest> rests = {{text, 0}};
    result.clear();
    while (!rests.empty() && result.size() + effort.spent <= text.size() + effort.limit) {
        auto &[rest, from] = rests.back();
        const std::string_view token = firstTokenOf(rest);
        const Definition *definition = nullptr;
        if (const Definitions *sameToken = beginningWith(token)) {
            // All names here begin with the token, so the token itself sorts first. If the last
            // name equals it, they all do; with "X" and "X, 5" the last one differs. What was
            // written so far is then overwritten by replaceInTurn().
            if (sameToken->rbegin()->name != token)
                return false;
            // Takes the oldest definition that is not older than from. If A is B (number 0) and B
            // is 5 (number 1), A leads to B with from 1, and on to 5. If B was defined first, from
            // is 2 when B is met, and B stays.
            const auto next = sameToken->lower_bound({token, from});
            definition = next == sameToken->end() ? nullptr : &*next;
        }
        if (definition && from != 0) // in a value, and no part of the text itself
            effort.spent += StepCost;
        // A replaced token leaves its delimiter in the rest, where it is copied as the end of an
        // empty token once the value is done.
        const size_t done = definition ? token.size() : std::min(token.size() + 1, rest.size());
        if (!definition)
            result += rest.substr(0, done);
        rest.remove_prefix(done);
        // A finished rest goes before the value is pushed, so chains of values don't pile up. The
        // push may move the vector's elements, so rest and from must not be used after it.
        if (rest.empty())
            rests.pop_back();
        if (definition)
            rests.push_back({definition->value, definition->number + 1});
    }
    // Also true if the limit ended the loop; the sum in substitute() then exceeds it as well.
    return true;
}

void SymbolDefinitions::replaceInTurn(std::string_view text, std::string &result, Effort &effort) const {
    std::map<uint64_t, const Definition *> likely; // by their numbers
    const auto findLikely = [&](std::string_view in, uint64_t from) {
        for (size_t begin = 0, end; begin <= in.size() && !effort.isTooMuch(); begin = end + 1) {
            end = tokenEnd(in, begin);
            if (const Definitions *sameToken = beginningWith(in.substr(begin, end - begin))) {
                // Older definitions have had their turn and must not apply to a later value. One
                // that is already waiting is not added twice.
                for (const Definition &definition : *sameToken)
                    if (definition.number >= from)
                        likely.emplace(definition.number, &definition);
                effort.spent += LikelyCost * sameToken->size();
            }
        }
    };
    result = text;
    findLikely(text, 0);
    std::string before;
    while (!likely.empty() && result.size() + effort.spent <= text.size() + effort.limit) {
        const auto [name, number, value] = *likely.begin()->second;
        likely.erase(likely.begin());
        // The search goes through all of the text, and may compare the whole name at each place.
        effort.spent += result.size() * (16 + name.size()) / 512;
        before.swap(result);
        replace(before, name, value, text.size() + effort.limit, result);
        findLikely(value, number + 1);
    }
}
