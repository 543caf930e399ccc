#include "assembler/preprocessor/symbol_definitions.h"

#include "assembler/text/tokens.h"

#include <algorithm>
#include <utility>

namespace {

size_t tokenEnd(std::string_view text, size_t position) {
    while (position < text.size() && !isTokenDelimiter(text[position]))
        ++position;
    return position;
}

uint64_t lengthBit(std::string_view token) {
    return uint64_t{1} << std::min<size_t>(token.size(), 63);
}
uint8_t firstByte(std::string_view token) {
    return token.empty() ? 0 : static_cast<uint8_t>(token.front());
}

} // namespace

void SymbolDefinitions::add(std::string_view name, std::string_view value) {
    const Index index = static_cast<Index>(definitions_.size());
    Definition &definition = definitions_.emplace_back(Definition{name, value});
    if (auto [oldest, isNew] = byName_.try_emplace(name, index); !isNew) {
        Index last = oldest->second;
        while (definitions_[last].nextOfName != None)
            last = definitions_[last].nextOfName;
        definitions_[last].nextOfName = index;
    }
    std::string_view token = firstTokenOf(name);
    if (auto [youngest, isNew] = byFirstToken_.try_emplace(token, index); !isNew) {
        definition.older = std::exchange(youngest->second, index);
        definitions_[definition.older].younger = index;
    }
    lengths_[firstByte(token)] |= lengthBit(token);
    if (token.size() != name.size())
        longerNames_.insert(token);
}

bool SymbolDefinitions::remove(std::string_view name) {
    auto oldest = byName_.find(name);
    if (oldest == byName_.end())
        return false;
    const Definition removed = definitions_[oldest->second];
    if (removed.nextOfName == None)
        byName_.erase(oldest);
    else
        oldest->second = removed.nextOfName;
    if (removed.older != None)
        definitions_[removed.older].younger = removed.younger;
    if (removed.younger != None)
        definitions_[removed.younger].older = removed.older;
    else if (removed.older != None)
        byFirstToken_.find(firstTokenOf(name))->second = removed.older;
    else
        byFirstToken_.erase(firstTokenOf(name));
    return true;
}

void SymbolDefinitions::clear() {
    *this = {};
}

std::optional<std::string_view> SymbolDefinitions::find(std::string_view name) const {
    auto oldest = byName_.find(name);
    if (oldest == byName_.end())
        return std::nullopt;
    return definitions_[oldest->second].value;
}

std::optional<std::string_view> SymbolDefinitions::substitute(std::string_view text, std::string &buffer,
                                                              Effort &effort) const {
    const auto take = [&](std::string_view result) {
        effort.spent += std::max(result.size(), text.size()) - text.size();
        text = result;
    };
    Index index = byFirstToken_.empty() ? None : findFirstUsed(text, 0, effort);
    if (index != None && replaceTokens(text, buffer, effort)) {
        take(buffer);
        index = None;
    }
    // A name with a delimiter can begin in one value and end behind it, so the definitions take turns.
    while (index != None) {
        std::string result;
        replace(definitions_[index], text, result, effort);
        take(result);
        buffer.swap(result);
        text = buffer;
        effort.spent += text.size() / 2 + 1; // once more through all of it
        index = effort.isTooMuch() ? None : findFirstUsed(text, index + 1, effort);
    }
    return effort.isTooMuch() ? std::nullopt : std::optional(text);
}

std::string_view SymbolDefinitions::firstTokenOf(std::string_view name) {
    return name.substr(0, tokenEnd(name, 0));
}

SymbolDefinitions::Index SymbolDefinitions::findIndex(std::string_view name, Index from,
                                                      Effort &effort) const {
    auto oldest = byName_.find(name);
    Index index = oldest == byName_.end() ? None : oldest->second;
    for (; index < from; ++effort.spent) // None is greater than any
        index = definitions_[index].nextOfName;
    return index;
}

bool SymbolDefinitions::mayHold(std::string_view token) const {
    return lengths_[firstByte(token)] & lengthBit(token);
}

SymbolDefinitions::Index SymbolDefinitions::findFirstUsed(std::string_view text, Index from,
                                                          Effort &effort) const {
    constexpr uint64_t stepCost = 4;
    Index found = None;
    for (size_t begin = 0, end; begin < text.size() && !effort.isTooMuch(); begin = end + 1) {
        end = tokenEnd(text, begin);
        std::string_view token = text.substr(begin, end - begin);
        if (!mayHold(token))
            continue;
        auto youngest = byFirstToken_.find(token);
        Index index = youngest == byFirstToken_.end() ? None : youngest->second;
        while (index != None && index >= from && !effort.isTooMuch()) {
            const Definition &definition = definitions_[index];
            if (index < found && standsAt(text, begin, definition.name))
                found = index;
            index = definition.older;
            effort.spent += index == None ? 0 : stepCost;
        }
    }
    return found;
}

bool SymbolDefinitions::replaceTokens(std::string_view text, std::string &result, Effort &effort) const {
    constexpr uint64_t stepCost = 16;
    struct Rest {
        std::string_view text;
        Index from; // older definitions have been applied to it
    };
    std::vector<Rest> rests = {{text, 0}};
    result.clear();
    while (!rests.empty()) {
        Rest &rest = rests.back();
        const size_t end = tokenEnd(rest.text, 0);
        const std::string_view token = rest.text.substr(0, end);
        const bool isLikely = mayHold(token);
        if (isLikely && longerNames_.contains(token))
            return false;
        const Index index = isLikely ? findIndex(token, rest.from, effort) : None;
        const size_t done = index == None ? std::min(end + 1, rest.text.size()) : end;
        if (index == None)
            result += rest.text.substr(0, done);
        else if (rest.from != 0) // it is a value, and no part of the text itself
            effort.spent += stepCost;
        if (result.size() + effort.spent > text.size() + effort.limit)
            break;
        rest.text.remove_prefix(done);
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

void SymbolDefinitions::replace(const Definition &definition, std::string_view text, std::string &result,
                                const Effort &effort) {
    const size_t maxSize = text.size() + effort.limit;
    size_t position = 0;
    for (size_t found; (found = text.find(definition.name, position)) != std::string_view::npos;) {
        result += text.substr(position, found - position);
        position = found + definition.name.size();
        bool isWhole =
            (result.empty() || isTokenDelimiter(result.back())) && standsAt(text, found, definition.name);
        result += isWhole ? definition.value : definition.name;
        if (result.size() > maxSize)
            return;
    }
    result += text.substr(position);
}
