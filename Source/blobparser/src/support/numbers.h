// Arithmetic on sizes, and on the bits of registers.
#pragma once

#include <cstdint>

namespace bp {

constexpr uint64_t align64(uint64_t value) {
    return (value + 63) & ~uint64_t{63};
}

// What is too large for 64 bits stays at their greatest value.
constexpr uint64_t saturating_product(uint64_t a, uint64_t b) {
    constexpr uint64_t greatest = ~uint64_t{0};
    return b != 0 && a > greatest / b ? greatest : a * b;
}

// The blob stores sizes, counts and strides as floating-point numbers. They are cut towards zero, and readers
// keep as many low bits as their field has. What no 64-bit integer can hold, NaN included, counts as 0.
constexpr uint64_t to_integer(double value) {
    if (value >= 0 && value < 0x1p64)
        return static_cast<uint64_t>(value);
    if (value < 0 && value >= -0x1p63)
        return static_cast<uint64_t>(static_cast<int64_t>(value));
    return 0;
}

// Registers are programmed field by field; the other bits keep their value.
constexpr void set_bits(uint32_t &word, unsigned low, unsigned high, uint32_t value) {
    const uint32_t mask = (~0u >> (31 - (high - low))) << low;
    word = (word & ~mask) | ((value << low) & mask);
}

constexpr void set_bit(uint32_t &word, unsigned bit, bool value = true) {
    set_bits(word, bit, bit, value);
}

constexpr bool has_bit(uint32_t word, unsigned bit) {
    return word >> bit & 1;
}

} // namespace bp
