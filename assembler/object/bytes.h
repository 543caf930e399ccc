// Appends values to a section's data.
#pragma once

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

// Writes over four bytes that are already there.
void patch32(Bytes &bytes, size_t offset, uint32_t value);
