// The names of the special registers by number, upper case. Numbers without a register have a filler name,
// which counts like any other.
#pragma once

#include <span>
#include <string_view>

using RegisterNameTable = std::span<const std::string_view>;

extern const RegisterNameTable firstGenerationRegisters;
extern const RegisterNameTable secondGenerationRegisters; // and the third's
extern const RegisterNameTable fourthGenerationRegisters;
