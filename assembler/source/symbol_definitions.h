// The names that .set, .equ and "-D" define, and their replacement in source text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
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

    // The text with each name that stands between delimiters replaced by its value. Definitions apply one
    // after the other, oldest first, so a value can hold names defined later. The result is the text itself
    // or lies in the buffer, where the text must not. Nothing if it would be longer than allowed.
    std::optional<std::string_view> substitute(std::string_view text, std::string &buffer,
                                               size_t maxSize) const;

private:
    using Index = uint32_t;
    static constexpr Index None = std::numeric_limits<Index>::max();

    struct Definition {
        std::string_view name;
        std::string_view value;
        Index next; // of those whose names begin with the same token
    };

    static std::string_view firstTokenOf(std::string_view name);
    // The oldest definition of the name from the given one on.
    Index findIndex(std::string_view name, Index from = 0) const;
    bool mayHold(std::string_view token) const;
    // The oldest definition from the given one on whose name stands in the text.
    Index findFirstUsed(std::string_view text, Index from) const;
    // Replaces all names in one pass. That takes names without delimiters, which are tokens of the text.
    bool replaceTokens(std::string_view text, std::string &result, size_t maxSize) const;
    static bool standsAt(std::string_view text, size_t position, std::string_view name);
    static bool replace(const Definition &definition, std::string_view text, std::string &result,
                        size_t maxSize);

    std::vector<Definition> definitions_; // in order; a removed one has no name
    // A name begins at the start of a token of the text, so its own first token finds it. That token is all
    // of it unless the name holds a delimiter.
    std::unordered_map<std::string_view, Index> byFirstToken_;
    // Lengths of the first tokens by their first character: most tokens of a source are seen here to be no
    // name.
    uint64_t lengths_[256] = {};
    bool holdsDelimiters_ = false; // some name does
};
