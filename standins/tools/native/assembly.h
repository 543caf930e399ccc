// The way from an object of this machine back to source text.
#pragma once

#include <string>

namespace native {

// Writes an object of the code generator as source text for the cores' assembler, which takes its machine
// code as data. Throws std::runtime_error for an object that can't be written so.
std::string writeAssembly(const std::string &object);

} // namespace native
