#include "random_kernel.h"

#include "standins/accelerator/accelerator.h"

#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Transforms/Utils/Cloning.h>

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

using Words = std::vector<uint32_t>;

uint32_t setting(const char *name, uint32_t otherwise) {
    const char *text = std::getenv(name);
    return text ? static_cast<uint32_t>(std::strtoul(text, nullptr, 10)) : otherwise;
}

// SHAPING_KERNELS=5000 SHAPING_FIRST=1000 runs other seeds and more of them.
TEST(RandomKernels, EqualNativeThreads) {
    const uint32_t first = setting("SHAPING_FIRST", 1);
    const uint32_t count = setting("SHAPING_KERNELS", 40);
    constexpr uint32_t threads = randomGroups[0] * randomGroupSize[0] * randomGroupSize[1];
    accelerator::Memory memory(1 << 20);
    const std::span<uint32_t> results = memory.array<uint32_t>(threads * wordsPerThread);
    for (uint32_t seed = first; seed < first + count && !HasFailure(); ++seed) {
        llvm::LLVMContext context;
        std::unique_ptr<llvm::Module> shader =
            makeRandomKernel(context, seed, accelerator::addressOf(results.data()));
        ASSERT_FALSE(llvm::verifyModule(*shader, &llvm::errs())) << "seed " << seed;
        runNativeThreads(*shader, randomGroups, randomGroupSize);
        const Words expected(results.begin(), results.end());
        for (bool splitBarriers : {false, true}) {
            std::unique_ptr<llvm::Module> kernel = llvm::CloneModule(*shader);
            compileKernel(*kernel, splitBarriers);
            std::ranges::fill(results, 0xDDDDDDDD);
            accelerator::Accelerator device;
            device.run(loadModule(device.memory(), *kernel), {randomGroups, 2});
            EXPECT_EQ(Words(results.begin(), results.end()), expected)
                << "seed " << seed << (splitBarriers ? ", split barriers" : "");
        }
    }
}

} // namespace
