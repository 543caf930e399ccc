// Loads, stores and atomic operations on the buffers that handles stand for.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/passes/LoweringReport.h"

#include <bit>

#include <llvm/IR/MDBuilder.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

namespace {

constexpr uint32_t rowSize = 16; // of a constant buffer, in bytes

// Callers read element 0 of the result without asking again, so an empty structure is refused here
// together with types that aren't structures.
llvm::StructType *resultStruct(const llvm::CallInst *call) {
    auto *type = llvm::dyn_cast<llvm::StructType>(call->getType());
    if (!type || type->getNumElements() == 0)
        throw LoweringError("the result isn't a structure of components");
    return type;
}

// Only masks whose bits run from the lowest one without a gap pass: 7 & 8 is 0, but 5 & 6 is 4 and
// throws. Components relies on this, since it takes the number of set bits as the number of
// leading lanes. Zero passes too, and the callers have to deal with it before they build a vector.
uint32_t componentMask(const llvm::CallInst *call, unsigned operand, const char *function) {
    const uint32_t instMask = ConstantOperand(call, operand, UINT32_MAX);
    if (instMask >= 16 || (instMask & (instMask + 1)) != 0) {
        ReportLowering(function, "(instMask < 16) && ((instMask & (instMask + 1)) == 0)", "");
        throw LoweringError("the mask of components isn't 0, 1, 3, 7 or 15");
    }
    return instMask;
}

// The mask of those up to the last one that the shader uses: what lies behind may be outside the buffer.
uint32_t usedComponents(const llvm::CallInst *call) {
    constexpr uint32_t all = 15;
    uint32_t used = 0;
    for (const llvm::User *user : call->users()) {
        const auto *component = llvm::dyn_cast<llvm::ExtractValueInst>(user);
        // A user that isn't an extraction, such as a store of the whole structure, may need any
        // component, so nothing can be left out.
        if (!component)
            return all;
        // The shift binds tighter than the &, so an index of 4 or more gives 0 here: a field
        // behind the four components doesn't count as one of them.
        used |= 1u << component->getIndices().front() & all;
    }
    // Rounds up to a mask without gaps. If just the third component is read, used is 4,
    // bit_ceil(5) is 8 and the result is 7. The result is never 0: without any component in use
    // it's 15.
    return used == 0 ? all : std::bit_ceil(used + 1) - 1;
}

// Lets integers and floating-point numbers of 16, 32 or 64 bits through and returns the type, so
// that it can stand inside an expression or an initializer.
llvm::Type *checkElement(llvm::Type *type) {
    const uint32_t bits = type->getPrimitiveSizeInBits();
    if (!(type->isIntegerTy() || type->isFloatingPointTy()) || (bits != 16 && bits != 32 && bits != 64))
        throw LoweringError("Unsupported type");
    return type;
}

// Whether the shader asks for 16 bits at the least, and not for exactly 16.
bool hasMinimumPrecision(const EntryPointRecord &entry) {
    constexpr uint32_t minimumPrecision = 0x20, nativePrecision = 0x800000;
    return llvm::any_of(entry.properties, [](const EntryProperty &property) {
        return property.tag == EntryProperty::shaderFlags &&
               (property.values[0] & (minimumPrecision | nativePrecision)) == minimumPrecision;
    });
}

// The components of one access, as a vector. Short elements are accessed under a mask, in full vectors.
struct Components {
    // With a mask of 7, 32-bit elements give a vector of 3, while 16-bit ones give a vector of 4
    // whose last lane is padding. The mask must not be 0, as a vector needs at least one lane.
    Components(llvm::Type *type, uint32_t mask)
        : element(checkElement(type)), count(std::popcount(mask)),
          isMasked(element->getPrimitiveSizeInBits() < 32),
          vector(llvm::FixedVectorType::get(element, isMasked ? std::bit_ceil(count) : count)) {}

    // Switches the padding lanes off: 3 components in a vector of 4 give 1, 1, 1, 0.
    llvm::Value *MakeLaneMask(IrBuilder &builder) const {
        std::vector<llvm::Constant *> lanes;
        for (uint32_t i = 0; i < vector->getNumElements(); ++i)
            lanes.push_back(builder.getInt1(i < count));
        return llvm::ConstantVector::get(lanes);
    }

    // Leaves the padding out, so three 16-bit components take 6 bytes and not 8. The bounds are
    // checked against this size; otherwise a valid access at the buffer's very end would count as
    // outside.
    uint32_t Size() const { return count * element->getPrimitiveSizeInBits() / 8; }

    // Whether the access may begin inside the buffer and end outside, or the other way round.
    bool CanBePartial(const BufferPlace &place) const { return count > 1 && !place.isWithinElement; }
    // The lanes whose components lie inside the buffer, each for itself.
    llvm::Value *MakeMask(IrBuilder &builder, const BufferPlace &place) const {
        // Needs a known size of the buffer. The callers reach it only behind a condition that
        // isn't constantly true, or after testing the size themselves.
        llvm::Value *areInside =
            ComponentsInside(builder, place, element->getPrimitiveSizeInBits() / 8, vector->getNumElements());
        // The padding lane has to stay off even if its bytes lie inside the buffer, or a store
        // would overwrite the data behind the last component.
        return isMasked ? builder.CreateAnd(areInside, MakeLaneMask(builder)) : areInside;
    }

    // The order of these fields matters: members are initialized as they are declared, and the
    // later initializers read the earlier fields.
    llvm::Type *element;
    uint32_t count;
    bool isMasked;
    llvm::FixedVectorType *vector;
};

// Raw accesses carry their alignment as an operand, the others get the size of one element as it
// lies in memory. Zero isn't a power of two and is refused as well, because llvm::Align can't hold
// it.
llvm::Align alignmentOf(const llvm::CallInst *call, bool isRaw, unsigned operand, llvm::Type *element) {
    const uint32_t alignment =
        isRaw ? ConstantOperand(call, operand, UINT32_MAX) : element->getScalarSizeInBits() / 8;
    if (!std::has_single_bit(alignment))
        throw LoweringError("the alignment isn't a power of two");
    return llvm::Align(alignment);
}

// For a branch: most accesses are inside.
llvm::MDNode *likely(IrBuilder &builder) {
    return llvm::MDBuilder(builder.getContext()).createBranchWeights(2000, 1);
}

// Lanes that are off don't touch memory and give zero, which is what a component outside the
// buffer has to read as.
llvm::Value *loadUnderMask(IrBuilder &builder, const Components &components, llvm::Value *address,
                           llvm::Align alignment, llvm::Value *mask) {
    return builder.CreateMaskedLoad(components.vector, address, alignment, mask,
                                    llvm::Constant::getNullValue(components.vector));
}

// For an access that lies inside as a whole; the components aren't checked here. Short elements go
// under the lane mask, three 32-bit ones are split into two loads, and the rest take one plain
// load.
llvm::Value *loadComponents(IrBuilder &builder, const Components &components, llvm::Value *address,
                            llvm::Align alignment) {
    if (components.isMasked)
        return loadUnderMask(builder, components, address, alignment, components.MakeLaneMask(builder));
    if (components.count != 3 || components.element->getScalarSizeInBits() != 32)
        return builder.CreateAlignedLoad(components.vector, address, alignment);

    // The cores load no three words at once, and the fourth may lie outside the buffer.
    auto *pairType = llvm::FixedVectorType::get(components.element, 2);
    llvm::Value *pairAddress = builder.CreateBitCast(address, pairType->getPointerTo());
    llvm::Value *pair = builder.CreateAlignedLoad(pairType, pairAddress, alignment);
    llvm::Value *words = builder.CreateBitCast(address, components.element->getPointerTo());
    // The third word lies 8 bytes behind the start, so it can't promise more than that: an
    // alignment of 16 becomes 8, while 4 stays 4.
    llvm::Value *last = builder.CreateAlignedLoad(components.element,
                                                  builder.CreateConstGEP1_32(components.element, words, 2),
                                                  llvm::commonAlignment(alignment, 8));
    // The shuffle only widens the pair to three lanes. Its last lane is undefined until the third
    // word is inserted.
    return builder.CreateInsertElement(builder.CreateShuffleVector(pair, llvm::ArrayRef<int>{0, 1, -1}), last,
                                       2);
}

} // namespace

// Values of minimum precision take 32 bits in memory that others share with the shader.
llvm::Type *DXILLoweringPass::TypeInBuffers(llvm::Type *type) const {
    // Types other than half and i16 stay as they are. For these two, the flags of the first entry
    // point decide. Code that uses the result has to convert between it and the shader's own type
    // with CastToType.
    if (!(type->isHalfTy() || type->isIntegerTy(16)) || !hasMinimumPrecision(EntryPoint.front()))
        return type;
    return type->isHalfTy() ? builder->getFloatTy() : builder->getInt32Ty();
}

// The loads of constants come through here too, so the record of a constant buffer must also have
// one of these two shapes.
const ResourceRecord &DXILLoweringPass::AccessedBuffer(llvm::CallInst *call, const char *function) const {
    const ResourceRecord &resource = GetResource(Operand(call, 1));
    if (resource.shape != ResourceRecord::rawBuffer && resource.shape != ResourceRecord::structuredBuffer) {
        ReportLowering(function,
                       "(resourceInfo.shape == DxilResource::Kind::RawBuffer) || "
                       "(resourceInfo.shape == DxilResource::Kind::StructuredBuffer)",
                       "");
        throw LoweringError("only raw and structured buffers can be accessed, kinds 11 and 12");
    }
    return resource;
}

// A structured buffer is addressed by element and place in it, a raw one by bytes.
BufferPlace DXILLoweringPass::FindPlace(const ResourceRecord &buffer, llvm::CallInst *call, uint32_t bytes) {
    if (buffer.shape == ResourceRecord::rawBuffer)
        return {WordOperand(call, 2), KnownSize(buffer)};
    llvm::Value *element = WordOperand(call, 2), *start = WordOperand(call, 3);
    // An undefined start counts as 0. Left undefined, it would make the whole offset undefined,
    // and no comparison with it would mean anything.
    if (llvm::isa<llvm::UndefValue>(start))
        start = builder->getInt32(0);
    const auto *known = llvm::dyn_cast<llvm::ConstantInt>(start);
    // The product can wrap: with a stride of 16, element 0x10000000 gets offset 0. That's why the
    // element and the count go along for a check of their own. A constant start of 4 with 12 bytes
    // ends at 16 and stays within such an element, so the index alone decides; from 8 it would end
    // at 20, and the bytes are checked as well.
    return {builder->CreateAdd(builder->CreateMul(element, builder->getInt32(buffer.stride)), start),
            KnownSize(buffer), element, buffer.elementCount,
            known && known->getZExtValue() + bytes <= buffer.stride};
}

// The offset counts bytes whatever the type is, so base has to be an i8 pointer. The instructions
// go to the builder's current place, and callers that branch must therefore call this inside the
// block that uses the address.
llvm::Value *DXILLoweringPass::ByteAddress(llvm::Value *base, llvm::Value *offset, llvm::Type *type) {
    return builder->CreateBitCast(builder->CreateGEP(builder->getInt8Ty(), base, offset),
                                  type->getPointerTo());
}

// A null size turns the checks off: IsInside then gives a constant true, and neither GuardedLoad
// nor EmitStore makes a branch.
llvm::Value *DXILLoweringPass::KnownSize(const ResourceRecord &buffer) const {
    return PlexJit::compilerOptions.gpuOobBehavior ? buffer.size : nullptr;
}

// What the load gives if the condition holds, and else what the other one gives, or zero without one.
llvm::Value *DXILLoweringPass::GuardedLoad(llvm::CallInst *call, llvm::Value *isInside, llvm::Type *type,
                                           const char *result, Emitter load, Emitter otherwise) {
    llvm::Value *zero = llvm::Constant::getNullValue(type);
    // A condition known by now needs no new blocks. Only one of the emitters runs, and the builder
    // stays where it was.
    if (const auto *known = llvm::dyn_cast<llvm::ConstantInt>(isInside))
        return known->isOne() ? load() : otherwise ? otherwise() : zero;
    // Has to be read before the split, which moves the call into a new block behind the branch.
    llvm::BasicBlock *before = call->getParent();
    llvm::Instruction *inside, *outside = nullptr;
    if (otherwise)
        llvm::SplitBlockAndInsertIfThenElse(isInside, call, &inside, &outside, likely(*builder));
    else
        inside = llvm::SplitBlockAndInsertIfThen(isInside, call, false, likely(*builder));
    builder->SetInsertPoint(inside);
    llvm::Value *loaded = load(), *other = zero;
    if (outside) {
        builder->SetInsertPoint(outside);
        other = otherwise();
    }
    // The call now comes first in its block, so a phi placed before it stands at the block's
    // start, as phis must. What the callers emit next follows the phi.
    builder->SetInsertPoint(call);
    llvm::PHINode *merged = builder->CreatePHI(type, 2, result);
    // The blocks are taken from the terminators after the emitters have run, so they're right even
    // if an emitter splits its block. Without an outside block, the zero comes straight from the
    // block that branches.
    merged->addIncoming(loaded, inside->getParent());
    merged->addIncoming(other, outside ? outside->getParent() : before);
    return merged;
}

// Fields that have no lane, or whose bit in the mask is clear, stay zero. A vector of 2 packed
// into a structure of 5 fills at most the first two fields. Each lane is converted to its field's
// type, which turns widened values of minimum precision back into 16 bits.
llvm::Value *DXILLoweringPass::PackResultStruct(llvm::Type *type, llvm::Value *value, uint32_t mask) {
    const auto *vector = llvm::cast<llvm::FixedVectorType>(value->getType());
    const uint32_t count = std::min(type->getStructNumElements(), vector->getNumElements());
    llvm::Value *packed = llvm::Constant::getNullValue(type);
    for (uint32_t i = 0; i < count; ++i)
        if (mask & (1u << i)) {
            llvm::Value *lane = builder->CreateExtractElement(value, i);
            packed = builder->CreateInsertValue(packed, CastToType(lane, type->getStructElementType(i)), i);
        }
    return packed;
}

// Loads a value of the call's own type at an offset in bytes. There's no second emitter, so a
// value that crosses the buffer's end reads as zero altogether.
void DXILLoweringPass::EmitCBufferLoad(llvm::CallInst *call) {
    const ResourceRecord &buffer = AccessedBuffer(call, "DXILLoweringPass::EmitCBufferLoad");
    llvm::Value *offset = WordOperand(call, 2);
    if (!call->getType()->isSized())
        throw LoweringError("the result has a wrong type");
    // The size to check is that of the type in memory: a half of minimum precision takes 4 bytes,
    // not 2.
    llvm::Type *type = TypeInBuffers(call->getType());
    const uint32_t bytes = module->getDataLayout().getTypeStoreSize(type);
    llvm::Value *isInside = IsInside(*builder, {offset, KnownSize(buffer)}, bytes, "cbufld.inb");
    llvm::Value *loaded =
        GuardedLoad(call, isInside, type, "cbufld.val", [&] { return LoadConstants(buffer, offset, type); });
    ReplaceResult(call, CastToType(loaded, call->getType()));
}

// Operand 2 is the index of a row of 16 bytes, and the result holds the row's components. A load
// starts at a row's beginning and can't be longer than the row, so comparing the index with the
// number of whole rows is enough.
void DXILLoweringPass::EmitCBufferLoadLegacy(llvm::CallInst *call) {
    const ResourceRecord &buffer = AccessedBuffer(call, "DXILLoweringPass::EmitCBufferLoadLegacy");
    llvm::StructType *result = resultStruct(call);
    llvm::Type *element = TypeInBuffers(checkElement(result->getElementType(0)));
    llvm::Type *row = llvm::FixedVectorType::get(element, result->getNumElements());
    if (row->getPrimitiveSizeInBits() > 8 * rowSize)
        throw LoweringError("the result is larger than a row of the buffer");
    BufferPlace place{.element = WordOperand(call, 2), .isWithinElement = true};
    place.offset = builder->CreateMul(place.element, builder->getInt32(rowSize));
    place.size = KnownSize(buffer);
    // With 40 bytes the count is 2. Row 2 fails the check for whole rows and goes to loadPart,
    // where the lanes at 32 and 36 lie below the limit of 37 and are read, and the two others give
    // zero.
    if (place.size)
        place.count = builder->CreateUDiv(place.size, builder->getInt32(rowSize));
    const auto loadPart = [&] { // the last row may be shorter
        llvm::Value *mask = ComponentsInside(*builder, place, element->getPrimitiveSizeInBits() / 8,
                                             result->getNumElements());
        return builder->CreateMaskedLoad(row, ByteAddress(buffer.base, place.offset, row), llvm::Align(4),
                                         mask, llvm::Constant::getNullValue(row), "cbufldl.val");
    };
    // Without a branch, a constant row can be read once for all threads. More of them than the cores have
    // registers for are better read where they are used.
    constexpr uint32_t mostRows = 64;
    llvm::Value *loaded;
    // A constant row in a buffer of constant size, or without a size to check, needs no branch
    // anyway and isn't counted. The increment comes last, so that only rows which pass the other
    // tests use up the limit.
    if (llvm::isa<llvm::Constant>(place.element) && place.size && !llvm::isa<llvm::Constant>(place.size) &&
        constantRows++ < mostRows) {
        llvm::CallInst *load = loadPart();
        PlexJit::MarkInvariant(load);
        loaded = load;
    } else {
        loaded = GuardedLoad(
            call, IsInside(*builder, place, rowSize, "cbufldl.inb"), row, "cbufldl.val",
            [&] { return LoadConstants(buffer, place.offset, row); }, loadPart);
    }
    ReplaceResult(call, PackResultStruct(result, loaded, ~0u));
}

// The caller has to make sure that the bytes are inside the buffer, or run this in a block where
// they are.
llvm::Value *DXILLoweringPass::LoadConstants(const ResourceRecord &buffer, llvm::Value *offset,
                                             llvm::Type *type) {
    llvm::Align alignment = module->getDataLayout().getABITypeAlign(type);
    // Root constants lie in the payload, which aligns its fields to 4 bytes only.
    if (!buffer.descriptor)
        alignment = std::min(alignment, llvm::Align(4));
    llvm::LoadInst *load =
        builder->CreateAlignedLoad(type, ByteAddress(buffer.base, offset, type), alignment);
    PlexJit::MarkInvariant(load);
    return load;
}

// Raw calls bring a mask in operand 4 and an alignment in operand 5; the others load up to four
// components at their natural alignment. The mask is then cut down to what the shader uses, which
// also shortens the range to check: with only the first two words in use, 8 bytes have to be
// inside, not 16.
void DXILLoweringPass::EmitLoad(llvm::CallInst *call, bool isRaw) {
    constexpr char function[] = "DXILLoweringPass::EmitLoad";
    const ResourceRecord &buffer = AccessedBuffer(call, function);
    llvm::StructType *result = resultStruct(call);
    const uint32_t mask = (isRaw ? componentMask(call, 4, function) : 15) & usedComponents(call);
    // Only a mask of 0 in the call leads here, because usedComponents gives at least 1.
    if (mask == 0)
        return ReplaceResult(call, llvm::Constant::getNullValue(result));
    const Components components(TypeInBuffers(result->getElementType(0)), mask);
    const llvm::Align alignment = alignmentOf(call, isRaw, 5, components.element);
    const BufferPlace place = FindPlace(buffer, call, components.Size());
    // A function and not a value, so that the address is computed in the block that loads from it.
    const auto address = [&] { return ByteAddress(buffer.base, place.offset, components.vector); };
    const auto loadPart = [&] {
        return loadUnderMask(*builder, components, address(), alignment,
                             components.MakeMask(*builder, place));
    };
    // Four words at offset 12 of a raw buffer of 20 bytes aren't inside as a whole, so loadPart
    // reads those at 12 and 16 and gives zero for the rest. An access that can't be partial gets
    // no second load, just zero.
    llvm::Value *loaded = GuardedLoad(
        call, IsInside(*builder, place, components.Size(), "bufld.bnds"), components.vector, "bufld.val",
        [&] { return loadComponents(*builder, components, address(), alignment); },
        components.CanBePartial(place) ? Emitter(loadPart) : nullptr);
    ReplaceResult(call, PackResultStruct(result, loaded, mask));
}

// Gathers the values into one vector before any branch, so that both arms can use it. A store that
// is wholly inside is done at once, one that crosses the end writes only the components inside,
// and one outside writes nothing.
void DXILLoweringPass::EmitStore(llvm::CallInst *call, bool isRaw) {
    constexpr char function[] = "DXILLoweringPass::EmitStore";
    constexpr unsigned firstValue = 4;
    const ResourceRecord &buffer = AccessedBuffer(call, function);
    const uint32_t mask = componentMask(call, 8, function);
    if (mask == 0)
        return;
    llvm::Type *type = Operand(call, firstValue)->getType();
    const Components components(TypeInBuffers(type), mask);
    if (type->isIntegerTy() && type != components.element)
        throw LoweringError("the sign of a 16-bit integer isn't known, and the buffer takes 32 bits");
    const llvm::Align alignment = alignmentOf(call, isRaw, 9, components.element);
    // Starting from zero gives the padding lane a defined value, though the mask keeps it out of
    // memory.
    llvm::Value *value = llvm::Constant::getNullValue(components.vector);
    for (uint32_t i = 0; i < components.count; ++i) {
        if (Operand(call, firstValue + i)->getType() != type)
            throw LoweringError("operands of a wrong type");
        value = builder->CreateInsertElement(
            value, CastToType(Operand(call, firstValue + i), components.element), i);
    }
    const BufferPlace place = FindPlace(buffer, call, components.Size());
    const auto store = [&](llvm::Value *mask) {
        llvm::Value *address = ByteAddress(buffer.base, place.offset, components.vector);
        if (mask)
            builder->CreateMaskedStore(value, address, alignment, mask);
        else
            builder->CreateAlignedStore(value, address, alignment);
    };
    if (place.size) {
        llvm::Value *isInside = IsInside(*builder, place, components.Size(), "bufst.inb");
        llvm::Instruction *inside, *outside;
        // The outside arm stays empty if the access can't be partial, and the store is dropped
        // there.
        llvm::SplitBlockAndInsertIfThenElse(isInside, call, &inside, &outside, likely(*builder));
        if (components.CanBePartial(place)) {
            builder->SetInsertPoint(outside);
            store(components.MakeMask(*builder, place));
        }
        // This has to come last: the store below goes wherever the builder stands, and without a
        // known size that's still the place before the branchless call.
        builder->SetInsertPoint(inside);
    }
    store(components.isMasked ? components.MakeLaneMask(*builder) : nullptr);
}

void DXILLoweringPass::EmitBufferUpdateCounter(llvm::CallInst *call) {
    const ResourceRecord &buffer = GetResource(Operand(call, 1));
    if (buffer.shape != ResourceRecord::structuredBuffer)
        throw LoweringError(
            "Unexpected/unsupported resource shape: only a structured buffer, kind 12, has a counter");
    if (!buffer.counter)
        throw LoweringError("a buffer bound as a root view has no counter");
    // The step has to be a constant. As a signed number, all bits set is -1.
    const llvm::APInt &step = ConstantOperand(call, 2)->getValue();
    if (!step.isOne() && !step.isAllOnes())
        throw LoweringError("a counter goes up or down by 1");
    llvm::Value *one = builder->getInt32(1);
    // At 5, a step up leaves 6 in memory and gives 5, while a step down leaves 4 and gives 4. One
    // atomic operation does both the reading and the writing, so no two threads going up get the
    // same value.
    llvm::Value *old =
        builder->CreateAtomicRMW(step.isOne() ? llvm::AtomicRMWInst::Add : llvm::AtomicRMWInst::Sub,
                                 buffer.counter, one, {}, llvm::AtomicOrdering::SequentiallyConsistent);
    // Up gives the value before, down the value after.
    ReplaceResult(call, step.isOne() ? old : builder->CreateSub(old, one));
}

// Reads the size from the descriptor when the shader runs and doesn't go through KnownSize, so it
// works with the bounds checks turned off too.
void DXILLoweringPass::EmitGetDimensions(llvm::CallInst *call) {
    const ResourceRecord &buffer = AccessedBuffer(call, "DXILLoweringPass::EmitGetDimensions");
    if (!buffer.descriptor)
        throw LoweringError("root constants have no dimensions");
    const uint32_t sizeOffset =
        module->getDataLayout().getStructLayout(descriptorType)->getElementOffset(sizeField);
    llvm::Value *descriptor = builder->CreateBitCast(buffer.descriptor, builder->getInt8PtrTy());
    llvm::Value *size = builder->CreateAlignedLoad(
        builder->getInt32Ty(), ByteAddress(descriptor, builder->getInt32(sizeOffset), builder->getInt32Ty()),
        llvm::Align(4));
    // Gives the number of whole elements: 100 bytes with a stride of 16 make 6. A stride of 0 or 1
    // leaves the size in bytes, which also avoids a division by zero.
    if (buffer.stride > 1)
        size = builder->CreateUDiv(size, builder->getInt32(buffer.stride));
    llvm::Type *dimensions = llvm::FixedVectorType::get(builder->getInt32Ty(), 4);
    llvm::Value *value =
        builder->CreateInsertElement(llvm::Constant::getNullValue(dimensions), size, uint64_t(0));
    ReplaceResult(call, PackResultStruct(resultStruct(call), value, ~0u));
}

// Adds to one 32-bit word of a raw buffer and gives the value from before the addition.
void DXILLoweringPass::EmitAtomicBinOp(llvm::CallInst *call) {
    const ResourceRecord &buffer = GetResource(Operand(call, 1));
    if (buffer.shape != ResourceRecord::rawBuffer)
        throw LoweringError(
            "Unexpected/unsupported resource shape: atomic operations need a buffer of plain bytes, kind 11");
    auto isDefined = [&](unsigned operand) { return !llvm::isa<llvm::UndefValue>(Operand(call, operand)); };
    if (!isDefined(3) || isDefined(4) || isDefined(5))
        throw LoweringError(
            "Expecting only c0 to be defined: operand 3 is a place in bytes, 4 and 5 are undef");
    constexpr uint32_t add = 0;
    if (ConstantOperand(call, 2, UINT32_MAX) != add)
        throw LoweringError("Unsupported operation: operand 2 can only be 0, an addition");
    llvm::Value *offset = WordOperand(call, 3), *value = WordOperand(call, 6);
    llvm::Type *word = builder->getInt32Ty();
    // GuardedLoad runs this only in the block for accesses inside. Outside the buffer, nothing is
    // added and the result is zero.
    const auto addUp = [&] {
        return builder->CreateAtomicRMW(llvm::AtomicRMWInst::Add, ByteAddress(buffer.base, offset, word),
                                        value, {}, llvm::AtomicOrdering::SequentiallyConsistent);
    };
    ReplaceResult(call,
                  GuardedLoad(call, IsInside(*builder, {offset, KnownSize(buffer)}, 4), word, "", addUp));
}
