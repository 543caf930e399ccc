// Shaders that a seed decides.
#pragma once

#include "kernel.h"

// What a random kernel writes: so many words for each thread, by the thread's number in the dispatch.
constexpr uint32_t wordsPerThread = 16;
constexpr Size3 randomGroupSize = {4, 2, 1};
constexpr Size3 randomGroups = {3, 1, 1};

// A shader that the seed decides: nested and untidy control flow with barriers wherever all threads
// of a group come by together, values of many types that live across them, and functions that aren't inlined.
// The result goes to the address.
std::unique_ptr<llvm::Module> makeRandomKernel(llvm::LLVMContext &context, uint32_t seed,
                                               uint32_t resultAddress);
