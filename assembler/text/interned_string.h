// Texts that many records share, above all the name of the file that a line comes from.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

// One pointer wide and freely copied; it lives as long as the pool that made it. Handles of one pool with
// equal texts are equal.
class InternedString {
public:
    InternedString() = default;

    const std::string &text() const { return *text_; }
    operator std::string_view() const { return *text_; }
    bool operator==(const InternedString &) const = default;

private:
    friend class StringPool;
    explicit InternedString(const std::string *text) : text_(text) {}

    static inline const std::string empty;
    const std::string *text_ = &empty;
};

// The texts of one assembler run.
class StringPool {
public:
    InternedString internString(std::string_view text) {
        return text.empty() ? InternedString() : InternedString(&*texts_.emplace(text).first);
    }

private:
    std::unordered_set<std::string> texts_; // its nodes never move
};
