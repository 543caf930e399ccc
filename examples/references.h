// The example shaders, and what each has to compute.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace examples {

using Words = std::vector<uint32_t>;

// An example shader with work for it, and the same computation in plain C++.
struct Example {
    const char *name; // of its file, without the ending
    std::array<uint32_t, 3> groups;
    std::vector<Words> buffers;                     // in the order in which the shader lists them
    void (*reference)(std::vector<Words> &buffers); // makes of them what the shader has to make
};

std::vector<Example> all();

} // namespace examples
