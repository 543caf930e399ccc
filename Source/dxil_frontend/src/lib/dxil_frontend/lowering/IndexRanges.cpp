#include "dxil_frontend/lowering/IndexRanges.h"

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/dxil/DxilMetadata.h"
#include "dxil_frontend/passes/LoweringReport.h"

#include <algorithm>
#include <array>

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/MDBuilder.h>

namespace {

constexpr uint32_t mostThreads = 1024;

// The threads of a group in each dimension. What can't be read is left to the lowering to complain of.
std::array<uint32_t, 3> groupSizeOf(const llvm::Module &module) {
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

} // namespace

IndexRanges::IndexRanges(llvm::Function &function, llvm::DominatorTree &dominators)
    : library_(noLibrary_), assumptions_(function), loops_(dominators),
      evolution_(function, library_, assumptions_, dominators, loops_) {
    const auto [x, y, z] = groupSizeOf(*function.getParent());
    for (llvm::Instruction &instruction : llvm::instructions(function)) {
        const std::optional<DxilOpcode> operation = OperationOf(instruction);
        if (operation == DxilOpcode::FlattenedThreadIdInGroup)
            limit(instruction, uint64_t{x} * y * z);
        else if (operation == DxilOpcode::ThreadIdInGroup)
            limit(instruction, std::max({x, y, z}));
    }
}

IndexRanges::~IndexRanges() {
    for (llvm::Instruction *number : limited_)
        number->setMetadata(llvm::LLVMContext::MD_range, nullptr);
}

void IndexRanges::limit(llvm::Instruction &number, uint64_t count) {
    if (count == 0 || count > mostThreads || !number.getType()->isIntegerTy(32))
        return;
    number.setMetadata(
        llvm::LLVMContext::MD_range,
        llvm::MDBuilder(number.getContext()).createRange(llvm::APInt(32, 0), llvm::APInt(32, count)));
    limited_.push_back(&number);
}

bool IndexRanges::areInside(llvm::Value *pointer, const llvm::Instruction &place) {
    auto *element = llvm::dyn_cast<llvm::GetElementPtrInst>(pointer);
    if (!element)
        return true;
    llvm::Type *type = nullptr; // that the index leads into
    for (llvm::Value *index : element->indices()) {
        const auto *array = llvm::dyn_cast_or_null<llvm::ArrayType>(type);
        if (!llvm::isa<llvm::Constant>(index) && !(array && isBelow(index, array->getNumElements(), place)))
            return false;
        type = type ? llvm::GetElementPtrInst::getTypeAtIndex(type, index) : element->getSourceElementType();
    }
    return areInside(element->getPointerOperand(), place);
}

bool IndexRanges::isBelow(llvm::Value *index, uint64_t count, const llvm::Instruction &place) {
    return llvm::isUIntN(index->getType()->getIntegerBitWidth(), count) &&
           evolution_.isKnownPredicateAt(llvm::CmpInst::ICMP_ULT, evolution_.getSCEV(index),
                                         evolution_.getConstant(index->getType(), count), &place);
}
