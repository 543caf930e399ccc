// The part of the driver that has shaders compiled.
#pragma once

#include "platform/library.h"
#include "standins/driver/shader.h"
#include "zqvfcl64.h"

namespace driver {

struct Kernel {
    std::string image;
    uint32_t stackSize;
    uint32_t rootTableSize;
};

// The shader compiler beside this program, loaded as the driver does it.
class Compiler {
public:
    // generation: of the device, 2 to 5. Throws std::runtime_error if the compiler isn't there.
    explicit Compiler(uint32_t generation);
    Compiler(const Compiler &) = delete;
    Compiler &operator=(const Compiler &) = delete;
    ~Compiler();

    // Throws std::runtime_error with the compiler's own reason. Nothing else in the process may write to the
    // standard error stream meanwhile: that is where the reason comes from.
    Kernel compile(const Shader &shader);

private:
    platform::Library library_;
    CompilerInterface12 entries_{};
    void *handle_ = nullptr;
};

} // namespace driver
