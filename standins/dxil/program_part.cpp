// Apart from program.cpp, so that whoever has bitcode already can build this without LLVM.

#include "standins/dxil/program.h"

#include <cstdint>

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

} // namespace dxil
