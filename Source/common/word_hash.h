// The hash of 32-bit words that the libraries share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Names shaders and finds cached plans: a change of its results makes every stored plan unreachable.
inline uint64_t hashWords(const void *words, size_t count) {
    uint32_t a = 0x428A2F98, b = 0x71374491, c = 0xB5C0FBCF;
    const char *at = static_cast<const char *>(words);
    for (size_t i = 0; i < count; ++i, at += 4) {
        uint32_t word;
        std::memcpy(&word, at, 4);
        a ^= word;
        a = (a - c - b) ^ (c >> 13);
        b = (b - c - a) ^ (a << 8);
        c = (c - b - a) ^ (b >> 13);
        a = (a - c - b) ^ (c >> 12);
        b = (b - c - a) ^ (a << 16);
        c = (c - b - a) ^ (b >> 5);
        a = (a - c - b) ^ (c >> 3);
        b = (b - c - a) ^ (a << 10);
        c = (c - b - a) ^ (b >> 15);
    }
    return uint64_t{b} << 32 | c;
}
