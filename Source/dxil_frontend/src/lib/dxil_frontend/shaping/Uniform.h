// "is_uniform" on an instruction: all threads of a group agree on it.
#pragma once

#include <llvm/IR/Instructions.h>
#include <llvm/IR/Metadata.h>

namespace PlexJit {

inline bool IsUniform(const llvm::Instruction *instruction) {
    return instruction->getMetadata("is_uniform");
}

inline void MarkUniform(llvm::Instruction *instruction) {
    llvm::LLVMContext &context = instruction->getContext();
    instruction->setMetadata("is_uniform",
                             llvm::MDNode::get(context, llvm::MDString::get(context, "is_uniform")));
}

} // namespace PlexJit
