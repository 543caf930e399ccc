/*
 * Walks the address computations of a function and clamps each variable index that can't be shown
 * to stay below its element count. The count comes from the array type, or for the first index
 * from the size of the object behind the pointer. Scalar evolution and branch conditions serve as
 * proof, helped by range metadata that the thread identifiers carry for the time being. These
 * analyses are built once, when the first index needs them, and their end takes the metadata off
 * again.
 */
#include "dxil_frontend/lowering/IndexRanges.h"

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/dxil/DxilMetadata.h"
#include "dxil_frontend/passes/LoweringReport.h"

#include <algorithm>
#include <array>

#include <llvm/Analysis/AssumptionCache.h>
#include <llvm/Analysis/LoopInfo.h>
#include <llvm/Analysis/MemoryBuiltins.h>
#include <llvm/Analysis/ScalarEvolution.h>
#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/MDBuilder.h>

namespace {

// Stands in for a size that couldn't be read, and is the largest count that gets a range.
constexpr uint32_t mostThreads = 1024;

// The threads of a group in each dimension. What can't be read is left to the lowering to complain of.
std::array<uint32_t, 3> groupSizeOf(const llvm::Module &module) {
    // With the fallback in all three dimensions each component still gets 0 to 1023, but the
    // flattened identifier gets no range, as 1024 * 1024 * 1024 is above the limit.
    std::array<uint32_t, 3> size = {mostThreads, mostThreads, mostThreads};
    try {
        std::vector<EntryPointRecord> entries;
        ReadEntryPoints(module, entries);
        for (const EntryPointRecord &entry : entries)
            for (const EntryProperty &property : entry.properties)
                if (property.tag == EntryProperty::groupSize)
                    std::copy_n(property.values.begin(), size.size(), size.begin());
    } catch (const LoweringError &) {
    }
    return size;
}

class IndexRanges {
public:
    // Scalar evolution works out ranges when asked, so the metadata has to be in place before the
    // first call of isBelow.
    explicit IndexRanges(llvm::Function &function)
        : dominators_(function), library_(noLibrary_), assumptions_(function), loops_(dominators_),
          evolution_(function, library_, assumptions_, dominators_, loops_) {
        const std::array<uint32_t, 3> size = groupSizeOf(*function.getParent());
        for (llvm::Instruction &instruction : llvm::instructions(function)) {
            const std::optional<DxilOpcode> operation = OperationOf(instruction);
            // Multiplied in 64 bits, as 65536 * 65536 would wrap to 0 in 32.
            if (operation == DxilOpcode::FlattenedThreadIdInGroup)
                setRange(instruction, uint64_t{size[0]} * size[1] * size[2]);
            else if (operation == DxilOpcode::ThreadIdInGroup)
                setRange(instruction,
                         size[std::min(NumberAt(llvm::cast<llvm::CallInst>(&instruction), 1), 2u)]);
        }
    }
    // The analyses refer to their sibling members, so a copy would refer to those of another
    // object.
    IndexRanges(const IndexRanges &) = delete;
    IndexRanges &operator=(const IndexRanges &) = delete;
    // The marked instructions must still exist here, so nothing may erase them during the object's
    // life.
    ~IndexRanges() {
        for (llvm::Instruction *number : ranged_)
            number->setMetadata(llvm::LLVMContext::MD_range, nullptr);
    }

    // Whether the index is known to be below the count at that place.
    bool isBelow(llvm::Value *index, uint64_t count, const llvm::Instruction &place) {
        // Unsigned, so a negative index counts as a huge one. For a count of 16, `i & 15` passes
        // by its range, and any `i` by a branch on `i < 8` that leads to the place. No answer
        // counts as no.
        return evolution_.getUnsignedRangeMax(evolution_.getSCEV(index)).ult(count) ||
               llvm::isImpliedByDomCondition(llvm::CmpInst::ICMP_ULT, index,
                                             llvm::ConstantInt::get(index->getType(), count), &place,
                                             place.getModule()->getDataLayout())
                   .getValueOr(false);
    }

private:
    void setRange(llvm::Instruction &number, uint64_t count) {
        // A count of 0 would make an empty range, which the metadata can't express.
        if (count == 0 || count > mostThreads || !number.getType()->isIntegerTy(32))
            return;
        // The upper end is exclusive: 8 threads give 0 to 7.
        number.setMetadata(
            llvm::LLVMContext::MD_range,
            llvm::MDBuilder(number.getContext()).createRange(llvm::APInt(32, 0), llvm::APInt(32, count)));
        ranged_.push_back(&number);
    }

    // The order matters: members are built from top to bottom, and the analyses take references to
    // those above them.
    llvm::DominatorTree dominators_;
    llvm::TargetLibraryInfoImpl noLibrary_;
    llvm::TargetLibraryInfo library_;
    llvm::AssumptionCache assumptions_;
    llvm::LoopInfo loops_;
    llvm::ScalarEvolution evolution_;
    std::vector<llvm::Instruction *> ranged_; // that have a range only as long as this lives
};

// How many elements the operand chooses from; 0 if nobody knows.
uint64_t countElements(const llvm::GetElementPtrInst &element, unsigned operand) {
    // Later operands step into the type that the indices before them lead to. Only arrays have a
    // count there.
    if (operand > 1) {
        const std::vector<llvm::Value *> before(element.idx_begin(), element.idx_begin() + operand - 1);
        const auto *array = llvm::dyn_cast<llvm::ArrayType>(
            llvm::GetElementPtrInst::getIndexedType(element.getSourceElementType(), before));
        return array ? array->getNumElements() : 0;
    }
    const llvm::DataLayout &layout = element.getModule()->getDataLayout();
    const uint64_t size = layout.getTypeAllocSize(element.getSourceElementType());
    uint64_t bytes;
    // The bytes are those from the pointer to the object's end: 64 of them hold 16 floats. The
    // division drops an incomplete last element.
    const bool isKnown = llvm::getObjectSize(element.getPointerOperand(), bytes, layout, nullptr);
    return isKnown && size != 0 ? bytes / size : 0;
}

} // namespace

void LimitIndices(llvm::Function &function) {
    std::optional<IndexRanges> ranges;
    for (llvm::Instruction &instruction : llvm::instructions(function)) {
        auto *element = llvm::dyn_cast<llvm::GetElementPtrInst>(&instruction);
        if (!element)
            continue;
        for (unsigned operand = 1; operand < element->getNumOperands(); ++operand) {
            llvm::Value *index = element->getOperand(operand);
            // A constant one may point behind the array: to where a loop stops, or to what fills up a record.
            const uint64_t count = llvm::isa<llvm::Constant>(index) ? 0 : countElements(*element, operand);
            // The count is compared as a constant of the index's type, so it has to fit in there.
            if (count == 0 || !llvm::isUIntN(index->getType()->getScalarSizeInBits(), count))
                continue;
            if (!ranges)
                ranges.emplace(function);
            if (ranges->isBelow(index, count, *element))
                continue;
            // For 16 elements 3 stays 3, while 40 and -1 become 15.
            llvm::IRBuilder<> builder(element);
            llvm::Constant *last = llvm::ConstantInt::get(index->getType(), count - 1);
            element->setOperand(operand,
                                builder.CreateSelect(builder.CreateICmpULT(index, last), index, last));
        }
    }
}
