// The functions that the library exports; the tool calls the first of them too.
#include "assembler/include/orva_asm.h"

#include "assembler/driver/result_buffers.h"
#include "assembler/driver/run.h"

#include <sstream>

// Keeps a function visible to the loader even where a build hides symbols by default; a host looks
// both up by name.
#define EXPORTED __attribute__((visibility("default")))

EXPORTED int32_t process(int32_t argc, const char *const *argv, const char *inText, uint32_t inLen,
                         const char **outData, uint64_t *outSize, const char **logData,
                         uint64_t *logSize) try {
    std::span<const char *const> arguments;
    // An argc of 3 leaves argv[1] and argv[2]; an argc of 0 or 1 leaves the span empty.
    if (argc > 1)
        arguments = {argv + 1, static_cast<size_t>(argc - 1)};
    if (logData == nullptr) {
        Log::LogContext console;
        return runAssembler(console, arguments, inText, inLen, outData, outSize);
    }
    std::ostringstream stream;
    Log::LogContext log(stream);
    const int32_t result = runAssembler(log, arguments, inText, inLen, outData, outSize);
    std::string lines = std::move(stream).str();
    // Has to come before the move, which gives the text away.
    const uint64_t size = lines.size();
    *logData = storeResultBuffer(std::move(lines));
    *logSize = size;
    return result;
} catch (...) {
    // No exception may cross into a C caller.
    return 1;
}

EXPORTED void freeResults(void) {
    clearResultBuffers();
}
