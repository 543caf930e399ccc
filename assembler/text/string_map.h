// A map with texts as its keys, and the hash of names that other tables use as well.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

// Made for names, which are short: eight bytes at a time, some of the last ones twice.
struct StringHash {
    using is_transparent = void;

    size_t operator()(std::string_view text) const {
        uint64_t hash = text.size();
        const char *at = text.data();
        const char *end = at + text.size();
        for (; end - at > 8; at += 8)
            hash = mix(hash ^ load<uint64_t>(at));
        if (text.size() >= 8)
            return mix(hash ^ load<uint64_t>(end - 8));
        if (text.size() >= 4)
            return mix(hash ^ (uint64_t{load<uint32_t>(at)} << 32 | load<uint32_t>(end - 4)));
        for (; at != end; ++at)
            hash = hash << 8 | static_cast<uint8_t>(*at);
        return mix(hash);
    }

private:
    template <typename Word>
    static Word load(const char *from) {
        Word word;
        std::memcpy(&word, from, sizeof word);
        return word;
    }
    static uint64_t mix(uint64_t value) {
        value *= 0x9E3779B97F4A7C15;
        return value ^ value >> 32;
    }
};

// Owns its keys and is searched with views.
template <typename Value>
using StringMap = std::unordered_map<std::string, Value, StringHash, std::equal_to<>>;
