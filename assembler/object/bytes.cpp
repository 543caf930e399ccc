#include "assembler/object/bytes.h"

void append8(Bytes &bytes, uint8_t value) {
    bytes.push_back(value);
}

void append16(Bytes &bytes, uint16_t value) {
    append8(bytes, static_cast<uint8_t>(value));
    append8(bytes, static_cast<uint8_t>(value >> 8));
}

void append32(Bytes &bytes, uint32_t value) {
    append16(bytes, static_cast<uint16_t>(value));
    append16(bytes, static_cast<uint16_t>(value >> 16));
}

void appendText(Bytes &bytes, std::string_view text) {
    bytes.insert(bytes.end(), text.begin(), text.end());
    bytes.push_back(0);
}

void appendUleb128(Bytes &bytes, uint32_t value) {
    for (; value > 0x7F; value >>= 7)
        append8(bytes, static_cast<uint8_t>(value | 0x80));
    append8(bytes, static_cast<uint8_t>(value));
}

void appendSleb128(Bytes &bytes, int32_t value) {
    for (; value < -64 || value > 63; value >>= 7)
        append8(bytes, static_cast<uint8_t>(value | 0x80));
    append8(bytes, static_cast<uint8_t>(value & 0x7F));
}
