#pragma once

#include <llvm/IR/Module.h>

#include <array>

// Runs a lowered function as it stands, with a native thread for each shader thread of a group: what any
// shaped kernel has to equal. Group-shared memory is the module's and is not cleared between groups.
void runNativeThreads(const llvm::Module &module, std::array<uint32_t, 3> groups,
                      std::array<uint32_t, 3> groupSize);
