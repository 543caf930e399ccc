/*
 * Converts between dim-order codes and lists of dimension numbers, and finds the order that a
 * tensor's strides imply. A given code is decoded, fitted to the number of dimensions and then
 * used as the starting order of a stable sort, which is how it decides ties.
 */
#include "format/dim_order.h"

#include <algorithm>
#include <tuple>

namespace bp {
namespace {

// Makes an order for other tensors fit one of `count` dimensions: outermost ones are dropped or added.
bool fit(dim_order_t &order, uint32_t count) {
    // Dimension 0 counts as outermost. Fitting {2, 1, 0} to two dimensions removes 0 and renumbers
    // to {1, 0}; fitting it to four shifts it to {3, 2, 1} and appends 0.
    uint8_t *const end = order.entries + order.count;
    if (order.count > count) {
        const uint8_t excess = order.count - count;
        uint8_t *const kept =
            std::remove_if(order.entries, end, [=](uint8_t entry) { return entry < excess; });
        std::for_each(order.entries, kept, [=](uint8_t &entry) { entry -= excess; });
    } else {
        if (count > most_dimensions)
            return false;
        const uint8_t missing = count - order.count;
        std::for_each(order.entries, end, [=](uint8_t &entry) { entry += missing; });
        for (uint8_t i = 0; i < missing; i++)
            end[i] = missing - 1 - i;
    }
    order.count = count;
    return true;
}

} // namespace

std::optional<dim_order_t> decode_dim_order(uint64_t code) {
    dim_order_t order;
    uint32_t seen = 0;
    for (; order.count < most_dimensions && (code & 0xF); code >>= 4) {
        const uint8_t entry = (code & 0xF) - 1;
        order.entries[order.count++] = entry;
        seen |= 1u << entry;
    }
    // Repeated or skipped numbers leave a wrong bit set: 0x13 gives entries {2, 0} and bits 101,
    // where two entries need 11.
    if (order.count == 0 || seen != (1u << order.count) - 1)
        return std::nullopt;
    return order;
}

std::optional<uint64_t> dim_order_from_strides(std::span<const uint32_t> dims,
                                               std::span<const uint32_t> strides, uint64_t code) {
    const uint32_t count = dims.size();
    constexpr uint64_t identity = 0x123456789ABCDEF;
    // Keeps the leading `count` digits: three dimensions give 0x123, so the last dimension is
    // innermost.
    if (code == 0 && count > 0 && count <= most_dimensions)
        code = identity >> 4 * (most_dimensions - count);
    std::optional<dim_order_t> order = decode_dim_order(code);
    if (!order || !fit(*order, count))
        return std::nullopt;
    // Must be stable, or the given order would be lost between dimensions of equal stride and
    // size.
    std::stable_sort(order->entries, order->entries + count, [&](uint8_t a, uint8_t b) {
        return std::tie(strides[a], dims[a]) < std::tie(strides[b], dims[b]);
    });
    uint64_t result = 0;
    for (uint32_t k = 0; k < count; k++)
        result |= uint64_t{order->entries[k] + 1u} << 4 * k;
    return result;
}

} // namespace bp
