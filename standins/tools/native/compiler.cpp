// Stands in for the VEXLA compiler: makes machine code of this machine out of a lowered module.
#include "standins/codegen/codegen.h"
#include "standins/codegen/core_operations.h"
#include "standins/tools/native/assembly.h"
#include "standins/tools/native/context.h"
#include "standins/tools/native/llvm_life.h"
#include "standins/tools/native/results.h"

#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/IR/Module.h>

namespace {

const native::LlvmLife llvmLife;
native::Results results;

std::string compile(llvm::StringRef bitcode) {
    native::Context context;
    llvm::Expected<std::unique_ptr<llvm::Module>> module =
        llvm::parseBitcodeFile(llvm::MemoryBufferRef(bitcode, "shader"), context);
    if (!module)
        throw std::runtime_error(llvm::toString(module.takeError()));
    codegen::defineCoreOperations(**module);
    const std::string object = codegen::compileToObject(**module);
    context.check();
    return native::writeAssembly(object);
}

void give(const std::string &result, char **data, size_t *size) {
    *data = const_cast<char *>(result.data());
    *size = result.size();
}

} // namespace

// A main of eight arguments isn't valid C++, so the name is given to the assembler alone.
TOOL_EXPORT int compileShader(int argc, const char **argv, const char *input, size_t inputLength,
                              char **output, size_t *outputSize, char **log, size_t *logSize) __asm__("main");

int compileShader(int, const char **, const char *input, size_t inputLength, char **output,
                  size_t *outputSize, char **log, size_t *logSize) {
    try {
        give(results.keep(compile({input, inputLength})), output, outputSize);
        return 0;
    } catch (const std::exception &error) {
        give(results.keep(std::string("error: ") + error.what() + "\n"), log, logSize);
        return 1;
    }
}

TOOL_EXPORT void freeResults() {
    results.release();
}
