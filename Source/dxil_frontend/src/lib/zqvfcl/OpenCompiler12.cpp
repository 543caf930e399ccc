// The library's export and the entries that it hands out. No exception crosses them.

#include "zqvfcl64.h"

#include "dxil_common/Knobs.h"
#include "dxil_common/ProcessRootSignature.h"
#include "platform/process.h"
#include "zqvfcl/CompileDxilProgram.h"
#include "zqvfcl/LlvmStage.h"

#include <cfenv>
#include <cstdio>
#include <new>

static_assert(sizeof(VPU_PLATFORM_DESC) == 20 && sizeof(CompileResult) == 48 &&
              sizeof(RootSignatureOut) == 24);
static_assert(sizeof(CompilerInterface12) == 88 && offsetof(CompilerInterface12, CreateCompiler) == 24);
static_assert(offsetof(CompileResult, image) == 32 && offsetof(CompileResult, dynDataOffset) == 44);

namespace {

struct CompilerInstance {
    uint32_t reserved;
    VPU_PLATFORM_DESC platform;
};

// What the library sets up while it loads and gives back while it is unloaded. LLVM serves every compile of
// the process, so no single compiler may shut it down.
struct LibraryLife {
    LibraryLife() {
        try {
            PlexJit::InitGlobalKnobs(PlexJit::GlobalKnobs);
        } catch (const std::exception &) {
            // The knobs that weren't reached keep their defaults.
        }
        InstallLlvmErrorHandlers();
    }
    ~LibraryLife() { ShutDownLlvm(); }
} const libraryLife;

// The host may round in its own way, or get a signal when it divides by zero. LLVM, which computes constants
// as it finds them, shall do neither.
class UsualArithmetic {
public:
    UsualArithmetic() {
        std::fegetenv(&hosts_);
        std::fesetenv(FE_DFL_ENV);
    }
    UsualArithmetic(const UsualArithmetic &) = delete;
    UsualArithmetic &operator=(const UsualArithmetic &) = delete;
    ~UsualArithmetic() { std::fesetenv(&hosts_); }

private:
    std::fenv_t hosts_;
};

// The border that no exception crosses: one gives its message and a false result.
template <typename Work>
bool guarded(Work work) {
    const platform::CancellationHold hostCancelsLater;
    const UsualArithmetic arithmetic;
    const platform::PipeSignalHold reportsMayGoNowhere;
    try {
        return work();
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what()); // std::cerr is the host's, which can make it throw
    } catch (...) {
    }
    return false;
}

bool createCompiler(const VPU_PLATFORM_DESC *platform, void **handle) {
    *handle = new (std::nothrow) CompilerInstance{0, *platform};
    return *handle != nullptr;
}

void destroyCompiler(void **handle) {
    delete static_cast<CompilerInstance *>(*handle);
    *handle = nullptr;
}

bool compileShader(void **handle, const void *program, uint32_t programSize, CompileResult *result,
                   RootSignatureOut *rootSignature) {
    if (!*handle)
        return false;
    const VPU_PLATFORM_DESC platform = static_cast<const CompilerInstance *>(*handle)->platform;
    if (!guarded([&] { return CompileDxilProgram(platform, program, programSize, rootSignature, result); }))
        return false;
    result->words[0] = 0;
    result->words[1] = result->words[2] = result->words[3] = 1;
    return true;
}

void freeCompileResult(CompileResult *result) {
    if (!result->image)
        return;
    delete[] result->image;
    result->image = nullptr;
    result->imageSize = 0;
    result->dynTextOffset = 0;
}

bool copyCompileResult(void *, const CompileResult *source, CompileResult *destination) {
    *destination = *source;
    return true;
}

void emptyEntry() {}

bool createRootSignature(const D3D12DDIARG_CREATE_ROOT_SIGNATURE *argument, RootSignatureOut *rootSignature) {
    return guarded([&] { return CreateRootSignature(argument, rootSignature); });
}

void destroyRootSignature(RootSignatureOut *rootSignature) {
    DestroyRootSignature(rootSignature);
}

} // namespace

__attribute__((visibility("default"))) void OpenCompiler12(CompilerInterface12 *block) {
    if (!block)
        return;
    block->CreateCompiler = createCompiler;
    block->DestroyCompiler = destroyCompiler;
    block->CompileShader = compileShader;
    block->FreeCompileResult = freeCompileResult;
    block->CopyCompileResult = copyCompileResult;
    block->EmptyEntry = emptyEntry;
    block->CreateRootSignature = createRootSignature;
    block->DestroyRootSignature = destroyRootSignature;
}
