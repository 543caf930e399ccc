// Random shaders, as kernels and on native threads.

#include "random_kernel.h"

#include "dxil_common/Knobs.h"
#include "standins/accelerator/accelerator.h"
#include "standins/driver/loaded_kernel.h"
#include "standins/dxil/program.h"
#include "tests/dxil_frontend/setting.h"

#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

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

constexpr uint32_t threads = randomGroups[0] * randomGroupSize[0] * randomGroupSize[1];

class RandomKernels : public testing::Test {
protected:
    std::unique_ptr<llvm::Module> make(llvm::LLVMContext &context, uint32_t seed) {
        return makeRandomKernel(context, seed, accelerator::addressOf(results.data()));
    }

    void runNative(uint32_t seed) {
        llvm::LLVMContext context;
        std::unique_ptr<llvm::Module> shader = make(context, seed);
        ASSERT_FALSE(llvm::verifyModule(*shader, &llvm::errs()));
        runNativeThreads(*shader, randomGroups, randomGroupSize);
    }

    // Gives the kernel's text too.
    std::string runKernel(uint32_t seed, bool splitBarriers) {
        llvm::LLVMContext context;
        std::unique_ptr<llvm::Module> kernel = make(context, seed);
        compileKernel(*kernel, splitBarriers);
        std::ranges::fill(results, 0xDDDDDDDD);
        accelerator::Accelerator device;
        device.run(loadModule(device.memory(), *kernel), {randomGroups, 2});
        return textOf(*kernel);
    }

    // By way of the library and its tools.
    void runCompiled(uint32_t seed) {
        llvm::LLVMContext context;
        driver::Compiler compiler(3);
        const driver::Kernel kernel = compiler.compile({dxil::makeProgramPart(*make(context, seed)), {}});
        std::ranges::fill(results, 0xDDDDDDDD);
        driver::LoadedKernel(kernel, {}).run(randomGroups, 2);
    }

    accelerator::Memory memory{1 << 20};
    std::span<uint32_t> results = memory.array<uint32_t>(threads * wordsPerThread);
};

class RandomSeed : public RandomKernels, public testing::WithParamInterface<uint32_t> {};

TEST_P(RandomSeed, EqualsNativeThreads) {
    const uint32_t seed = GetParam();
    runNative(seed);
    const Words expected(results.begin(), results.end());
    const Setting maxSpillCost(PlexJit::GlobalKnobs.KNOB_MAX_SPILL_OPT_COST, seed % 4 == 0 ? ~0u : 10);
    for (bool splitBarriers : {false, true}) {
        runKernel(seed, splitBarriers);
        EXPECT_EQ(Words(results.begin(), results.end()), expected) << (splitBarriers ? "split barriers" : "");
    }
    if (seed % 4 != 0) // the tools take longer than all the rest
        return;
    runCompiled(seed);
    EXPECT_EQ(Words(results.begin(), results.end()), expected) << "compiled by the library";
}

// SHAPING_FIRST=1000 SHAPING_KERNELS=5000 runs other seeds and more of them.
INSTANTIATE_TEST_SUITE_P(, RandomSeed,
                         testing::Range(setting("SHAPING_FIRST", 1),
                                        setting("SHAPING_FIRST", 1) + setting("SHAPING_KERNELS", 32)));

TEST_F(RandomKernels, CompileToTheSameTextEveryTime) {
    for (uint32_t seed : {1, 2, 3, 4})
        for (bool splitBarriers : {false, true})
            EXPECT_EQ(runKernel(seed, splitBarriers), runKernel(seed, splitBarriers));
}

} // namespace
