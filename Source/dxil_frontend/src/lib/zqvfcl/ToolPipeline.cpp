/*
 * Takes one shader through the stages and fills in the output record. The stage record is shared
 * by them: its input is a view that is moved to each new result, while the results themselves are
 * locals that live until the pipeline returns. A stage that fails ends the compile, except for the
 * vectoriser, whose failure leaves the input where it was. At the end the driver's two sections
 * are looked up in the linked image.
 */
#include "zqvfcl/ToolPipeline.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Payload.h"
#include "zqvfcl/ElfImage.h"
#include "zqvfcl/ToolArguments.h"

namespace {

// A vectoriser that fails costs the compile nothing but its speed.
bool tryToVectorise(PipelineStage &stage, StageOutput &output) {
    if (!stage.spreel)
        return false;
    try {
        return RunSpreelStage(stage, output);
    } catch (const std::exception &) {
        return false;
    }
}

// The section as the driver needs it: with all of its bytes in the image.
const ElfSectionHeader *findLoadedSection(const char *name, const ElfImage &image, size_t imageSize) {
    const ElfSectionHeader *section = FindElfSection(name, image);
    // The sum is made in 64 bits because two 32-bit values could wrap: 0xFFFFFFF0 + 0x20 is
    // 0x100000010 and is refused, where 32 bits would give 0x10. A section that ends exactly with
    // the image passes.
    if (section && uint64_t{section->fileOffset} + section->size > imageSize)
        return nullptr;
    return section;
}

bool locateSections(PipelineOutput &out) {
    const std::unique_ptr<const ElfImage> image = OpenElfImage(out.image.data(), out.image.size());
    if (!image)
        return false;
    const ElfSectionHeader *data = findLoadedSection(".dyn.data", *image, out.image.size());
    if (!data)
        return false;
    const ElfSectionHeader *text = findLoadedSection(".dyn.text", *image, out.image.size());
    if (!text)
        return false;
    // Written once both sections are found, so a failed search leaves these fields as they were.
    out.dynDataSize = data->size;
    out.dynDataOffset = data->fileOffset;
    out.dynTextOffset = text->fileOffset;
    return true;
}

// The bytes have to stay until the stage has run.
void SetStageInput(PipelineStage &stage, const StageOutput &bytes) {
    stage.input = llvm::StringRef(bytes.data(), bytes.size());
}

} // namespace

bool RunToolPipeline(const VPU_PLATFORM_DESC &platform, const std::string &dumpBase, llvm::StringRef input,
                     RootSignatureOut *rootSignature, PipelineOutput &out) {
    PipelineStage stage{dumpBase, platform, OrvaToolsArch(platform), PlexJit::compilerOptions.enableSpreel,
                        input};
    if (stage.arch.empty())
        return false;

    StageOutput prepared;
    if (!RunPrepareStage(stage, prepared))
        return false;
    SetStageInput(stage, prepared);

    // Has a buffer of its own, because the prepared module must stay whole in case the vectoriser
    // fails halfway.
    StageOutput vectorised;
    if (tryToVectorise(stage, vectorised))
        SetStageInput(stage, vectorised);

    StageOutput lowered;
    // Set by the lowering stage but not needed until the second link, so it is kept across the
    // stages between.
    std::string entryName;
    if (!RunLowerStage(stage, lowered, rootSignature, entryName))
        return false;
    SetStageInput(stage, lowered);

    StageOutput assembly;
    if (!RunOrvaCompileStage(stage, assembly))
        return false;
    SetStageInput(stage, assembly);

    StageOutput object;
    if (!RunOrvaAsmStage(stage, object))
        return false;
    SetStageInput(stage, object);

    StageOutput linked;
    if (!RunFirstLinkStage(stage, linked))
        return false;
    SetStageInput(stage, linked);

    // The order matters: the sections are looked up in the image that the link has just written.
    if (!RunSecondLinkStage(stage, out.image, entryName) || !locateSections(out))
        return false;
    out.stackSize = GetShaderStackSize();
    return true;
}
