// Sixteen characters that are looked at together.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

// A comparison sets all bits of a character, or none.
using CharacterBlock = int8_t __attribute__((vector_size(16)));

inline CharacterBlock loadBlock(const char *from) {
    CharacterBlock block;
    std::memcpy(&block, from, sizeof block);
    return block;
}

// These take the result of a comparison.
inline bool isAnySet(CharacterBlock block) {
    uint64_t halves[2];
    std::memcpy(halves, &block, sizeof halves);
    return (halves[0] | halves[1]) != 0;
}
inline size_t countLeadingSet(CharacterBlock block) {
    static_assert(std::endian::native == std::endian::little);
    uint64_t halves[2];
    std::memcpy(halves, &block, sizeof halves);
    return ~halves[0] ? std::countr_one(halves[0]) / 8 : 8 + std::countr_one(halves[1]) / 8;
}
inline size_t countSet(CharacterBlock block) {
    constexpr uint64_t ones = 0x0101010101010101;
    uint64_t halves[2];
    std::memcpy(halves, &block, sizeof halves);
    return ((halves[0] & ones) + (halves[1] & ones)) * ones >> 56;
}
