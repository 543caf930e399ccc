/*
 * Builds the key of a metacommand's plan, and uses it to fetch the plan from the runtime's cache
 * or to hand a new one over. Both directions do nothing unless the generation has the matching
 * function and caching is enabled, a question that is asked again on each call.
 */
#include "Source/Umd/d3d12/DDI/Objects/metacommands/plan_cache.h"

#include "Source/common/word_hash.h"
#include "Source/Umd/d3d12/exception.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace D3D12 {
namespace {

// A cacheControl of 1 wins over the environment. An unset variable allows caching, but one set to
// an empty text doesn't.
bool dynamic_caching_enabled(const Generation &generation) {
    if (generation.cacheControl == 1)
        return false;
    const char *setting = std::getenv("VPU_DYNAMIC_CACHING");
    return !setting || !std::strcmp(setting, "1");
}

} // namespace

// catalogIndex has to be valid for metacommandKinds(). Bytes beyond the kind's size are dropped. A
// structure of 540 bytes gives 4 + 540 + 8 = 552 bytes of key, with the hash at 544.
metacommand_cache_key::metacommand_cache_key(uint32_t catalogIndex, std::span<const std::byte> creation) {
    const size_t expected = metacommandKinds()[catalogIndex].creationSize;
    const size_t given = std::min(creation.size(), expected);
    // The dependency-graph nodes have no creation structure; four zero bytes stand in its place.
    const size_t length = std::max<size_t>(expected, 4);
    std::byte *at = storage_ + IndexAt;
    std::memcpy(at, &catalogIndex, 4);
    std::ranges::copy(creation.first(given), at + 4);
    // Equal creations must give equal bytes, so the rest is cleared before hashing.
    std::memset(at + 4 + given, 0, length - given);
    const uint64_t hash = hashWords(at, (4 + length) / 4);
    std::memcpy(at + 4 + length, &hash, 8);
    size_ = 4 + length + 8;
    creationSize_ = std::max<size_t>(expected, 1);
}

// Skips the index and leaves out the hash.
std::span<const std::byte> metacommand_cache_key::creation() const {
    return bytes().subspan(4, creationSize_);
}

int32_t find_cached_plan(metacommand &command, const metacommand_cache_key &key) {
    const VpuFindPlan find = command.device.generation.findPlan;
    if (!find || !dynamic_caching_enabled(command.device.generation))
        return TORVEN::DXGI_ERROR_NOT_FOUND;

    // Most plans fit, so that one call is enough.
    uint64_t size = 4096;
    // Reads and updates size: after DXGI_ERROR_MORE_DATA it holds the size needed, so a plan of
    // 6000 bytes fits on the second call. There is no third.
    auto ask = [&] {
        command.plan.resize(size);
        return find(command.device.callbacks.RuntimeDevice, 0, 0, key.bytes().data(), key.bytes().size(),
                    command.plan.data(), &size);
    };
    int32_t result = ask();
    if (result == TORVEN::DXGI_ERROR_MORE_DATA)
        result = ask();
    if (result == TORVEN::S_OK && !size)
        result = TORVEN::DXGI_ERROR_NOT_FOUND;
    // What a failed search left in the buffer is no plan.
    if (result != TORVEN::S_OK)
        command.plan.clear();
    return result;
}

// Leaving out empty plans agrees with find_cached_plan, which takes a size of zero as not found.
void store_plan(const metacommand &command, const metacommand_cache_key &key) {
    const VpuStorePlan store = command.device.generation.storePlan;
    if (store && !command.plan.empty() && dynamic_caching_enabled(command.device.generation))
        store(command.device.callbacks.RuntimeDevice, 0, 0, key.bytes().data(), key.bytes().size(),
              command.plan.data(), command.plan.size());
}

} // namespace D3D12
