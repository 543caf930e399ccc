// Little-endian values in a section's data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

using Bytes = std::vector<uint8_t>;

void append8(Bytes &bytes, uint8_t value);
void append16(Bytes &bytes, uint16_t value);
void append32(Bytes &bytes, uint32_t value);
void appendText(Bytes &bytes, std::string_view text); // with a zero byte behind it
void appendUleb128(Bytes &bytes, uint32_t value);
void appendSleb128(Bytes &bytes, int32_t value);

// Writes the low `width` bytes of a value over what is there.
inline void patch(Bytes &bytes, size_t offset, uint64_t value, uint32_t width) {
    for (uint32_t byte = 0; byte != width; ++byte)
        bytes[offset + byte] = static_cast<uint8_t>(value >> 8 * byte);
}
