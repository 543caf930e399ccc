// What a DXIL module says of its shader in named metadata. The records refer to the module and live no longer
// than it does. A wrong operand is a LoweringError; where the format allows none, the fields stay zero.
#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include <llvm/IR/Module.h>

struct ShaderModel {
    llvm::StringRef kind; // such as "cs"
    uint32_t major = 0;
    uint32_t minor = 0;
};

struct DxilVersion {
    uint32_t major = 0;
    uint32_t minor = 0;
};

struct SignatureElement {
    int32_t id = 0;
    llvm::StringRef name;
    uint8_t componentType = 0;
    int32_t semanticKind = 0;
    std::vector<uint32_t> semanticIndices;
    uint8_t interpolationMode = 0;
    int32_t rows = 0;
    uint8_t columns = 0;
    int32_t startRow = 0;
    uint8_t startColumn = 0;
    int32_t extendedTag = 0;
    int32_t extendedValue = 0;
};

struct ShaderResource {
    enum Tag : int32_t { elementType = 0, structureStride = 1 };

    int32_t id = 0;
    llvm::Value *variable = nullptr;
    llvm::StringRef name;
    int32_t space = 0;
    int32_t lowerBound = 0;
    uint32_t rangeSize = 0;
    int32_t shape = 0;       // of a view: the kind of resource
    int32_t sampleCount = 0; // of a shader-resource view
    int32_t bufferSize = 0;  // of a constant buffer, in bytes
    int32_t samplerKind = 0;
    // Of an unordered-access view.
    bool globallyCoherent = false;
    bool hasCounter = false;
    bool rasterizerOrdered = false;

    std::vector<std::pair<int32_t, uint32_t>> tags;

    uint32_t tag(int32_t wanted, uint32_t otherwise) const {
        for (auto [tag, value] : tags)
            if (tag == wanted)
                return value;
        return otherwise;
    }
};

struct EntryProperty {
    enum Tag : int32_t { shaderFlags = 0, geometryState = 1, domainState = 2, hullState = 3, groupSize = 4 };

    int32_t tag = 0;
    std::array<int32_t, 5> values = {};
    llvm::Value *patchConstantFunction = nullptr; // of a hull shader
    float maxTessellationFactor = 0;              // of a hull shader
};

struct EntryPointRecord {
    llvm::Function *function = nullptr;
    llvm::StringRef name;
    std::vector<SignatureElement> inputSignature;
    std::vector<SignatureElement> outputSignature;
    std::vector<SignatureElement> patchConstantSignature;
    std::vector<ShaderResource> shaderResourceViews;
    std::vector<ShaderResource> unorderedAccessViews;
    std::vector<ShaderResource> constantBuffers;
    std::vector<ShaderResource> samplers;
    std::vector<EntryProperty> properties;
};

// Without its named metadata each leaves the record as it is.
void ReadShaderModel(const llvm::Module &module, ShaderModel &model);
void ReadDxilVersion(const llvm::Module &module, DxilVersion &version);
void ReadEntryPoints(const llvm::Module &module, std::vector<EntryPointRecord> &entries);
