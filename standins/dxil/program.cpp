#include "standins/dxil/program.h"

#include <cstdint>
#include <stdexcept>

#include <llvm/AsmParser/Parser.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/MemoryBuffer.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Support/SourceMgr.h>

namespace dxil {

std::string makeProgramPart(const std::string &bitcode) {
    constexpr uint32_t computeShader = 5;
    constexpr uint32_t magic = 0x4C495844; // "DXIL"
    constexpr uint32_t bitcodeOffset = 16; // counted from the magic
    const auto bitcodeSize = static_cast<uint32_t>(bitcode.size());
    const uint32_t sizeInWords = (24 + bitcodeSize + 3) / 4;
    const uint32_t header[] = {
        computeShader << 16 | 0x60, sizeInWords, magic, 0x100, bitcodeOffset, bitcodeSize};
    std::string program(reinterpret_cast<const char *>(header), sizeof header);
    program += bitcode;
    program.resize(size_t{4} * sizeInWords);
    return program;
}

std::string makeProgramPart(const llvm::Module &shader) {
    std::string bitcode;
    llvm::raw_string_ostream stream(bitcode);
    llvm::WriteBitcodeToFile(shader, stream);
    return makeProgramPart(stream.str());
}

std::unique_ptr<llvm::Module> parseShader(const std::string &text, const std::string &name,
                                          llvm::LLVMContext &context) {
    llvm::SMDiagnostic error;
    std::unique_ptr<llvm::Module> module =
        llvm::parseAssembly(llvm::MemoryBufferRef(text, name), error, context);
    if (!module)
        throw std::runtime_error(name + ":" + std::to_string(error.getLineNo()) + ":" +
                                 std::to_string(error.getColumnNo() + 1) + ": " + error.getMessage().str());
    return module;
}

std::string assembleProgram(const std::string &text) {
    llvm::LLVMContext context;
    return makeProgramPart(*parseShader(text, "shader", context));
}

} // namespace dxil
