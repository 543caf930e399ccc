// A handle becomes the address of its buffer. The root table in the payload leads there, directly or through
// the descriptor heap.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/passes/LoweringReport.h"

using PlexJit::compilerOptions;

namespace {

constexpr char pointersFunction[] = "DXILLoweringPass::GetResourcePointers";

// The DXIL resource classes, by number.
constexpr RootResourceType resourceTypes[] = {D3D12_RESOURCE_SRV, D3D12_RESOURCE_UAV, D3D12_RESOURCE_CBV};

// The letter goes by the value of the type, not by the DXIL class: value 1 and register 3 give t3.
std::string registerName(RootResourceType type, uint32_t shaderRegister) {
    return "btu"[type] + std::to_string(shaderRegister);
}

// The place in the list and the register are easily mixed up, so the message has both.
[[noreturn]] void refusePlace(uint32_t resourceClass, const std::vector<ShaderResource> &resources,
                              uint32_t place) {
    constexpr const char *kinds[] = {"buffer to read", "buffer to write", "constant buffer"};
    std::string message = std::string("the shader has no ") + kinds[resourceClass];
    // A finished message reads "the shader has no buffer to write at place 2, only u0 at 0, u3 at
    // 1". With an empty list it ends after the kind.
    for (size_t i = 0; i < resources.size(); ++i) {
        message += i == 0 ? " at place " + std::to_string(place) + ", only " : ", ";
        message +=
            registerName(resourceTypes[resourceClass], resources[i].lowerBound) + " at " + std::to_string(i);
    }
    throw LoweringError(message);
}

// Gives the first binding whose registers, both ends included, hold the one asked for in the same
// space, or null.
const RootBinding *findBinding(const RootTableLayout &layout, RootResourceType type, uint32_t shaderRegister,
                               uint32_t space) {
    constexpr uint32_t everyStage = 0;
    for (const RootBinding *binding : layout.visibleTo(everyStage, type))
        if (binding->m_BaseRegister <= shaderRegister && shaderRegister <= binding->m_LastRegister &&
            binding->m_RegisterSpace == space)
            return binding;
    return nullptr;
}

} // namespace

// Works out where the buffer is and records it under the call. The call's result isn't replaced:
// buffer operations find the record through GetResource, with the handle as the key.
void DXILLoweringPass::HandleResource(llvm::CallInst *call) {
    constexpr char function[] = "DXILLoweringPass::HandleResource";
    const uint32_t resourceClass = ConstantOperand(call, 1, UINT32_MAX);
    const uint32_t range = ConstantOperand(call, 2, UINT32_MAX);
    // The class indexes three arrays here and in refusePlace, so it is checked before any of them
    // is read.
    if (resourceClass >= std::size(resourceTypes)) {
        ReportLowering(function, "resourceClass <= 2", "unsupported resource class!");
        throw LoweringError(
            "unsupported resource class! Operand 1 is 0 for a buffer to read, 1 for one to write, "
            "2 for constants");
    }
    const EntryPointRecord &entry = EntryPoint.front();
    const std::vector<ShaderResource> *resources[] = {&entry.shaderResourceViews, &entry.unorderedAccessViews,
                                                      &entry.constantBuffers};
    // The range is a place in the entry point's list and not a register number.
    if (range >= resources[resourceClass]->size())
        refusePlace(resourceClass, *resources[resourceClass], range);
    const ShaderResource &resource = (*resources[resourceClass])[range];

    ResourceRecord record;
    // Constant buffers have no shape or stride of their own and keep what the record starts with.
    if (resourceClass < 2) {
        record.shape = resource.shape;
        // At least 1, because the size is divided by it below.
        record.stride = std::max(resource.tag(ShaderResource::structureStride, 1), 1u);
    }
    // Such a buffer can't be accessed, but its handle alone does no harm.
    if (record.shape == ResourceRecord::typedBuffer)
        ReportLowering(function, "shape != TypedBuffer", "Typed buffers are not supported on Core devices");
    else if (record.shape != ResourceRecord::rawBuffer && record.shape != ResourceRecord::structuredBuffer)
        ReportLowering(function, "shape == RawBuffer || shape == StructuredBuffer",
                       "Only raw and structured buffers are supported on Core devices");

    // Only the base part of the record is assigned, so the shape and stride set above stay.
    static_cast<ResourcePointers &>(record) = GetResourcePointers(
        resourceTypes[resourceClass], resource.lowerBound, resource.space, WordOperand(call, 3));
    // The size is null where nobody asked for it or a root view has none, and then there is no
    // count either. The division rounds down: 70 bytes with a stride of 16 are 4 elements.
    if (record.size && record.shape == ResourceRecord::structuredBuffer)
        record.elementCount = builder->CreateUDiv(record.size, builder->getInt32(record.stride));
    m_resourceMap[call] = record;
}

// The register from the shader's resource list picks the binding. The index is the handle's own
// operand, also a register number, and picks the descriptor within that binding.
ResourcePointers DXILLoweringPass::GetResourcePointers(RootResourceType type, uint32_t shaderRegister,
                                                       uint32_t space, llvm::Value *index) {
    if (!RootLayout)
        FailLowering(pointersFunction, "RootLayout", "null layout!");
    const RootBinding *binding = findBinding(*RootLayout, type, shaderRegister, space);
    // The report keeps a fixed text, while the exception also names the register and the space.
    if (!binding) {
        ReportLowering(pointersFunction, "binding", "Root table for this resource not found");
        throw LoweringError("Root table for this resource not found: " + registerName(type, shaderRegister) +
                            " in space " + std::to_string(space));
    }
    switch (binding->m_EntryType) {
    case D3D12_CONSTANT:
        return ConstantPointers(*binding, index);
    case D3D12_BINDLESS:
        return TablePointers(*binding, index);
    case D3D12_STATELESS:
        return ViewPointers(*binding, index);
    }
    FailLowering(pointersFunction, "entryType <= D3D12_CONSTANT", "unknown entry type!");
}

// Goes from the root table to the heap, from there to the descriptor, and from the descriptor to
// the buffer.
ResourcePointers DXILLoweringPass::TablePointers(const RootBinding &binding, llvm::Value *index) {
    llvm::Value *first = LoadInvariant(RootTableElement(binding));
    // The index counts registers, so the range's first register is taken off: offset 4, base 2 and
    // index 3 give descriptor 5 of the table. The constant may wrap below zero, and the 32-bit
    // addition wraps it back: offset 0, base 2 and index 3 give 1.
    llvm::Value *number =
        builder->CreateAdd(index, builder->getInt32(binding.m_TableOffset - binding.m_BaseRegister));
    // The cores' addresses are the lower half of the heap's.
    llvm::Value *heap = builder->CreateInBoundsGEP(payload->getValueType(), payload,
                                                   {builder->getInt32(0), builder->getInt32(heapField)});
    // The cast to a pointer to i32 makes LoadInvariant read just four bytes of the field.
    llvm::Value *heapStart =
        LoadInvariant(builder->CreateBitCast(heap, builder->getInt32Ty()->getPointerTo()));
    // The table's start is a number of descriptors, so it is multiplied by their size to get
    // bytes.
    const uint64_t descriptorSize = module->getDataLayout().getTypeAllocSize(descriptorType);
    llvm::Value *table = builder->CreateIntToPtr(
        builder->CreateAdd(heapStart, builder->CreateMul(first, builder->getInt32(descriptorSize))),
        descriptorType->getPointerTo());
    auto addressOf = [&](DescriptorField field) {
        return builder->CreateGEP(descriptorType, table, {number, builder->getInt32(field)});
    };

    ResourcePointers pointers;
    pointers.descriptor = addressOf(baseField);
    pointers.base = LoadPointer(pointers.descriptor);
    // Without this option the size stays null, and HandleResource makes no element count.
    if (compilerOptions.gpuOobBehavior)
        pointers.size = LoadInvariant(addressOf(sizeField));
    pointers.counter =
        builder->CreateBitCast(LoadPointer(addressOf(counterField)), builder->getInt32Ty()->getPointerTo());
    return pointers;
}

// The descriptor stands in the root table itself, so the heap isn't needed. Size and counter stay
// unset. An index that isn't constant is only reported, and the view's one buffer is used; a wrong
// constant ends the compile.
ResourcePointers DXILLoweringPass::ViewPointers(const RootBinding &binding, llvm::Value *index) {
    const auto *constant = llvm::dyn_cast<llvm::ConstantInt>(index);
    // A view is one register, so an index that is right can only be that one.
    if (!constant)
        ReportLowering(pointersFunction, "cstIndex", "root view cannot be indirectly accessed");
    else if (constant->getZExtValue() != binding.m_BaseRegister)
        FailLowering(pointersFunction, "cstIndex == register",
                     "the handle asks for register " + std::to_string(constant->getZExtValue()) +
                         ", and the buffer has register " + std::to_string(binding.m_BaseRegister));
    ResourcePointers pointers;
    pointers.descriptor = RootTableElement(binding, {baseField});
    pointers.base = LoadPointer(pointers.descriptor);
    return pointers;
}

// The values stand in the payload, so the base is an address within it and no pointer is loaded.
// Unlike a view, this needs a constant index.
ResourcePointers DXILLoweringPass::ConstantPointers(const RootBinding &binding, llvm::Value *index) {
    const auto *constant = llvm::dyn_cast<llvm::ConstantInt>(index);
    if (!constant)
        FailLowering(pointersFunction, "cstIndex", "Root sig index must be constant!");
    if (constant->getZExtValue() != binding.m_BaseRegister)
        FailLowering(pointersFunction, "CstIndex == 0", "haven't tested this case yet!");
    ResourcePointers pointers;
    pointers.base = builder->CreateBitCast(RootTableElement(binding), builder->getInt8PtrTy());
    // The size is known at compile time: 5 values are 20 bytes.
    pointers.size = builder->getInt32(4 * binding.m_Num32BitValues);
    return pointers;
}

// Gives the address of a root parameter's element, or of a field within it when more indices
// follow. Fields of a structure can only be indexed by i32 constants, so all steps are fixed
// numbers.
llvm::Value *DXILLoweringPass::RootTableElement(const RootBinding &binding, llvm::ArrayRef<uint32_t> fields) {
    std::vector<llvm::Value *> path = {builder->getInt32(0), builder->getInt32(rootTableField),
                                       builder->getInt32(binding.m_RootParameterIndex)};
    for (uint32_t field : fields)
        path.push_back(builder->getInt32(field));
    return builder->CreateInBoundsGEP(payload->getValueType(), payload, path);
}

llvm::Value *DXILLoweringPass::LoadInvariant(llvm::Value *address) {
    // The loaded type comes from the address, so a caller casts the address first to read another
    // type. The alignment is 4 because the payload has no more than that.
    llvm::LoadInst *load = builder->CreateAlignedLoad(address->getType()->getNonOpaquePointerElementType(),
                                                      address, llvm::Align(4));
    PlexJit::MarkInvariant(load);
    return load;
}

// For pointers to buffers and counters.
llvm::Value *DXILLoweringPass::LoadPointer(llvm::Value *address) {
    llvm::Value *pointer = LoadInvariant(address);
    if (!compilerOptions.forceNoCache)
        return pointer;
    constexpr uint32_t uncached = 1u << 30;
    // Setting bit 30 turns 0x10000000 into 0x50000000. An address that has the bit already stays
    // as it is.
    llvm::Value *bits = builder->CreateOr(builder->CreatePtrToInt(pointer, builder->getInt32Ty()), uncached);
    return builder->CreateIntToPtr(bits, pointer->getType());
}

// The key is the createHandle call itself, so a handle that went through a phi or a select isn't
// found. The record belongs to the present function, as LowerFunction clears the map.
const ResourceRecord &DXILLoweringPass::GetResource(llvm::Value *handle) const {
    auto found = m_resourceMap.find(handle);
    if (found == m_resourceMap.end()) {
        ReportLowering("DXILLoweringPass::GetResource", "record", "Resource not found!");
        throw LoweringError("Resource not found! A buffer's handle has to come straight from createHandle");
    }
    return found->second;
}
