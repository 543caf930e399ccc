/*
 * Builds compute shaders and root signatures from short descriptions and runs the lowering over
 * them. A shader's text is its body between a fixed set of declarations and the metadata of its
 * entry and resources; root parameters become the records that a root signature is created from.
 * LoweredShader joins the two: it parses the text into its own context, lowers the module in place
 * under the signature and verifies it, after which it can be loaded onto a device.
 */
#include "shader.h"

#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

RootParameter RootParameter::view(RootResourceType type, uint32_t shaderRegister) {
    constexpr D3D12DDI_ROOT_PARAMETER_TYPE types[] = {
        D3D12DDI_ROOT_PARAMETER_TYPE_CBV, D3D12DDI_ROOT_PARAMETER_TYPE_SRV, D3D12DDI_ROOT_PARAMETER_TYPE_UAV};
    RootParameter made;
    // The enum's value picks the entry, so the order here has to be that of RootResourceType:
    // constant buffer, shader resource, unordered access.
    made.parameter.parameterType = types[type];
    made.parameter.u.descriptor = {shaderRegister, 0, 0};
    return made;
}

RootParameter RootParameter::constants(uint32_t shaderRegister, uint32_t count) {
    RootParameter made;
    made.parameter.parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
    made.parameter.u.constants = {shaderRegister, 0, count};
    return made;
}

// The record's own table stays empty here, because a pointer to the ranges could go stale when the
// parameter is copied, as happens on the way from a braced list into a vector. RootSignature fills
// it in.
RootParameter RootParameter::table(std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> ranges) {
    RootParameter made;
    made.parameter.parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE;
    made.ranges = std::move(ranges);
    return made;
}

// The copied records and the description live only until the constructor ends. The records of
// tables point into the caller's parameters, which therefore have to outlive the call to
// CreateRootSignature.
RootSignature::RootSignature(const std::vector<RootParameter> &parameters) {
    std::vector<D3D12DDI_ROOT_PARAMETER_1_1> records;
    for (const RootParameter &parameter : parameters) {
        records.push_back(parameter.parameter);
        if (parameter.parameter.parameterType == D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE)
            records.back().u.table = {static_cast<uint32_t>(parameter.ranges.size()),
                                      parameter.ranges.data()};
    }
    const D3D12DDI_ROOT_SIGNATURE_1_1 description{static_cast<uint32_t>(records.size()), records.data(), 0,
                                                  nullptr, 0};
    const D3D12DDIARG_CREATE_ROOT_SIGNATURE argument{0, &description};
    CreateRootSignature(&argument, &out);
}

std::string rawBuffer(uint32_t shaderRegister) {
    return "i32 0, i8* undef, !\"\", i32 0, i32 " + std::to_string(shaderRegister) +
           ", i32 1, i32 11, i1 false, i1 false, i1 false, null";
}

// Differs from a raw buffer in three places: the 12, the second of the three flags, and the list
// at the end, which carries the stride; 16 bytes give !{i32 1, i32 16}. The braces around the
// whole are left to ShaderText::text.
std::string structuredBuffer(uint32_t shaderRegister, uint32_t stride) {
    return "i32 0, i8* undef, !\"\", i32 0, i32 " + std::to_string(shaderRegister) +
           ", i32 1, i32 12, i1 false, i1 true, i1 false, !{i32 1, i32 " + std::to_string(stride) + "}";
}

std::string constantBuffer(uint32_t shaderRegister, uint32_t size) {
    return "i32 0, i8* undef, !\"\", i32 0, i32 " + std::to_string(shaderRegister) + ", i32 1, i32 " +
           std::to_string(size) + ", null";
}

namespace {

// A body may call any of these without declaring it, and mustn't declare one again, since LLVM's
// parser rejects a second declaration of the same name. Pointers have 32 bits here.
constexpr char prelude[] = R"(
target datalayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64"
%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }
%Wides = type { i64, i64, i64, i64, i32 }
%Floats = type { float, float, float, float, i32 }
%Halves = type { half, half, half, half, i32 }
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare i32 @dx.op.threadId.i32(i32, i32)
declare i32 @dx.op.groupId.i32(i32, i32)
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32)
declare void @dx.op.barrier(i32, i32)
declare %Words @dx.op.bufferLoad.i32(i32, %Handle, i32, i32)
declare void @dx.op.bufferStore.i16(i32, %Handle, i32, i32, i16, i16, i16, i16, i8)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)
declare %Words @dx.op.rawBufferLoad.i32(i32, %Handle, i32, i32, i8, i32)
declare %Wides @dx.op.rawBufferLoad.i64(i32, %Handle, i32, i32, i8, i32)
declare %Floats @dx.op.rawBufferLoad.f32(i32, %Handle, i32, i32, i8, i32)
declare %Halves @dx.op.rawBufferLoad.f16(i32, %Handle, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.i64(i32, %Handle, i32, i32, i64, i64, i64, i64, i8, i32)
declare void @dx.op.rawBufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8, i32)
declare void @dx.op.rawBufferStore.f16(i32, %Handle, i32, i32, half, half, half, half, i8, i32)
declare i32 @dx.op.atomicBinOp.i32(i32, %Handle, i32, i32, i32, i32, i32)
declare i32 @dx.op.bufferUpdateCounter(i32, %Handle, i8)
declare %Words @dx.op.getDimensions(i32, %Handle, i32)
declare i32 @dx.op.tempRegLoad.i32(i32, i32)
declare i16 @dx.op.tempRegLoad.i16(i32, i32)
declare half @dx.op.tempRegLoad.f16(i32, i32)
declare void @dx.op.tempRegStore.i32(i32, i32, i32)
declare void @dx.op.tempRegStore.f16(i32, i32, half)
declare i32 @dx.op.minPrecXRegLoad.i32(i32, half*, i32, i8)
declare half @dx.op.minPrecXRegLoad.f16(i32, half*, i32, i8)
declare void @dx.op.minPrecXRegStore.f32(i32, half*, i32, i8, float)
)";

} // namespace

std::string ShaderText::text() const {
    auto list = [](const std::vector<std::string> &resources) {
        std::string tuples;
        for (const std::string &resource : resources)
            tuples += (tuples.empty() ? "!{" : ", !{") + resource + "}";
        // No resources give null and not an empty list; two of them, a and b, give !{!{a}, !{b}}.
        return resources.empty() ? "null" : "!{" + tuples + "}";
    };
    // Nodes 0 to 3 are taken, so a body that brings numbered metadata has to start from 4. The
    // function follows the entry member, while the name in quotes stays "main".
    return prelude + body + R"(
!dx.version = !{!0}
!dx.shaderModel = !{!1}
!dx.entryPoints = !{!2}
!0 = !{i32 1, i32 2}
!1 = !{!"cs", i32 6, i32 2}
!2 = !{void ()* @)" +
           entry + R"(, !"main", null, !3, !{i32 0, i64 )" + std::to_string(flags) + ", i32 4, !{" +
           groupSize + "}}}\n!3 = !{" + list(views) + ", " + list(buffers) + ", " + list(constants) +
           ", null}\n";
}

LoweredShader::LoweredShader(const ShaderText &shader, const std::vector<RootParameter> &parameters,
                             uint32_t productFamily)
    : module(dxil::parseShader(shader.text(), "shader", context)) {
    // The pass gets the address of this signature's layout, so the signature has to live until
    // LowerProgram is done.
    const RootSignature signature(parameters);
    const uint64_t dumpNumber = 0;
    DXILLoweringPass pass(&productFamily, &signature.out.layout, &entryName, &dumpNumber, false);
    pass.LowerProgram(*module);
    if (llvm::verifyModule(*module, &llvm::errs()))
        throw std::logic_error("the lowered module is invalid");
}

accelerator::Image LoweredShader::load(accelerator::Accelerator &device) const {
    return accelerator::loadModule(device.memory(), *module, entryName);
}
