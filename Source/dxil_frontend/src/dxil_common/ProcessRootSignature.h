// Lays out the root table, where a shader finds its resources, from the runtime's root signature.
#pragma once

#include "zqvfcl64.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

enum RootEntryType : uint32_t {
    D3D12_STATELESS = 0, // a view in the root table itself
    D3D12_BINDLESS = 1,  // a range of a descriptor table
    D3D12_CONSTANT = 2,
};

enum RootResourceType : uint32_t {
    D3D12_RESOURCE_CBV = 0,
    D3D12_RESOURCE_SRV = 1,
    D3D12_RESOURCE_UAV = 2,
    D3D12_RESOURCE_SAMPLER = 3,
};

// Where the shader finds the resources of one descriptor range, root view or block of root constants.
struct RootBinding {
    uint32_t m_BaseRegister;
    uint32_t m_LastRegister; // 0xFFFFFFFF: unbounded
    uint32_t m_RootParameterIndex;
    uint32_t m_RootOffset;  // the parameter's offset in the root table, plus 28
    uint32_t m_TableOffset; // of a range: its first descriptor, counted from the start of the table
    uint32_t m_RegisterSpace;
    uint32_t m_Num32BitValues;
    RootEntryType m_EntryType;
    RootResourceType m_ResourceType;
    bool m_IsStatic;
};

// The root table of one root signature. It never changes once made, so any number of compiles may read it.
struct RootTableLayout {
    static constexpr uint32_t visibilities = 6;
    static constexpr uint32_t resourceTypes = 4;

    const std::vector<const RootBinding *> &visibleTo(uint32_t visibility, uint32_t resourceType) const {
        return bindings[visibility * resourceTypes + resourceType];
    }

    std::array<std::vector<const RootBinding *>, visibilities * resourceTypes> bindings;
    std::vector<std::unique_ptr<const RootBinding>> allBindings; // in the order of the root parameters
    uint32_t totalSize = 0;                                      // of the root table, in bytes
};

// Lays the root table out. Static samplers are reported and ignored. Always true; out of memory, it throws
// and leaves the record as it was.
bool CreateRootSignature(const D3D12DDIARG_CREATE_ROOT_SIGNATURE *argument, RootSignatureOut *out);

// Frees what CreateRootSignature made and empties the record.
void DestroyRootSignature(RootSignatureOut *out);
