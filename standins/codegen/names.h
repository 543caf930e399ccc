// What things of a shader are called in objects and images.
#pragma once

#include <string>
#include <string_view>

namespace codegen {

// A name as assembler and linker take it: letters, digits, `_`, and `.` before the two digits of any other
// character. Different names stay different, and those of C stay as they are.
inline std::string safeName(std::string_view name) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    constexpr std::string_view kept = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789";
    std::string safe;
    for (const unsigned char c : name)
        if (kept.find(c) != std::string_view::npos)
            safe += static_cast<char>(c);
        else
            safe += {'.', digits[c >> 4], digits[c & 15]};
    return safe;
}

// What an object calls something that its module defines. Nothing in the runtime libraries and nothing that a
// tool defines itself is called so, whatever the module's name for it.
inline std::string symbolName(std::string_view name) {
    return "shader." + safeName(name);
}

} // namespace codegen
