// Makes shaders as applications bring them out of text.
#pragma once

#include <memory>
#include <string>

namespace llvm {
class LLVMContext;
class Module;
} // namespace llvm

namespace dxil {

// The program part of a shader container, as the Direct3D runtime hands it over: a header and the bitcode.
std::string makeProgramPart(const std::string &bitcode);
std::string makeProgramPart(const llvm::Module &shader);

// Reads a shader written as textual IR, with typed pointers, dx.op functions and dx metadata. Throws
// std::runtime_error with the place of the fault, which begins with the text's name.
std::unique_ptr<llvm::Module> parseShader(const std::string &text, const std::string &name,
                                          llvm::LLVMContext &context);

// Both steps in one.
std::string assembleProgram(const std::string &text);

} // namespace dxil
