// Aligned memory and counted references, and the network that lives by them.
#include "parsed.h"

#include <gtest/gtest.h>

#include "support/cache_aligned.h"
#include "support/reference_counted.h"

namespace {

using nn::qzcore::helper::Reference;

TEST(CacheAligned, WholeLinesAtTheGreaterAlignment) {
    // The third number is the greater of the asked alignment and 64, so 16 gives 64 while 128
    // stays.
    for (const auto [alignment, size, expected] :
         {std::array<size_t, 3>{16, 100, 64}, {128, 64, 128}, {4096, 1, 4096}, {64, 0, 64}}) {
        void *const memory = nn::memory::cache_aligned_alloc(alignment, size);
        ASSERT_NE(memory, nullptr);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(memory) % expected, 0u);
        // The memory must reach to the end of its last line: 100 bytes are written as (100 + 63) /
        // 64 * 64 = 128, and 0 bytes as none.
        std::memset(memory, 1, (size + 63) / 64 * 64);
        nn::memory::cache_aligned_free(memory);
    }
    // Rounding the greatest size up to whole lines would wrap round to zero, so null is expected
    // instead of a tiny block.
    EXPECT_EQ(nn::memory::cache_aligned_alloc(64, ~size_t{0}), nullptr);
    nn::memory::cache_aligned_free(nullptr);
}

struct Counted : nn::qzcore::helper::ReferenceCounted {
    explicit Counted(int &alive) : alive(alive) { alive++; }
    ~Counted() override { alive--; }
    int &alive;
};

TEST(References, TheLastOneDestroys) {
    int alive = 0;
    auto first = Reference<Counted>::create(alive);
    Reference<const Counted> none;
    EXPECT_FALSE(none);
    {
        const Reference<Counted> second = first;
        Reference<Counted> moved = std::move(first);
        moved = second;
        // first was emptied by the move and shares the object again here, which keeps it alive
        // when second and moved go.
        first = moved;
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 1);
    first = Reference<Counted>::create(alive);
    EXPECT_EQ(alive, 1);
    first = {};
    EXPECT_EQ(alive, 0);

    // A new object already counts one reference, so after one add_ref it takes two releases to
    // destroy it.
    const auto *const plain = new Counted(alive);
    plain->add_ref();
    plain->release();
    EXPECT_EQ(alive, 1);
    plain->release();
    EXPECT_EQ(alive, 0);
}

TEST(References, NetworksLieInCacheLines) {
    const Bytes blob = blobOf(minimalNetwork);
    const auto network =
        Reference<const nn::QzCoreNetwork>::create(bp::verify_blob({blob.data(), blob.size(), 2}), 0);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(&*network) % 64, 0u);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(network->dma_tasks_[0].data()) % 64, 0u);
}

} // namespace
