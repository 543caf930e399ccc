// The whole road of one shader: the compiler with all its tools, and the kernel on one core of the
// accelerator. Beside it stands the same reduction in OpenCL, where that is installed.

#include "examples/references.h"
#include "standins/driver/loaded_kernel.h"

#include <benchmark/benchmark.h>

namespace {

constexpr uint32_t groups = 1 << 14;
constexpr uint32_t threads = groups * 64;

void compile(benchmark::State &state) {
    const driver::Shader shader = driver::readShader(EXAMPLES "reduction.ll");
    driver::Compiler compiler(3);
    for (auto _ : state)
        benchmark::DoNotOptimize(compiler.compile(shader));
}
BENCHMARK(compile)->Name("road/Compile")->Unit(benchmark::kMillisecond)->UseRealTime();

void run(benchmark::State &state) {
    const driver::Kernel kernel = driver::Compiler(3).compile(driver::readShader(EXAMPLES "reduction.ll"));
    driver::LoadedKernel loaded(kernel, {driver::Words(threads), driver::Words(groups)});
    for (auto _ : state)
        loaded.run({groups, 1, 1}, 1);
    state.SetItemsProcessed(state.iterations() * threads);
}
BENCHMARK(run)->Name("road/Run")->Unit(benchmark::kMillisecond);

} // namespace
