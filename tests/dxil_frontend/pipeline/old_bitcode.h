#pragma once

#include <string>

// A compute shader in the encoding of the shaders that applications bring along: names in a symbol table,
// every metadata string a record of its own, no table of strings. Its entry "main" asks for its thread's
// number and returns.
std::string writeOldBitcode();
