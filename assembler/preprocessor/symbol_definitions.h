// The names that .set, .equ and "-D" define, and their replacement in source text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Names and values are views: their text must outlive the definitions.
class SymbolDefinitions {
public:
    void add(std::string_view name, std::string_view value);
    // Removes the oldest definition of the name; false if there is none.
    bool remove(std::string_view name);
    void clear();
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
    using Index = uint32_t;
    static constexpr Index None = std::numeric_limits<Index>::max();

    struct Definition {
        std::string_view name;
        std::string_view value;
        Index nextOfName = None; // the next younger one with the same name
        Index older = None;      // its neighbours among those whose names begin with the same token
        Index younger = None;
    };

    static std::string_view firstTokenOf(std::string_view name);
    // The oldest definition of the name from the given one on.
    Index findIndex(std::string_view name, Index from, Effort &effort) const;
    bool mayHold(std::string_view token) const;
    // The oldest definition from the given one on whose name stands in the text.
    Index findFirstUsed(std::string_view text, Index from, Effort &effort) const;
    // Replaces all names in one pass. That takes names without delimiters, which are tokens of the text;
    // false if another one may stand in it.
    bool replaceTokens(std::string_view text, std::string &result, Effort &effort) const;
    static bool standsAt(std::string_view text, size_t position, std::string_view name);
    static void replace(const Definition &definition, std::string_view text, std::string &result,
                        const Effort &effort);

    std::vector<Definition> definitions_;                // in order, also those removed
    std::unordered_map<std::string_view, Index> byName_; // the oldest of each name
    // A name begins at the start of a token of the text, so its own first token finds it. That token is all
    // of it unless the name holds a delimiter. The youngest of each.
    std::unordered_map<std::string_view, Index> byFirstToken_;
    // Lengths of the first tokens by their first character: most tokens of a source are seen here to be no
    // name.
    uint64_t lengths_[256] = {};
    // The first tokens of names that hold delimiters, as in ".set X, 5", also of those removed.
    std::unordered_set<std::string_view> longerNames_;
};
