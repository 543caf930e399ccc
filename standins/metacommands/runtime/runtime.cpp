#include "standins/metacommands/runtime/runtime.h"

#include <cstring>

namespace standins {
namespace {

constexpr int32_t moreData = static_cast<int32_t>(0x887A0003);
constexpr int32_t notFound = static_cast<int32_t>(0x887A0002);

Runtime::Bytes copy(const void *data, uint64_t size) {
    const auto *bytes = static_cast<const std::byte *>(data);
    return {bytes, bytes + size};
}

int32_t lock(void *runtime, uint64_t handle, void **base) {
    auto &self = *static_cast<Runtime *>(runtime);
    if (!self.locksLeft)
        return Runtime::lockFailure;
    --self.locksLeft;
    ++self.openMappings;
    *base = self.memory(handle);
    return 0;
}

void unlock(void *runtime, uint64_t) {
    --static_cast<Runtime *>(runtime)->openMappings;
}

int32_t openBuffer(VpuCommandList *list, uint32_t engineMask) {
    auto &self = *static_cast<CommandList *>(list);
    if (self.openAnswer)
        return self.openAnswer;
    ++self.buffers;
    list->HasBuffer = 1;
    list->EngineMask = engineMask;
    return 0;
}

} // namespace

VpuDeviceCallbacks Runtime::callbacks() {
    return {this, lock, unlock};
}

int32_t Runtime::findPlan(void *runtime, uint64_t, uint64_t, const void *key, uint64_t keySize, void *value,
                          uint64_t *valueSize) {
    auto &self = *static_cast<Runtime *>(runtime);
    ++self.finds;
    if (self.findAnswer)
        return self.findAnswer;
    auto found = self.cache.find(copy(key, keySize));
    if (found == self.cache.end())
        return notFound;
    const uint64_t capacity = *valueSize;
    *valueSize = found->second.size();
    if (capacity < *valueSize)
        return moreData;
    std::memcpy(value, found->second.data(), found->second.size());
    return 0;
}

int32_t Runtime::storePlan(void *runtime, uint64_t, uint64_t, const void *key, uint64_t keySize,
                           const void *value, uint64_t valueSize) {
    auto &self = *static_cast<Runtime *>(runtime);
    ++self.stores;
    self.cache[copy(key, keySize)] = copy(value, valueSize);
    return 0;
}

VpuAllocation Runtime::allocate(uint64_t gpuBase, uint64_t size, uint32_t kind) {
    memory_[gpuBase] = std::make_unique<std::byte[]>(size);
    return {gpuBase, gpuBase, 0, size, kind};
}

CommandList::CommandList(VpuDevice *device) : VpuCommandList{device, &composer, 0, 0, openBuffer} {}

} // namespace standins
