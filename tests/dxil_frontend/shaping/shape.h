#pragma once

#include <llvm/IR/Module.h>

#include <string>

// A module whose entry "main" is lowered, made a kernel by all shaping passes in their order.
void shapeKernel(llvm::Module &module);

// Everything that a lowered module holds besides its functions.
std::string loweredPreamble(uint32_t x, uint32_t y, uint32_t z);
