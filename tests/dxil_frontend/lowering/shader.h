// What the tests of the lowering make shaders, their buffers and their root signatures with.
#pragma once

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/ProcessRootSignature.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "standins/accelerator/accelerator.h"
#include "standins/dxil/program.h"
#include "tests/dxil_frontend/setting.h"

#include <llvm/IR/LLVMContext.h>

// One register of a root signature, or a table of ranges.
struct RootParameter {
    static RootParameter view(RootResourceType type, uint32_t shaderRegister);
    static RootParameter constants(uint32_t shaderRegister, uint32_t count);
    static RootParameter table(std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> ranges);

    D3D12DDI_ROOT_PARAMETER_1_1 parameter{};
    std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> ranges;
};

// As the driver would have it made.
class RootSignature {
public:
    explicit RootSignature(const std::vector<RootParameter> &parameters);
    ~RootSignature() { DestroyRootSignature(&out); }
    RootSignature(const RootSignature &) = delete;
    RootSignature &operator=(const RootSignature &) = delete;

    RootSignatureOut out{};
};

// A compute shader as the runtime gives it: the text of its functions, with what every shader declares around
// it.
struct ShaderText {
    std::string body;
    // The resources, each as rawBuffer and its like below describe it.
    std::vector<std::string> views = {};
    std::vector<std::string> buffers = {}; // unordered access
    std::vector<std::string> constants = {};
    std::string groupSize = "i32 1, i32 1, i32 1";
    std::string entry = "main";
    uint64_t flags = 0x10;

    std::string text() const;
};

// What the metadata says of an unordered-access buffer and of a constant buffer in register space 0.
std::string rawBuffer(uint32_t shaderRegister);
std::string structuredBuffer(uint32_t shaderRegister, uint32_t stride);
std::string constantBuffer(uint32_t shaderRegister, uint32_t size);

// A shader whose operations are lowered, each thread still a call of its own.
class LoweredShader {
public:
    // Throws a LoweringError, and fails the test if the module is invalid afterwards.
    LoweredShader(const ShaderText &shader, const std::vector<RootParameter> &parameters,
                  uint32_t productFamily = 3);

    accelerator::Image load(accelerator::Accelerator &device) const;

    std::string entryName;
    llvm::LLVMContext context;
    std::unique_ptr<llvm::Module> module;
};
