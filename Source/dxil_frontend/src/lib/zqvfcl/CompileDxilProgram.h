// The compile core: from the program part of a shader container to a kernel's image.
#pragma once

#include "zqvfcl64.h"

// Compiles the program part of a shader container into the result. programSize: of the part in bytes, or 0 to
// rely on the part's own header. False, or a std::exception, if the shader can't be compiled; the result is
// then untouched.
bool CompileDxilProgram(const VPU_PLATFORM_DESC &platform, const void *program, uint32_t programSize,
                        RootSignatureOut *rootSignature, CompileResult *result);

// Names a shader by its bitcode: count little-endian words, at any address.
uint64_t HashBitcodeWords(const void *words, uint32_t count);
