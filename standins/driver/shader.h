// Shaders from files, and the buffers that they ask for.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace driver {

// A buffer that a shader declares.
struct Resource {
    enum class Kind { read, write, constants };

    // Such as "u0": the kind's letter and the register.
    std::string registerName() const;

    Kind kind;
    uint32_t shaderRegister;
    uint32_t space;
    std::string name;
    bool holdsFloats; // as far as the shader's own accesses tell
};

struct Shader {
    std::string program; // as the compiler takes it
    std::vector<Resource> resources;
};

// Reads a file with a shader as textual IR. Throws std::runtime_error if it isn't one, or if it asks
// for an array of buffers.
Shader readShader(const std::string &file);

} // namespace driver
