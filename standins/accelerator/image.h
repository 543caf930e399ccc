// Kernels ready to run, and how they are made of a module.
#pragma once

#include "standins/accelerator/memory.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace llvm {
class Module;
}

namespace accelerator {

using Size3 = std::array<uint32_t, 3>;

// The payload up to the root table. Behind that follow the group identifier and the flag that a kernel sets
// when done.
struct PayloadHead {
    uint32_t cores;
    Size3 groups;
    uint64_t heap;
};
static_assert(sizeof(PayloadHead) == 24);

// A kernel in the accelerator's memory.
struct Image {
    struct Data {
        std::byte *place;
        std::string initial;
    };

    Address entry = 0;
    // The payload and, in it, the current thread group's identifier; 0 in a kernel without payload.
    Address payload = 0;
    Address groupId = 0;
    // Three words that answer "dx.op.threadIdInGroup.i32"; 0 if the kernel doesn't ask.
    Address threadId = 0;
    // Everything that the kernel may write. Each core starts on a fresh copy.
    std::vector<Data> data;
};

// Compiles a copy of the module and puts it into the memory. Operations of the cores that a lowered module
// still calls get their bodies here. Throws std::runtime_error if the module is invalid or calls anything
// else.
Image loadModule(Memory &memory, const llvm::Module &module, std::string_view entry = "main");

} // namespace accelerator
