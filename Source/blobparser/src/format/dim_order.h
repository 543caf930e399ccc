// The order in which a tensor's dimensions lie in memory.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace bp {

constexpr uint32_t most_dimensions = 15;

// Dimension numbers, innermost first.
struct dim_order_t {
    uint32_t count = 0;
    uint8_t entries[most_dimensions] = {};
};

// A dim-order code lists dimension numbers from 1 up, one in each hexadecimal digit, the innermost in the
// lowest; the first zero digit ends it. Nothing is returned for a code that isn't a permutation.
std::optional<dim_order_t> decode_dim_order(uint64_t code);

// The code that sorts the dimensions by ascending stride. The given code (0: dimensions in their order)
// decides between dimensions of equal stride and size; it may be made for more or fewer dimensions.
std::optional<uint64_t> dim_order_from_strides(std::span<const uint32_t> dims,
                                               std::span<const uint32_t> strides, uint64_t code);

} // namespace bp
