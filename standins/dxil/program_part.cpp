#include "standins/dxil/program.h"

#include <cstdint>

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

} // namespace dxil
