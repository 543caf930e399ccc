// The graphics runtime as a metacommand sees it: a cache of byte strings, memory that can be mapped, command
// lists.
#pragma once

#include "Source/Umd/d3d12/include/zqv12umd64.h"
#include "standins/metacommands/composer.h"

#include <cstddef>
#include <map>
#include <memory>
#include <vector>

namespace standins {

class Runtime {
public:
    using Bytes = std::vector<std::byte>;

    VpuDeviceCallbacks callbacks();
    static int32_t findPlan(void *runtime, uint64_t, uint64_t, const void *key, uint64_t keySize, void *value,
                            uint64_t *valueSize);
    static int32_t storePlan(void *runtime, uint64_t, uint64_t, const void *key, uint64_t keySize,
                             const void *value, uint64_t valueSize);

    // New memory that only Lock makes reachable. Its handle is its GPU base.
    VpuAllocation allocate(uint64_t gpuBase, uint64_t size, uint32_t kind = 2);
    // The memory itself, for the test to fill and compare.
    std::byte *memory(uint64_t handle) { return memory_.at(handle).get(); }

    std::map<Bytes, Bytes> cache;
    int finds = 0, stores = 0;
    int32_t findAnswer = 0; // of every search, unless 0
    int openMappings = 0;
    int locksLeft = 1000; // then Lock answers lockFailure
    static constexpr int32_t lockFailure = -5;

private:
    std::map<uint64_t, std::unique_ptr<std::byte[]>> memory_;
};

// A command list that records into memory and counts the buffers opened.
struct CommandList : VpuCommandList {
    explicit CommandList(VpuDevice *device);

    ComposerRecords composer;
    int buffers = 0;
    int32_t openAnswer = 0;
};

} // namespace standins
