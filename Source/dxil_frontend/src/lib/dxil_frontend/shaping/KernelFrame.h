// What the passes share that build loops around a kernel's body.
#pragma once

#include "dxil_common/Builder.h"

namespace PlexJit {

// The block whose terminator is a return, the last of several. Throws std::runtime_error if none is; what
// says there what the function is.
llvm::BasicBlock *RequireExitBlock(llvm::Function &function, const char *what);

// Returns at the end of newExit instead, with the value given or none, and goes on from the old exit to next.
void MoveReturn(Builder &builder, llvm::BasicBlock *exit, llvm::BasicBlock *next, llvm::BasicBlock *newExit,
                llvm::Value *value);

// A global that the lowering made for the passes. Throws std::runtime_error if the module lacks it.
llvm::GlobalVariable &RequireGlobal(const llvm::Module &module, llvm::StringRef name);

// The bytes that a kernel keeps for its warps. Throws std::runtime_error for more than the cores' 32-bit
// addresses reach.
uint32_t RequireAddressable(uint64_t size);

} // namespace PlexJit
