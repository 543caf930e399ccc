// The linker's two runs over a kernel, as scripts.
#pragma once

#include <cstdint>
#include <string>

// Gathers the sections of a kernel's object and of the runtime archives, with -r.
const std::string &FirstLinkerScript();

// Places what the first link gave into ".dyn.text" and ".dyn.data", at the addresses where that generation of
// the device expects them.
std::string FillSecondLinkerScript(uint32_t productFamily);
