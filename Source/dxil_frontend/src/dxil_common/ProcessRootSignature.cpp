/*
 * Walks the parameters of a root signature once, gives each its place in the root table and turns
 * it into bindings that can be looked up by stage and resource type. CreateRootSignature keeps the
 * running offset; addBindings chooses addRanges, addConstants or addView by the parameter's type,
 * and these pass each finished binding to add, which stores and indexes it. The results belong to
 * local unique pointers until the end, then to the caller's record until DestroyRootSignature
 * frees them.
 */
#include "dxil_common/ProcessRootSignature.h"

#include "dxil_common/ReportAssert.h"

#include <span>

namespace {

constexpr uint32_t tableSlotSize = 4;
constexpr uint32_t rootViewSize = 64;
// Part of m_RootOffset alone: the offsets array and the total size are without it.
constexpr uint32_t rootOffsetBias = 28;

// The bytes that a parameter takes up in the root table. One of an unknown type takes none, so its
// successor gets the same offset. The product is 64 bits wide, so a large number of constants
// can't wrap.
uint64_t slotSize(const D3D12DDI_ROOT_PARAMETER_1_1 &parameter) {
    switch (parameter.parameterType) {
    case D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE:
        return tableSlotSize;
    case D3D12DDI_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS:
        return uint64_t{4} * parameter.u.constants.num32BitValues;
    case D3D12DDI_ROOT_PARAMETER_TYPE_CBV:
    case D3D12DDI_ROOT_PARAMETER_TYPE_SRV:
    case D3D12DDI_ROOT_PARAMETER_TYPE_UAV:
        return rootViewSize;
    }
    return 0;
}

// The runtime counts SRV, UAV, CBV from 0, the layout CBV, SRV, UAV, so these three need
// translating. Samplers are 3 in both; other numbers pass through and are sorted out by add.
RootResourceType resourceTypeOfRange(uint32_t rangeType) {
    switch (rangeType) {
    case D3D12DDI_DESCRIPTOR_RANGE_TYPE_SRV:
        return D3D12_RESOURCE_SRV;
    case D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV:
        return D3D12_RESOURCE_UAV;
    case D3D12DDI_DESCRIPTOR_RANGE_TYPE_CBV:
        return D3D12_RESOURCE_CBV;
    }
    return static_cast<RootResourceType>(rangeType);
}

// Data static while set at execute, or data static: each as the only flag.
bool isStatic(uint32_t flags) {
    return flags == 4 || flags == 8;
}

// allBindings owns the binding, the lists only point at it; each binding is allocated by itself,
// so the pointers survive the growth of the vector.
void add(RootTableLayout &layout, uint32_t visibility, const RootBinding &values) {
    const RootBinding *binding =
        layout.allBindings.emplace_back(std::make_unique<const RootBinding>(values)).get();
    const uint32_t type = binding->m_ResourceType;
    // A binding with an unknown stage or type stays in allBindings but enters no list, since its
    // index could lie outside the array.
    if (visibility >= RootTableLayout::visibilities || type >= RootTableLayout::resourceTypes)
        return;
    // Visibility 2 and type UAV (2) give list 2 * 4 + 2 = 10. A binding for every stage (0) also
    // goes into the lists of stages 1 to 5, so a lookup needs just one list.
    layout.bindings[visibility * RootTableLayout::resourceTypes + type].push_back(binding);
    if (visibility == 0)
        for (uint32_t stage = 1; stage < RootTableLayout::visibilities; ++stage)
            layout.bindings[stage * RootTableLayout::resourceTypes + type].push_back(binding);
}

void addRanges(RootTableLayout &layout, const D3D12DDI_ROOT_PARAMETER_1_1 &parameter, RootBinding binding) {
    const auto &table = parameter.u.table;
    binding.m_EntryType = D3D12_BINDLESS;
    // Where an appended range starts. If two appended ranges hold 3 and 5 descriptors, they start
    // at 0 and 3, and next ends at 8.
    uint32_t next = 0;
    for (const D3D12DDI_DESCRIPTOR_RANGE_1_1 &range :
         std::span(table.descriptorRanges, table.numDescriptorRanges)) {
        const bool isUnbounded = range.numDescriptors == D3D12DDI_DESCRIPTOR_RANGE_OPEN;
        const bool isAppended = range.offsetInDescriptorsFromTableStart == D3D12DDI_DESCRIPTOR_RANGE_OPEN;
        binding.m_ResourceType = resourceTypeOfRange(range.rangeType);
        binding.m_TableOffset = isAppended ? next : range.offsetInDescriptorsFromTableStart;
        binding.m_BaseRegister = range.baseShaderRegister;
        // The last register is inclusive: 3 descriptors from register 2 end at 4.
        binding.m_LastRegister =
            isUnbounded ? 0xFFFFFFFFu : range.baseShaderRegister + range.numDescriptors - 1;
        binding.m_RegisterSpace = range.registerSpace;
        binding.m_IsStatic = isStatic(range.flags);
        add(layout, parameter.shaderVisibility, binding);
        next = binding.m_TableOffset + range.numDescriptors;
    }
}

void addConstants(RootTableLayout &layout, const D3D12DDI_ROOT_PARAMETER_1_1 &parameter,
                  RootBinding binding) {
    const auto &constants = parameter.u.constants;
    binding.m_EntryType = D3D12_CONSTANT;
    binding.m_ResourceType = D3D12_RESOURCE_CBV;
    binding.m_BaseRegister = binding.m_LastRegister = constants.shaderRegister;
    binding.m_RegisterSpace = constants.registerSpace;
    binding.m_Num32BitValues = constants.num32BitValues;
    add(layout, parameter.shaderVisibility, binding);
}

void addView(RootTableLayout &layout, const D3D12DDI_ROOT_PARAMETER_1_1 &parameter, RootBinding binding) {
    const auto &view = parameter.u.descriptor;
    binding.m_EntryType = D3D12_STATELESS;
    // The root parameter types CBV, SRV, UAV are 2, 3, 4, in the same order as the resource types
    // 0, 1, 2, so a subtraction is enough.
    binding.m_ResourceType =
        static_cast<RootResourceType>(parameter.parameterType - D3D12DDI_ROOT_PARAMETER_TYPE_CBV);
    binding.m_BaseRegister = binding.m_LastRegister = view.shaderRegister;
    binding.m_RegisterSpace = view.registerSpace;
    binding.m_IsStatic = isStatic(view.flags);
    add(layout, parameter.shaderVisibility, binding);
}

void addBindings(RootTableLayout &layout, const D3D12DDI_ROOT_PARAMETER_1_1 &parameter, uint32_t index,
                 uint64_t offset) {
    // Zeroed, so that fields which don't apply to the kind of parameter read as 0.
    RootBinding binding{};
    binding.m_RootParameterIndex = index;
    binding.m_RootOffset = static_cast<uint32_t>(offset) + rootOffsetBias;
    switch (parameter.parameterType) {
    case D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE:
        return addRanges(layout, parameter, binding);
    case D3D12DDI_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS:
        return addConstants(layout, parameter, binding);
    case D3D12DDI_ROOT_PARAMETER_TYPE_CBV:
    case D3D12DDI_ROOT_PARAMETER_TYPE_SRV:
    case D3D12DDI_ROOT_PARAMETER_TYPE_UAV:
        return addView(layout, parameter, binding);
    }
}

} // namespace

bool CreateRootSignature(const D3D12DDIARG_CREATE_ROOT_SIGNATURE *argument, RootSignatureOut *out) {
    const D3D12DDI_ROOT_SIGNATURE_1_1 &signature = *argument->rootSignature;
    auto layout = std::make_unique<RootTableLayout>();
    auto offsets = std::make_unique<uint64_t[]>(signature.numParameters);

    // A table, three constants and a CBV get the offsets 0, 4 and 16, and the total is 80; their
    // m_RootOffset values are 28, 32 and 44.
    uint64_t end = 0;
    for (uint32_t i = 0; i < signature.numParameters; ++i) {
        const D3D12DDI_ROOT_PARAMETER_1_1 &parameter = signature.parameters[i];
        offsets[i] = end;
        addBindings(*layout, parameter, i, end);
        end += slotSize(parameter);
    }
    layout->totalSize = static_cast<uint32_t>(end);

    if (signature.numStaticSamplers != 0)
        FailAssert("pRTL->NumStaticSamplers == 0 && \"This device does not support samplers!\"",
                   "Source/dxil_frontend/src/dxil_common/ProcessRootSignature", 630, "CreateRootSignature");

    // Ownership moves only here, behind the allocations, so an exception before this frees both
    // parts by itself.
    out->layout = layout.release();
    out->offsets = offsets.release();
    out->totalSize = end;
    return true;
}

// Emptying the record makes a second call harmless, as deleting null does nothing.
void DestroyRootSignature(RootSignatureOut *out) {
    delete out->layout;
    delete[] out->offsets;
    *out = {};
}
