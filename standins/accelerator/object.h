// Loads object files that were never linked.
#pragma once

#include "standins/accelerator/memory.h"

#include <map>
#include <string>
#include <vector>

namespace accelerator {

// An object file, placed and relocated.
struct LoadedObject {
    std::map<std::string, Address, std::less<>> symbols;
    // The sections that can be written.
    std::vector<std::span<std::byte>> data;
};

// Throws std::runtime_error if the object needs a symbol that neither it nor the runtime archives have.
LoadedObject loadObject(Memory &memory, const std::string &object);

} // namespace accelerator
