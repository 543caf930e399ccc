#include "zqvfcl/CompileDxilProgram.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/DumpDirectories.h"
#include "platform/stack.h"
#include "Source/common/word_hash.h"
#include "zqvfcl/ToolPipeline.h"

#include <cstring>
#include <optional>

namespace {

// The head of a program part. The bitcode's offset counts from the magic.
struct ProgramHeader {
    uint32_t programVersion;
    uint32_t sizeInWords;
    char magic[4];
    uint32_t dxilVersion;
    uint32_t bitcodeOffset;
    uint32_t bitcodeSize;
};
static_assert(sizeof(ProgramHeader) == 24);

std::optional<llvm::StringRef> findBitcode(const void *program, uint32_t programSize) {
    if (programSize != 0 && programSize < sizeof(ProgramHeader))
        return std::nullopt;
    ProgramHeader header;
    std::memcpy(&header, program, sizeof header);
    if (std::memcmp(header.magic, "DXIL", 4) != 0)
        return std::nullopt;
    const uint64_t partSize = uint64_t{4} * header.sizeInWords;
    const uint64_t start = offsetof(ProgramHeader, magic) + uint64_t{header.bitcodeOffset};
    if ((programSize != 0 && programSize < partSize) || start + header.bitcodeSize > partSize)
        return std::nullopt;
    return llvm::StringRef(static_cast<const char *>(program) + start, header.bitcodeSize);
}

// The folder for the dumps of whole shaders, which exists only while dumping is on.
std::filesystem::path makeBuildFolder() {
    const bool isDumping = PlexJit::compilerOptions.shaderDumpEnable;
    std::filesystem::path folder = GetProcessDumpDir(isDumping) / "orva_compile_build";
    if (isDumping)
        std::filesystem::create_directory(folder);
    return folder;
}

// LLVM, here and in the tools, follows chains of instructions by recursion. The host's threads may have 1 MiB
// of stack, which a chain of two thousand uses up: it takes up to 1.5 kB for each, and each has 3 bytes or
// more of bitcode.
size_t stackSizeFor(llvm::StringRef bitcode) {
    return (size_t{8} << 20) + 1024 * bitcode.size();
}

} // namespace

uint64_t HashBitcodeWords(const void *words, uint32_t count) {
    return hashWords(words, count);
}

bool CompileDxilProgram(const VPU_PLATFORM_DESC &platform, const void *program, uint32_t programSize,
                        RootSignatureOut *rootSignature, CompileResult *result) {
    const std::optional<llvm::StringRef> bitcode = findBitcode(program, programSize);
    if (!bitcode)
        return false;
    const uint64_t hash = HashBitcodeWords(bitcode->data(), static_cast<uint32_t>(bitcode->size() / 4));
    const std::filesystem::path dumpBase = makeBuildFolder() / ("shader_" + std::to_string(hash));

    PipelineOutput output;
    bool isDone = false;
    platform::callOnStack(stackSizeFor(*bitcode), [&] {
        isDone = RunToolPipeline(platform, dumpBase.string(), *bitcode, rootSignature, output);
    });
    if (!isDone)
        return false;

    uint8_t *image = new uint8_t[output.image.size()];
    std::memcpy(image, output.image.data(), output.image.size());
    result->dynDataSize = output.dynDataSize;
    result->stackSize = output.stackSize;
    result->imageSize = static_cast<uint32_t>(output.image.size());
    result->image = image;
    result->dynTextOffset = output.dynTextOffset;
    result->dynDataOffset = output.dynDataOffset;
    return true;
}
