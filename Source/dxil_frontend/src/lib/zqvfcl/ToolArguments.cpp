/*
 * Builds the argument lists that the pipeline's stages hand to the outside compiler, assembler and
 * linker. The architecture name is worked out once from the product family and then put into both
 * the compile and the assemble list, so that the two tools agree on the target. Each list starts
 * with a library name in the place of argv[0]. The shared compiler options affect the compile list
 * alone; the others are fixed but for the architecture or the entry name.
 */
#include "zqvfcl/ToolArguments.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/ReportAssert.h"

std::string OrvaToolsArch(const VPU_PLATFORM_DESC &platform) {
    switch (platform.productFamily) {
    case 2:
        return "6130xx";
    case 3:
        return "6540xx";
    case 4:
        return "8130xx";
    case 5:
        return "9250xx";
    }
    FailAssert("", "Source/dxil_frontend/src/lib/zqvfcl/OrvaToolsCompilePipeline", 349, "OrvaToolsArch",
               "Unknown/unsupported product family");
    // RunToolPipeline takes the empty name as its sign to stop before the first stage.
    return "";
}

std::vector<std::string> OrvaCompileArguments(const std::string &arch) {
    const PlexJit::CompilerOptions &options = PlexJit::compilerOptions;
    // clang-format off
    std::vector<std::string> arguments = {
        "orvaCompile.dll", "-cc1", "-triple", "vexla",
        "-S", "-disable-free", "-disable-llvm-verifier", "-discard-value-names", "-clear-ast-before-backend",
        "-main-file-name", "shader_bc.bc", "-mrelocation-model", "static",
        "-mframe-pointer=all", "-ffp-contract=on", "-fno-rounding-math", "-no-integrated-as",
        "-target-cpu", arch,
        "-D__VEXLA_BRANCH_DELAY_SLOTS__=6", "-D__VEXLA_MEMORY_LOAD_LATENCY__=6", "-ffunction-sections", "-fdata-sections",
        "-mllvm", "-vexla-enable-ldx-and-stx-instructions", "-mllvm", "-tail-dup-placement-aggressive-threshold=3",
        "-fno-rtti", "-fnative-half-type", "-fnative-half-arguments-and-returns", "-fallow-half-arguments-and-returns",
        "-mllvm", "-enable-misched", "-mllvm", "-enable-aa-sched-mi", "-mllvm", "-misched-bottomup", "-mllvm", "-misched=ilpmax",
        "-mllvm", "-hoist-cheap-insts", "-mllvm", "-tail-merge-size=71", "-mllvm", "-tail-dup-size=70",
        "-mllvm", "-enable-extend-truncate-reduction",
        "-mllvm", "-vexla-generate-int-acc-mac", "-mllvm", "-treat-scalable-fixed-error-as-warning",
        "-debug-info-kind=constructor", "-dwarf-version=4", "-debugger-tuning=gdb", options.optLevel,
        "-w", "-fdeprecated-macro", "-fno-dwarf-directory-asm", "-ferror-limit", "19",
        "-fgnuc-version=4.2.1", "-D__GCC_HAVE_DWARF2_CFI_ASM=1", "-fmessage-length=211", "-fcolor-diagnostics",
        "-vectorize-loops", "-vectorize-slp", "-x", "ir"};
    // clang-format on
    const auto addBackendOption = [&](const std::string &option) {
        // Clang's cc1 passes the argument after "-mllvm" to LLVM's own option parser, so the two
        // have to stay next to each other and in this order.
        arguments.push_back("-mllvm");
        arguments.push_back(option);
    };
    // Unrolling is on unless disabled. The first flag belongs to the front end and stands alone,
    // the second to the backend and needs its prefix.
    if (!options.disableOrvaCompileUnroll) {
        arguments.push_back("-funroll-loops");
        addBackendOption("-unroll-allow-partial");
    }
    if (!options.disableOrvaCompileStashRetrieve)
        addBackendOption("-vexla-stash-retrieve");
    // A limit of "100" gives "-opt-bisect-limit=100", with which LLVM skips the optional passes
    // after the hundredth; an empty one adds nothing.
    if (!options.orvaBisectLimit.empty())
        addBackendOption("-opt-bisect-limit=" + options.orvaBisectLimit);
    if (options.mstackOverflowInstrumentation)
        addBackendOption("-vexla-stack-overflow-checking");
    if (options.mstackUsageInstrumentation)
        addBackendOption("-vexla-track-stack-usage");
    // Each entry gets a prefix of its own, so it has to be one backend option; a front-end flag
    // can't be given this way.
    for (const std::string &extra : options.orvaCompileExtra)
        addBackendOption(extra);
    return arguments;
}

std::vector<std::string> OrvaAsmArguments(const std::string &arch) {
    return {"orvaAsm.dll", "-noFinalSlotCompression", "-cv:" + arch, "-noSPrefixing", "-nowarn:20"};
}

std::vector<std::string> FirstLinkArguments() {
    // With "-r" the result stays relocatable, which lets the second link take it as its input.
    return {"orvaLLD.dll", "-flavor", "gnu", "-r", "-O9", "--demangle", "-EL"};
}

std::vector<std::string> SecondLinkArguments(const std::string &entryName) {
    // Without "-r" this link makes the final image. The entry name has to be the one that the
    // lowering stage gave.
    return {"orvaLLD.dll", "-flavor", "gnu", "-EL", "-e", entryName, "-z", "max-page-size=0x10"};
}
