#pragma once

#include <string>

namespace dxil {

// The program part of a shader container, as the Direct3D runtime hands it over: a header and the bitcode.
std::string makeProgramPart(const std::string &bitcode);

// Assembles a shader written as textual IR, with typed pointers, dx.op functions and dx metadata. Throws
// std::runtime_error that names the faulty line.
std::string assembleProgram(const std::string &text);

} // namespace dxil
