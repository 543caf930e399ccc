#pragma once

#include <string>
#include <string_view>

namespace native {

// A name from a shader as assembler and linker take it: letters, digits and `_`. The compiler and the linker
// write the same name for the kernel's entry.
inline std::string safeName(std::string_view name) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_";
    std::string safe;
    for (const unsigned char c : name) {
        const bool isDigit = digits.substr(0, 10).find(c) != std::string_view::npos;
        if (letters.find(c) != std::string_view::npos || (isDigit && !safe.empty()))
            safe += static_cast<char>(c);
        else
            safe += {'_', 'x', digits[c >> 4], digits[c & 15]};
    }
    return safe;
}

} // namespace native
