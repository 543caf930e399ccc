/*
 * Rounds the configured stack size up to a multiple of 1024, so 1025 gives 2048.
 */
#include "dxil_common/Payload.h"

#include "dxil_common/CompilerOptions.h"

#include <llvm/Support/MathExtras.h>

uint32_t GetShaderStackSize() {
    const uint32_t size = PlexJit::compilerOptions.shaderStackSize;
    return size < 2 ? 1024 : static_cast<uint32_t>(llvm::alignTo(size, 1024));
}
