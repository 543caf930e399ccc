// What the passes leave in the IR for one another: calls of marker functions, numbers in metadata, named
// globals.
#pragma once

#include <cstdint>

#include <llvm/ADT/StringRef.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

namespace PlexJit {

// Marker functions: declarations that stand for an operation which a later pass lowers.
namespace marker {
inline constexpr char barrier[] = "meta.dx.op.barrier";       // void (i32 number, i8* continuation)
inline constexpr char spill[] = "meta.warp.spill";            // i32 (value, i32 warp, i32 offset)
inline constexpr char fill[] = "meta.warp.fill";              // value's type (i32 warp[, i32 offset])
inline constexpr char contextAlloc[] = "meta.warp.ctxmalloc"; // pointer (i32 size, i32 warp, i32 alignment)
inline constexpr char warpContext[] = "meta.warp.context";    // i8* (i32 warp)
inline constexpr char scratchOffset[] = "meta.scratch.offset";
inline constexpr char threadId[] = "meta.thread.id";           // i32 (i32 dimension, i32 coordinate)
inline constexpr char threadIdInGroup[] = "meta.tid.in.group"; // i32 (i32 for each lane)
inline constexpr char laneIdInWarp[] = "meta.laneid.in.warp";  // i32 (i32 for each lane)
inline constexpr char entryMask[] = "meta.entry.mask.marker";
inline constexpr char startMask[] = "meta.start.mask.marker";
inline constexpr char gatherFloat[] = "meta.intrinsic.VGATHERPS";
inline constexpr char gatherDword[] = "meta.intrinsic.VGATHERDD";
} // namespace marker

// Numbers that belong to the whole module.
namespace moduleNumber {
inline constexpr char hasBarriers[] = "hasBarriers";
inline constexpr char numWarps[] = "numWarps";                   // warps of one thread group
inline constexpr char spillFillWarpSize[] = "spillFillWarpSize"; // bytes that one warp spills across barriers
inline constexpr char spillFillTotalSize[] = "spillFillTotalSize";
} // namespace moduleNumber

// Numbers that belong to one function.
namespace functionNumber {
inline constexpr char isEmpty[] = "isEmpty";        // 1 if every block only returns
inline constexpr char simdWidth[] = "simd_width";   // threads that the vectoriser put into a warp
inline constexpr char simdDimension[] = "simd_dim"; // along which they are neighbours: 0, 1, 2 for x, y, z
} // namespace functionNumber

// On a load of the thread group's identifier: it may leave its loop.
inline constexpr char hoistMe[] = "HoistMe";

// Tells LLVM that nothing changes the loaded memory while the kernel runs.
void MarkInvariant(llvm::Instruction *load);

// Constant globals with the size of a thread group.
inline constexpr const char *groupSizeNames[] = {"ThreadGroupSize_X", "ThreadGroupSize_Y",
                                                 "ThreadGroupSize_Z"};

// Whether the instruction calls, directly, a function whose name begins so. The module numbers the second and
// later declarations of a marker, so a marker is recognised by how its name begins.
bool IsCallOf(const llvm::Instruction *instruction, llvm::StringRef namePrefix);

// Whether only a pass may call a function of that name. The others can also come with a shader.
bool IsPassMarker(llvm::StringRef name);

// Declares the marker anew, under a numbered name if the module has one of that name.
llvm::Function *DeclareMarker(llvm::Module &module, llvm::StringRef name, llvm::Type *result,
                              llvm::ArrayRef<llvm::Type *> parameters);

// Whether it is called like a barrier interval of the entry: the entry's name, "_CF" and a number.
bool IsContinuation(const llvm::GlobalValue &value, const llvm::Function &entry);

// A number as metadata.
llvm::MDNode *MakeMetadataInt(llvm::LLVMContext &context, uint32_t value);
// The number in a function's metadata; 0 without it.
uint32_t GetMetadataInt(const llvm::Function &function, llvm::StringRef name);
// The number in the module's named metadata; 0 without it.
uint32_t GetNamedMetadataInt(const llvm::Module &module, llvm::StringRef name);
void SetNamedMetadataInt(llvm::Module &module, llvm::StringRef name, uint32_t value);

// The vector widths that a warp can have.
inline bool IsSupportedSimdWidth(uint32_t width) {
    return width == 1 || width == 2 || width == 4 || width == 8 || width == 16;
}

} // namespace PlexJit
