// The spill area, where each warp keeps what it needs behind the next barrier.
#pragma once

#include <algorithm>
#include <cstdint>

#include <llvm/IR/DataLayout.h>

namespace PlexJit {

inline constexpr char spillBufferName[] = "__barrier_context_store";

// The bytes that a value takes in a warp's spill area: at least one. Whoever lays the area out or sizes it
// has to ask here.
inline uint64_t SpillSize(const llvm::DataLayout &layout, llvm::Type *type) {
    return std::max<uint64_t>(layout.getTypeAllocSize(type), 1);
}

} // namespace PlexJit
