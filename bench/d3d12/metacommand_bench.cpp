// Creation from the plan cache beside the hash of its key, which is the part that can't be made quicker.
#include "Source/common/word_hash.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/catalog.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

namespace {

// Both benchmarks below read their description from here. The hashed key is one word longer than
// the description, so this has to hold at least four bytes more than the largest creationSize in
// use.
const std::vector<std::byte> creation(2648, std::byte{7});

void hashOfKey(benchmark::State &state) {
    // A creationSize of 100 gives (100 + 4) / 4 = 26 words.
    const uint32_t size = D3D12::metacommandKinds()[state.range(0)].creationSize;
    for (auto _ : state)
        benchmark::DoNotOptimize(hashWords(creation.data(), (size + 4) / 4));
}
BENCHMARK(hashOfKey)->Arg(4)->Arg(22);

// Answers every question at once, as quickly as a runtime could.
int32_t find(void *, uint64_t, uint64_t, const void *, uint64_t, void *value, uint64_t *size) {
    *size = 100;
    // The caller's value must have room for these 100 bytes, the same number that goes into size.
    std::memset(value, 1, 100);
    return 0;
}

void createWithHit(benchmark::State &state) {
    const VpuDeviceCallbacks callbacks{};
    VpuDevice *device;
    if (VpuOpenDevice(VPU_JRP, &callbacks, &device)) {
        state.SkipWithError("the device can't be opened");
        return;
    }
    // The cache has to be in place before the first creation, or the loop would time creation
    // without a hit.
    VpuSetPlanCache(VPU_JRP, find, nullptr, 0);
    const auto index = static_cast<uint32_t>(state.range(0));
    const VpuGuid id = D3D12::commandId(index);
    const uint32_t size = D3D12::metacommandKinds()[index].creationSize;
    alignas(8) std::byte handle[VPU_METACOMMAND_SIZE];
    for (auto _ : state) {
        if (VpuCreateMetaCommand(device, &id, creation.data(), size, handle)) {
            state.SkipWithError("creation failed");
            break;
        }
        // Destroying is part of the timed pass, because the next creation uses the same handle
        // bytes again.
        VpuDestroyMetaCommand(handle);
    }
    VpuCloseDevice(device);
}
BENCHMARK(createWithHit)->Arg(4)->Arg(22);

void enumerate(benchmark::State &state) {
    const VpuGuid id = D3D12::commandId(static_cast<uint32_t>(state.range(0)));
    uint32_t count = 0;
    // Without an array this call just gives the count, so the vector is allocated before the timed
    // loop and refilled in each pass.
    VpuEnumerateMetaCommandParameters(&id, VPU_STAGE_CREATION, &count, nullptr);
    std::vector<VpuMetaCommandParameter> parameters(count);
    for (auto _ : state)
        benchmark::DoNotOptimize(
            VpuEnumerateMetaCommandParameters(&id, VPU_STAGE_CREATION, &count, parameters.data()));
}
BENCHMARK(enumerate)->Arg(4)->Arg(22);

} // namespace
