#include "standins/dxil/program.h"

#include <stdexcept>

#include <llvm/AsmParser/Parser.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/MemoryBuffer.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Support/SourceMgr.h>

namespace dxil {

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
