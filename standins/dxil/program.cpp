#include "standins/dxil/program.h"

#include <cstdint>
#include <stdexcept>

#include <llvm/AsmParser/Parser.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Support/SourceMgr.h>

namespace dxil {

std::string makeProgramPart(const std::string &bitcode) {
    constexpr uint32_t computeShader = 5;
    constexpr uint32_t bitcodeOffset = 16;
    const uint32_t sizeInWords = static_cast<uint32_t>((24 + bitcode.size() + 3) / 4);
    const uint32_t header[] = {
        computeShader << 16 | 0x60,           sizeInWords, 0x4C495844 /* DXIL */, 0x100, bitcodeOffset,
        static_cast<uint32_t>(bitcode.size())};
    std::string program(reinterpret_cast<const char *>(header), sizeof header);
    program += bitcode;
    program.resize(size_t{4} * sizeInWords);
    return program;
}

std::string assembleProgram(const std::string &text) {
    llvm::LLVMContext context;
    llvm::SMDiagnostic error;
    const std::unique_ptr<llvm::Module> module = llvm::parseAssemblyString(text, error, context);
    std::string result;
    llvm::raw_string_ostream stream(result);
    if (!module) {
        error.print("shader", stream, false);
        throw std::runtime_error(stream.str());
    }
    llvm::WriteBitcodeToFile(*module, stream);
    return makeProgramPart(stream.str());
}

} // namespace dxil
