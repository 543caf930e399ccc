#include "native_threads.h"
#include "random_kernel.h"
#include "shape.h"

#include "dxil_common/CompilerOptions.h"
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

std::string textOf(const llvm::Module &module) {
    std::string text;
    llvm::raw_string_ostream(text) << module;
    return text;
}

// SHAPING_KERNELS=5000 SHAPING_FIRST=1000 runs other seeds and more of them.
TEST(RandomKernels, EqualNativeThreads) {
    const uint32_t first = setting("SHAPING_FIRST", 1);
    const uint32_t count = setting("SHAPING_KERNELS", 40);
    constexpr uint32_t words = 3 * 8 * wordsPerThread;
    accelerator::Memory shared(1 << 20);
    const std::span<uint32_t> results = shared.array<uint32_t>(words);
    for (uint32_t seed = first; seed < first + count; ++seed) {
        llvm::LLVMContext context;
        std::unique_ptr<llvm::Module> kernel =
            makeRandomKernel(context, seed, accelerator::addressOf(results.data()));
        ASSERT_FALSE(llvm::verifyModule(*kernel, &llvm::errs())) << seed;
        const auto run = [&](auto how) {
            std::ranges::fill(results, 0xDDDDDDDD);
            how();
            return Words(results.begin(), results.end());
        };
        const Words expected = run([&] { runNativeThreads(*kernel, {3, 1, 1}, {4, 2, 1}); });
        for (bool split : {false, true}) {
            PlexJit::compilerOptions.useSplitBarriers = split;
            std::unique_ptr<llvm::Module> shaped = llvm::CloneModule(*kernel);
            shapeKernel(*shaped);
            ASSERT_FALSE(llvm::verifyModule(*shaped, &llvm::errs())) << seed << "\n" << textOf(*kernel);
            accelerator::Accelerator device;
            const Words got = run([&] { device.run(loadModule(device.memory(), *shaped), {{3, 1, 1}, 2}); });
            EXPECT_EQ(got, expected) << "seed " << seed << (split ? ", split barriers" : "");
        }
        PlexJit::compilerOptions.useSplitBarriers = false;
        if (HasFailure())
            break;
    }
}

} // namespace
