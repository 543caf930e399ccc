// What ./run starts. Compiles the example shaders and runs them beside their references, or compiles and runs
// a shader from a file.

#include "examples/references.h"
#include "platform/process.h"
#include "standins/driver/loaded_kernel.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdio>
#include <numeric>
#include <stdexcept>

namespace {

constexpr uint32_t generation = 3;

// Puts the shader's name in front of the compiler's message, since main prints nothing but the
// message.
driver::Kernel compile(driver::Compiler &compiler, const driver::Shader &shader, const std::string &name) {
    try {
        return compiler.compile(shader);
    } catch (const std::exception &error) {
        throw std::runtime_error(name + " can't be compiled: " + error.what());
    }
}

double milliseconds(std::chrono::steady_clock::duration time) {
    return std::chrono::duration<double, std::milli>(time).count();
}

// Compiles one example, runs it on four cores and prints its row of the table. The return value
// says whether all buffers came out as in the reference.
bool runExample(driver::Compiler &compiler, const examples::Example &example) {
    constexpr uint32_t cores = 4;
    using Clock = std::chrono::steady_clock;
    const driver::Shader shader = driver::readShader(EXAMPLES + std::string(example.name) + ".ll");

    const Clock::time_point start = Clock::now();
    const driver::Kernel kernel = compile(compiler, shader, example.name);
    const Clock::time_point compiled = Clock::now();
    // Loading lies between the two measured spans, so it counts neither as compiling nor as
    // running.
    driver::LoadedKernel loaded(kernel, example.buffers);
    const Clock::time_point ready = Clock::now();
    loaded.run(example.groups, cores);
    const Clock::time_point end = Clock::now();

    // The reference works on its own copy of the same input. All buffers are compared word for
    // word, so a shader that changes one of its inputs is wrong too.
    std::vector<examples::Words> expected = example.buffers;
    example.reference(expected);
    bool isRight = true;
    for (size_t i = 0; i < expected.size(); ++i)
        isRight &= loaded.buffer(i) == expected[i];
    std::printf("%-16s %7zu B %7u B %8.0f ms %8.2f ms   %s\n", example.name, kernel.image.size(),
                kernel.stackSize, milliseconds(compiled - start), milliseconds(end - ready),
                isRight ? "as in C++" : "WRONG");
    return isRight;
}

bool runExamples() {
    // The widths match the rows of runExample: 7 characters and " B" make 9, 8 characters and "
    // ms" make 11.
    std::printf("%-16s %9s %9s %11s %11s   %s\n", "shader", "kernel", "stack", "to compile", "to run",
                "results");
    driver::Compiler compiler(generation);
    // The &= below doesn't stop at the first failure, so the later examples still get their rows.
    bool isRight = true;
    for (const examples::Example &example : examples::all())
        isRight &= runExample(compiler, example);
    return isRight;
}

// 0, 1, 2, ..., as the shader's accesses take them.
driver::Words countingWords(bool areFloats) {
    // 64 KiB, which is 16384 words; whole numbers up to 16383 are exact as floats.
    driver::Words words((64 << 10) / sizeof(uint32_t));
    std::iota(words.begin(), words.end(), 0u);
    if (areFloats)
        for (uint32_t &word : words)
            word = std::bit_cast<uint32_t>(static_cast<float>(word));
    return words;
}

void printStart(const driver::Resource &resource, const driver::Words &words) {
    std::printf("%s %s:", resource.registerName().c_str(), resource.name.c_str());
    // The words are raw bits; holdsFloats decides how to read them, just as it decided how
    // countingWords filled them.
    for (size_t i = 0; i < 16; ++i)
        if (resource.holdsFloats)
            std::printf(" %g", std::bit_cast<float>(words[i]));
        else
            std::printf(" %u", words[i]);
    std::printf("\n");
}

void runFile(const std::string &path) {
    const driver::Shader shader = driver::readShader(path);
    driver::Compiler compiler(generation);
    const driver::Kernel kernel = compile(compiler, shader, path);
    // One buffer for each resource, in the same order, so that an index serves both lists below.
    std::vector<driver::Words> buffers;
    for (const driver::Resource &resource : shader.resources)
        buffers.push_back(countingWords(resource.holdsFloats));
    driver::LoadedKernel loaded(kernel, buffers);
    // Set only now, so that a crash while compiling or loading isn't put down to the shader.
    platform::setCrashText("The shader crashed. Likely causes: an index far outside an array, a group-shared "
                           "array that is too small, a barrier that some threads don't reach.\n");
    loaded.run({1, 1, 1}, 1);
    const auto isWritten = [](const driver::Resource &resource) {
        return resource.kind == driver::Resource::Kind::write;
    };
    // Without this line such a run would end with no output at all.
    if (std::ranges::none_of(shader.resources, isWritten))
        std::puts("The shader ran, but it has no buffer to write to.");
    for (size_t i = 0; i < buffers.size(); ++i)
        if (isWritten(shader.resources[i]))
            printStart(shader.resources[i], loaded.buffer(i));
}

} // namespace

// Returns 0 after success, 1 if a result is wrong or an exception arrives here, and 2 for wrong
// usage.
int main(int count, char **arguments) {
    try {
        // A file whose name starts with a dash has to be given as ./-name.
        if (count > 2 || (count == 2 && arguments[1][0] == '-')) {
            std::fputs("usage: ./run         compiles and runs the examples\n"
                       "       ./run FILE    compiles and runs a shader of your own\n",
                       stderr);
            return 2;
        }
        if (count == 1)
            return runExamples() ? 0 : 1;
        runFile(arguments[1]);
        return 0;
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
