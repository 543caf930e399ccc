#include "standins/driver/shader.h"

#include "dxil_frontend/dxil/DxilMetadata.h"
#include "dxil_frontend/dxil/DxilOpcode.h"
#include "standins/dxil/program.h"

#include <set>
#include <stdexcept>

#include <llvm/IR/Constants.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/MemoryBuffer.h>

namespace driver {

namespace {

// A resource's place in the shader's lists: which list, and where in it.
using Place = std::pair<uint64_t, uint64_t>;

uint64_t constantOperand(const llvm::CallInst &call, unsigned index) {
    const auto *constant =
        index < call.arg_size() ? llvm::dyn_cast<llvm::ConstantInt>(call.getArgOperand(index)) : nullptr;
    return constant ? constant->getLimitedValue() : UINT64_MAX;
}

// The resources whose every access has to do with floats.
std::set<Place> findFloatBuffers(const llvm::Module &module) {
    std::set<Place> floats, others;
    for (const llvm::Function &function : module)
        for (const llvm::Instruction &instruction : llvm::instructions(function)) {
            const auto *access = llvm::dyn_cast<llvm::CallInst>(&instruction);
            if (!access || !access->getCalledFunction() || access->arg_size() < 2)
                continue;
            const auto *handle = llvm::dyn_cast<llvm::CallInst>(access->getArgOperand(1));
            if (handle && constantOperand(*handle, 0) == static_cast<uint64_t>(DxilOpcode::CreateHandle))
                (access->getCalledFunction()->getName().endswith(".f32") ? floats : others)
                    .emplace(constantOperand(*handle, 1), constantOperand(*handle, 2));
        }
    std::erase_if(floats, [&](const Place &place) { return others.contains(place); });
    return floats;
}

EntryPointRecord readEntryPoint(const llvm::Module &module) {
    std::vector<EntryPointRecord> entries;
    ReadEntryPoints(module, entries);
    if (entries.size() != 1 || !entries.front().function)
        throw std::runtime_error("!dx.entryPoints doesn't name the shader's function");
    if (!entries.front().samplers.empty())
        throw std::runtime_error("the shader uses a sampler, which the cores don't have");
    return entries.front();
}

std::vector<Resource> readResources(const llvm::Module &module) {
    const EntryPointRecord entry = readEntryPoint(module);
    const std::set<Place> floats = findFloatBuffers(module);
    std::vector<Resource> resources;
    const auto add = [&](Resource::Kind kind, const std::vector<ShaderResource> &list) {
        for (const ShaderResource &declared : list) {
            const Place place(static_cast<uint64_t>(kind), &declared - list.data());
            resources.push_back({kind, static_cast<uint32_t>(declared.lowerBound),
                                 static_cast<uint32_t>(declared.space), declared.name.str(),
                                 floats.contains(place)});
            if (declared.rangeSize != 1)
                throw std::runtime_error(resources.back().registerName() +
                                         " is an array of buffers, and there are only single ones");
        }
    };
    add(Resource::Kind::read, entry.shaderResourceViews);
    add(Resource::Kind::write, entry.unorderedAccessViews);
    add(Resource::Kind::constants, entry.constantBuffers);
    return resources;
}

} // namespace

std::string Resource::registerName() const {
    return "tub"[static_cast<int>(kind)] + std::to_string(shaderRegister);
}

Shader readShader(const std::string &file) {
    const llvm::ErrorOr<std::unique_ptr<llvm::MemoryBuffer>> text = llvm::MemoryBuffer::getFile(file);
    if (!text)
        throw std::runtime_error(file + ": " + text.getError().message());
    llvm::LLVMContext context;
    const std::unique_ptr<llvm::Module> module = dxil::parseShader((*text)->getBuffer().str(), file, context);
    try {
        std::string fault;
        llvm::raw_string_ostream stream(fault);
        if (llvm::verifyModule(*module, &stream))
            throw std::runtime_error(llvm::StringRef(stream.str()).rtrim().str());
        return {dxil::makeProgramPart(*module), readResources(*module)};
    } catch (const std::exception &error) {
        throw std::runtime_error(file + ": " + error.what());
    }
}

} // namespace driver
