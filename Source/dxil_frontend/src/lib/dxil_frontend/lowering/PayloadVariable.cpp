// Makes the payload variable of a shader: the root signature decides what stands in it.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/passes/LoweringReport.h"

namespace {

constexpr char function[] = "DXILLoweringPass::addPayloadVarHadwick";

// Root constants stand in the table themselves, and so does a root view's whole descriptor. A
// descriptor table takes one word, the number of its first descriptor in the heap, which
// TablePointers reads.
llvm::Type *elementOf(const RootBinding &binding, llvm::Type *index, llvm::Type *descriptor) {
    switch (binding.m_EntryType) {
    case D3D12_CONSTANT:
        return llvm::ArrayType::get(index, binding.m_Num32BitValues);
    case D3D12_STATELESS:
        return descriptor;
    case D3D12_BINDLESS:
        return index;
    }
    FailLowering(function, "entryType <= D3D12_CONSTANT", "unsupported entry type!");
}

// One element for each root parameter. A table without ranges has no binding, but its place.
std::vector<llvm::Type *> rootTableElements(const RootTableLayout &layout, llvm::Type *index,
                                            llvm::StructType *descriptor, const llvm::DataLayout &sizes) {
    std::vector<llvm::Type *> elements;
    // The bindings have to come in rising order of their root parameter, since an index below the
    // present size counts as done. Parameters 0, 0 and 2 give the element of 0, a filler word and
    // the element of 2.
    for (const auto &binding : layout.allBindings) {
        if (binding->m_RootParameterIndex < elements.size())
            continue; // a further range of the same table
        // After the fillers, the new element's position equals its root parameter index, and
        // RootTableElement relies on that.
        elements.resize(binding->m_RootParameterIndex, index);
        elements.push_back(elementOf(*binding, index, descriptor));
    }
    // The structure is packed, so the sum of the elements is its size in bytes.
    uint64_t size = 0;
    for (llvm::Type *element : elements)
        size += sizes.getTypeAllocSize(element);
    // Words fill the rest: 12 bytes of elements with a total of 20 get two more.
    for (; size < layout.totalSize; size += 4)
        elements.push_back(index);
    return elements;
}

} // namespace

void DXILLoweringPass::addPayloadVarHadwick(llvm::Module &module) {
    llvm::LLVMContext &context = module.getContext();
    llvm::Type *i32 = builder->getInt32Ty();
    llvm::Type *bytes = builder->getInt8PtrTy();
    llvm::Type *coordinates = llvm::ArrayType::get(i32, 3);
    // Packed, so no padding moves a field. The DescriptorField numbers index this list and have to
    // follow its order.
    descriptorType = llvm::StructType::create(
        context, {bytes, i32, i32, i32, bytes, i32, llvm::ArrayType::get(builder->getInt64Ty(), 5)},
        "struct.qdx.Descriptor", true);

    // Without a root signature the table takes no space but keeps its place among the payload's
    // fields.
    std::vector<llvm::Type *> elements = {llvm::ArrayType::get(i32, 0)};
    if (RootLayout)
        elements = rootTableElements(*RootLayout, i32, descriptorType, module.getDataLayout());
    llvm::Type *rootTable =
        elements.empty() ? i32 : llvm::StructType::create(context, elements, "struct.qdx.RootTable", true);

    // The stack comes last, so its size doesn't move the other fields.
    llvm::Type *stack = llvm::ArrayType::get(builder->getInt8Ty(), GetShaderStackSize());
    auto *type = llvm::StructType::create(
        context, {i32, coordinates, builder->getInt64Ty(), rootTable, coordinates, i32, stack},
        "struct.qdx.Payload", true);
    // The module owns the variable from here on. Without an initializer it is only a declaration,
    // and it stays one for x86.
    payload = new llvm::GlobalVariable(module, type, false, llvm::GlobalValue::ExternalLinkage, nullptr,
                                       payloadName);
    // Keeps LLVM from taking the zeros set below for the values that a shader will read.
    payload->setExternallyInitialized(true);
    payload->setAlignment(llvm::Align(4));
    if (!PlexJit::compilerOptions.compileX86) {
        payload->setInitializer(llvm::Constant::getNullValue(type));
        payload->setSection(".payload.data");
    }
}
