#pragma once

#include <llvm/IR/Module.h>

#include <memory>

// What a random kernel writes: so many words for each thread, by the thread's number in the dispatch.
constexpr uint32_t wordsPerThread = 16;
constexpr uint32_t randomGroupSize[] = {4, 2, 1};
constexpr uint32_t randomGroups[] = {3, 1, 1};

// A lowered kernel that the seed decides: nested and untidy control flow with barriers wherever all threads
// of a group come by together, and values of many types that live across them. The result goes to the
// address.
std::unique_ptr<llvm::Module> makeRandomKernel(llvm::LLVMContext &context, uint32_t seed,
                                               uint32_t resultAddress);
