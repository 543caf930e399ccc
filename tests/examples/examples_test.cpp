// Every example on every generation of the device, on one core and on several.
#include "examples/references.h"
#include "standins/driver/loaded_kernel.h"

#include <gtest/gtest.h>

namespace {

class Examples : public testing::TestWithParam<uint32_t> {};

TEST_P(Examples, GiveWhatTheirReferencesGive) {
    driver::Compiler compiler(GetParam());
    for (const examples::Example &example : examples::all()) {
        const driver::Shader shader = driver::readShader(EXAMPLES + std::string(example.name) + ".ll");
        const driver::Kernel kernel = compiler.compile(shader);
        std::vector<examples::Words> expected = example.buffers;
        example.reference(expected);
        for (uint32_t cores : {1, 4}) {
            driver::LoadedKernel loaded(kernel, example.buffers);
            loaded.run(example.groups, cores);
            for (size_t i = 0; i < expected.size(); ++i)
                EXPECT_EQ(loaded.buffer(i), expected[i])
                    << example.name << ", " << shader.resources[i].name << ", " << cores << " cores";
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Generation, Examples, testing::Values(2, 3, 4, 5),
                         testing::PrintToStringParamName());

} // namespace
