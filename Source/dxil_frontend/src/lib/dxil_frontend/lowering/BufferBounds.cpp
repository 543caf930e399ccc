/*
 * Builds the comparisons that decide whether an access, or each of its components, lies in the
 * buffer. Both functions compare offsets with a limit from firstOutside, which already allows for
 * the length. If the place has an element, its index is tested as well, since the offset may have
 * wrapped. IsInside takes an unknown size as inside; ComponentsInside needs a size.
 */
#include "dxil_frontend/lowering/BufferBounds.h"

#include <algorithm>

namespace {

// The first offset from which so many bytes reach beyond the buffer's end.
llvm::Value *firstOutside(IrBuilder &builder, llvm::Value *size, uint32_t bytes) {
    // For 16 bytes, a size of 20 gives 5 and a size of 8 gives 0, so nothing passes. The sum is
    // made in 64 bits and can't overflow.
    if (const auto *known = llvm::dyn_cast<llvm::ConstantInt>(size))
        return builder.getInt32(std::max<uint64_t>(known->getZExtValue() + 1, bytes) - bytes);
    return builder.CreateBinaryIntrinsic(llvm::Intrinsic::usub_sat, size, builder.getInt32(bytes - 1));
}

} // namespace

llvm::Value *IsInside(IrBuilder &builder, const BufferPlace &place, uint32_t bytes, const char *name) {
    if (!place.size)
        return builder.getTrue();
    if (place.isWithinElement)
        return builder.CreateICmpULT(place.element, place.count, name);
    llvm::Value *isInside =
        builder.CreateICmpULT(place.offset, firstOutside(builder, place.size, bytes), name);
    return place.element ? builder.CreateAnd(isInside, builder.CreateICmpULT(place.element, place.count))
                         : isInside;
}

llvm::Value *ComponentsInside(IrBuilder &builder, const BufferPlace &place, uint32_t componentBytes,
                              uint32_t components) {
    std::vector<llvm::Constant *> steps;
    for (uint32_t i = 0; i < components; ++i)
        steps.push_back(builder.getInt32(i * componentBytes));
    // The sums wrap: words from 0xFFFFFFFC on lie at 0xFFFFFFFC, 0 and 4, so later ones can be
    // inside while the first isn't.
    llvm::Value *offsets = builder.CreateAdd(builder.CreateVectorSplat(components, place.offset),
                                             llvm::ConstantVector::get(steps));
    llvm::Value *end = firstOutside(builder, place.size, componentBytes);
    llvm::Value *areInside = builder.CreateICmpULT(offsets, builder.CreateVectorSplat(components, end));
    if (!place.element)
        return areInside;
    // A last row that is shorter counts, a last element that isn't whole doesn't.
    llvm::Value *isNear = place.isWithinElement ? builder.CreateICmpULE(place.element, place.count)
                                                : builder.CreateICmpULT(place.element, place.count);
    return builder.CreateAnd(areInside, builder.CreateVectorSplat(components, isNear));
}
