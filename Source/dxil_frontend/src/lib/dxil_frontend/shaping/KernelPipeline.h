// The one entry to this folder: everything that shapes a kernel, in its order.
#pragma once

#include <cstdint>

#include <llvm/IR/Function.h>

namespace PlexJit {

// Makes a kernel of a lowered shader, whose entry function does the work of one thread: afterwards the entry
// runs all the thread groups of its core. spreel says whether this compile vectorises, dumpNumber names the
// dumps. Throws std::runtime_error if the shader can't be made a kernel.
void ShapeKernel(llvm::Function &entry, bool spreel, uint64_t dumpNumber);

} // namespace PlexJit
