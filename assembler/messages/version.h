// Which assembler this is, for the version line and __VERSION__.
#pragma once

#include <string_view>

inline constexpr std::string_view ToolVersion = "1.13.14 64-bit";

// Of the sources that this library was built from: eight hexadecimal digits in lower case.
std::string_view buildIdentifier();
