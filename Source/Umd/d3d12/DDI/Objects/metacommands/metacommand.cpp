#include "Source/Umd/d3d12/DDI/Objects/metacommands/metacommand.h"

#include "Source/Umd/d3d12/exception.h"

#include <atomic>
#include <cctype>
#include <random>
#include <string>
#include <string_view>

namespace D3D12 {
namespace {

uint64_t newId() {
    static std::atomic<uint64_t> next = uint64_t{std::random_device()()} << 32 | std::random_device()();
    uint64_t id = next.fetch_add(0x9E3779B97F4A7C15);
    id = (id ^ (id >> 30)) * 0xBF58476D1CE4E5B9;
    id = (id ^ (id >> 27)) * 0x94D049BB133111EB;
    return id ^ (id >> 31);
}

std::string traits(const Generation &generation) {
    return "struct D3D12::" + std::string(generation.name) + "::AdapterTraits";
}

// The kind's own header: metacommand_convolution1 has D3D12MetaCommandConvolution1.
std::string headerOf(std::string_view className) {
    std::string name = "Source/Umd/d3d12/DDI/Objects/metacommands/D3D12MetaCommand";
    for (size_t i = std::string_view("metacommand").size(); i < className.size(); ++i)
        name += className[i] == '_' ? static_cast<char>(std::toupper(className[++i])) : className[i];
    return name;
}

} // namespace

metacommand::metacommand(VpuDevice &device, uint32_t catalogIndex)
    : device(device), catalogIndex(catalogIndex), id(newId()) {
    if (!kind().name) {
        const std::string name = kind().className;
        throw TORVEN::Exception(TORVEN::E_NOT_SUPPORTED, headerOf(name),
                                "D3D12::" + name + "<" + traits(device.generation) + ">::" + name, 59,
                                "E_NOT_SUPPORTED");
    }
}

metacommand &reinterpret(const Generation &generation, void *handle) {
    if (!handle) {
        const std::string trait = traits(generation);
        throw TORVEN::Exception(TORVEN::E_INVALIDARG, "Source/Umd/d3d12/DDI/Objects/D3D12DDIObject",
                                "D3D12::DdiObject<" + trait + ",struct D3D12::metacommand<" + trait +
                                    ">,struct D3D12DDI_HMETACOMMAND_0052>::Reinterpret",
                                44, "E_INVALIDARG");
    }
    return *static_cast<metacommand *>(handle);
}

} // namespace D3D12
