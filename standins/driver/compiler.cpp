#include "standins/driver/compiler.h"

#include "platform/error_stream.h"

#include <stdexcept>

namespace driver {

namespace {

D3D12DDI_DESCRIPTOR_RANGE_1_1 makeRange(const Resource &resource, uint32_t place) {
    constexpr D3D12DDI_DESCRIPTOR_RANGE_TYPE types[] = {D3D12DDI_DESCRIPTOR_RANGE_TYPE_SRV,
                                                        D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV,
                                                        D3D12DDI_DESCRIPTOR_RANGE_TYPE_CBV};
    return {types[static_cast<int>(resource.kind)], 1, resource.shaderRegister, resource.space, 0, place};
}

// One descriptor table with all resources, in their order. A root view wouldn't tell the shader its size.
class RootSignature {
public:
    RootSignature(const CompilerInterface12 &entries, const std::vector<Resource> &resources)
        : entries_(entries) {
        std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> ranges;
        for (const Resource &resource : resources)
            ranges.push_back(makeRange(resource, static_cast<uint32_t>(ranges.size())));
        D3D12DDI_ROOT_PARAMETER_1_1 table{};
        table.parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE;
        table.u.table = {static_cast<uint32_t>(ranges.size()), ranges.data()};
        const D3D12DDI_ROOT_SIGNATURE_1_1 description{1, &table, 0, nullptr, 0};
        const D3D12DDIARG_CREATE_ROOT_SIGNATURE argument{0, &description};
        if (!entries_.CreateRootSignature(&argument, &record))
            throw std::bad_alloc();
    }
    RootSignature(const RootSignature &) = delete;
    RootSignature &operator=(const RootSignature &) = delete;
    ~RootSignature() { entries_.DestroyRootSignature(&record); }

    RootSignatureOut record{};

private:
    const CompilerInterface12 &entries_;
};

// The message that says why the compiler gave up: a tool's own error, or else the compiler's last line.
std::string reasonIn(std::string messages) {
    constexpr std::string_view mark = "error: ";
    if (const size_t error = messages.find(mark); error != std::string::npos)
        return messages.substr(error + mark.size(), messages.find('\n', error) - error - mark.size());
    messages.erase(messages.find_last_not_of('\n') + 1);
    const std::string line = messages.substr(messages.rfind('\n') + 1);
    return line.empty() ? "the compiler gives no reason" : line;
}

} // namespace

Compiler::Compiler(uint32_t generation)
    : library_(platform::ownFolder() / (std::string("zqvfcl64") + platform::libraryExtension)) {
    if (!library_)
        throw std::runtime_error(library_.error());
    library_.entry<OpenCompiler12Function>("OpenCompiler12")(&entries_);
    const VPU_PLATFORM_DESC device{generation, {}};
    if (!entries_.CreateCompiler(&device, &handle_))
        throw std::bad_alloc();
}

Compiler::~Compiler() {
    entries_.DestroyCompiler(&handle_);
}

Kernel Compiler::compile(const Shader &shader) {
    RootSignature signature(entries_, shader.resources);
    CompileResult result{};
    const platform::ErrorStreamCapture messages;
    if (!entries_.CompileShader(&handle_, shader.program.data(), static_cast<uint32_t>(shader.program.size()),
                                &result, &signature.record))
        throw std::runtime_error(reasonIn(messages.text()));
    Kernel kernel{std::string(result.image, result.image + result.imageSize), result.stackSize,
                  static_cast<uint32_t>(signature.record.totalSize)};
    entries_.FreeCompileResult(&result);
    return kernel;
}

} // namespace driver
