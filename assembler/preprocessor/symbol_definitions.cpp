#include "assembler/preprocessor/symbol_definitions.h"

#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

constexpr uint64_t StepCost = 16; // of Effort

size_t tokenEnd(std::string_view text, size_t position) {
    while (position < text.size() && !isTokenDelimiter(text[position]))
        ++position;
    return position;
}

std::string_view firstTokenOf(std::string_view name) {
    return name.substr(0, tokenEnd(name, 0));
}

uint64_t lengthBit(std::string_view token) {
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
        const bool isWhole = (result.empty() || isTokenDelimiter(result.back())) &&
                             (position == text.size() || isTokenDelimiter(text[position]));
        result += isWhole ? value : name;
    }
    result += text.substr(position);
}

} // namespace

void SymbolDefinitions::add(std::string_view name, std::string_view value) {
    const std::string_view token = firstTokenOf(name);
    byFirstToken_[token].insert({name, nextNumber_++, value});
    lengths_[firstByte(token)] |= lengthBit(token);
}

bool SymbolDefinitions::remove(std::string_view name) {
    if (!find(name))
        return false;
    const auto sameToken = byFirstToken_.find(firstTokenOf(name));
    std::set<Definition> &definitions = sameToken->second;
    definitions.erase(definitions.lower_bound({name}));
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

std::optional<std::string_view> SymbolDefinitions::substitute(std::string_view text, std::string &buffer,
                                                              Effort &effort) const {
    ByNumber likely;
    findLikely(text, 0, likely, effort);
    std::string result;
    const size_t ownWords = text.size() / 2 + 1;
    for (size_t passes = 1; !likely.empty(); ++passes) {
        const auto [name, number, value] = *likely.begin()->second;
        likely.erase(likely.begin());
        // The search goes through all of the text, and may compare the whole name at each place. More passes
        // than the text has words come from values.
        effort.spent += text.size() * (16 + name.size()) / 4096 + (passes > ownWords ? StepCost : 0);
        if (effort.isTooMuch())
            return std::nullopt;
        replace(text, name, value, text.size() + effort.limit - effort.spent, result);
        effort.spent += std::max(result.size(), text.size()) - text.size();
        buffer.swap(result);
        text = buffer;
        findLikely(value, number + 1, likely, effort);
    }
    return effort.isTooMuch() ? std::nullopt : std::optional(text);
}

void SymbolDefinitions::findLikely(std::string_view text, uint64_t from, ByNumber &likely,
                                   Effort &effort) const {
    for (size_t begin = 0, end; begin <= text.size() && !effort.isTooMuch(); begin = end + 1) {
        end = tokenEnd(text, begin);
        const std::string_view token = text.substr(begin, end - begin);
        if (!(lengths_[firstByte(token)] & lengthBit(token)))
            continue;
        const auto sameToken = byFirstToken_.find(token);
        if (sameToken == byFirstToken_.end())
            continue;
        for (const Definition &definition : sameToken->second)
            if (definition.number >= from)
                likely.emplace(definition.number, &definition);
        effort.spent += StepCost * (sameToken->second.size() - 1);
    }
}
