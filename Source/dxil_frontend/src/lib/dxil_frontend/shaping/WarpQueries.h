// Answers what a shader asks for its place in the group, once a loop runs the warps.
#pragma once

#include "dxil_common/Builder.h"

namespace PlexJit {

// What the loop over a group's warps knows of the running one.
struct RunningWarp {
    llvm::Value *threadInGroup[3]; // x, y, z of the warp's first thread
    llvm::Value *index;            // 0 for the group's first warp
};

// Answers the function's questions for its thread and gives its markers the warp whose storage they mean.
void RewriteWarpQueries(Builder &builder, llvm::Function &function, const RunningWarp &warp);

} // namespace PlexJit
