// Shaders as kernels, and as what their kernels have to equal: native threads.
#pragma once

#include "standins/accelerator/image.h"

#include <llvm/IR/Module.h>

#include <memory>
#include <string>

using accelerator::Size3;

// A compute shader of that thread-group size. The text defines void @main(); it can call the thread's and the
// group's identifiers and the barrier, and reaches buffers by their addresses.
std::unique_ptr<llvm::Module> parseShader(llvm::LLVMContext &context, const std::string &text,
                                          Size3 groupSize);

// Makes a kernel of the shader, with the barrier pass that is asked for. Throws std::runtime_error if that
// fails, and if the kernel is invalid.
void compileKernel(llvm::Module &shader, bool splitBarriers);

// Runs the shader as it stands, with a native thread for each shader thread of a group: what its kernel has
// to equal. The groups run one after another.
void runNativeThreads(const llvm::Module &shader, Size3 groups, Size3 groupSize);
