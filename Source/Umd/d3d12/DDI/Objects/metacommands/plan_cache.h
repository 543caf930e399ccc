// Plans are expensive to make, so the runtime keeps them for us, under a key that holds everything a plan
// depends on.
#pragma once

#include "Source/Umd/d3d12/DDI/Objects/metacommands/metacommand.h"

#include <span>

namespace D3D12 {

// Catalog index, creation structure and the hash of both, without gaps.
class metacommand_cache_key {
public:
    // A creation block that is shorter than the kind's is continued with zeros.
    metacommand_cache_key(uint32_t catalogIndex, std::span<const std::byte> creation);

    std::span<const std::byte> bytes() const { return {storage_ + IndexAt, size_}; }
    // The creation structure as the metacommand compiler takes it: one zero byte for a kind that has none.
    std::span<const std::byte> creation() const;

private:
    static constexpr size_t IndexAt = 4; // puts the creation structure on a multiple of 8

    alignas(8) std::byte storage_[IndexAt + 4 + largestCreationSize + 8];
    size_t size_;
    size_t creationSize_;
};

// Fills the metacommand's plan from the cache; 0 if it was there.
int32_t find_cached_plan(metacommand &command, const metacommand_cache_key &key);
void store_plan(const metacommand &command, const metacommand_cache_key &key);

} // namespace D3D12
