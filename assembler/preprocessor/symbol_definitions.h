// The names that .set, .equ and "-D" define, and their replacement in source text.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>

// Names and values are views: their text must outlive the definitions.
class SymbolDefinitions {
public:
    void add(std::string_view name, std::string_view value);
    // Removes the oldest definition of the name; false if there is none.
    bool remove(std::string_view name);
    void clear() { *this = {}; }
    bool empty() const { return byFirstToken_.empty(); }

    // The value of the oldest definition of the name.
    std::optional<std::string_view> find(std::string_view name) const;

    // What a replacement costs beyond going through its text once, roughly in bytes that it writes.
    struct Effort {
        uint64_t limit;
        uint64_t spent = 0;

        bool isTooMuch() const { return spent > limit; }
    };

    // The text with each name that stands between delimiters replaced by its value. Definitions apply one
    // after the other, oldest first, so a value can hold names defined later. The result is the text itself
    // or lies in the buffer, where the text must not. Nothing if it is too much effort.
    std::optional<std::string_view> substitute(std::string_view text, std::string &buffer,
                                               Effort &effort) const;

private:
    struct Definition {
        std::string_view name;
        uint64_t number = 0; // greater than those of older ones
        std::string_view value = {};

        auto operator<=>(const Definition &) const = default;
    };
    using Definitions = std::set<Definition>; // by name, then by age

    // Those whose names begin with the token; null if there are none.
    const Definitions *beginningWith(std::string_view token) const;
    // Replaces all names in one pass. That takes names without delimiters, which are tokens of the text;
    // false if another one may stand in it.
    bool replaceTokens(std::string_view text, std::string &result, Effort &effort) const;
    // The same for all names, in one pass for each. One with a delimiter can begin in one value and end
    // behind it.
    void replaceInTurn(std::string_view text, std::string &result, Effort &effort) const;

    // A name begins at the start of a token of the text, so its own first token finds it. That token is all
    // of it unless the name holds a delimiter, as in ".set X, 5".
    std::unordered_map<std::string_view, Definitions> byFirstToken_;
    uint64_t nextNumber_ = 0;
    // Lengths of the first tokens by their first character: most tokens of a source are seen here to be no
    // name.
    uint64_t lengths_[256] = {};
};
