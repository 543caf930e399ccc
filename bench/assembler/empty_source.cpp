// What the compiler pays for every shader: a call of the assembler with next to nothing to assemble.
#include "assembler/include/orva_asm.h"

#include <benchmark/benchmark.h>

namespace {

void emptySource(benchmark::State &state) {
    const char *const arguments[] = {"orvaAsm", "-noFinalSlotCompression", "-cv:6540xx", "-noSPrefixing",
                                     "-nowarn:20"};
    const char *object, *log;
    uint64_t objectSize, logSize;
    for (auto _ : state) {
        if (process(5, arguments, "", 0, &object, &objectSize, &log, &logSize) != 0)
            state.SkipWithError("assembling failed");
        freeResults();
    }
}
BENCHMARK(emptySource)->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
