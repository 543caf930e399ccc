// A compute shader in the encoding of the shaders that applications bring along: names in a symbol table,
// every metadata string a record of its own, no table of strings. Its entry "main" asks for its thread's
// number and returns.
#pragma once

#include <string>

std::string writeOldBitcode(
    const std::string &dataLayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64");
