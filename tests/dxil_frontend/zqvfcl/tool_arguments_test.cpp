// What the outside tools are told, and how their libraries are loaded.

#include "dxil_common/CompilerOptions.h"
#include "tests/dxil_frontend/setting.h"
#include "zqvfcl/LinkerScripts.h"
#include "zqvfcl/ToolArguments.h"
#include "zqvfcl/ToolDll.h"

#include <gmock/gmock.h>
#include <llvm/ADT/StringExtras.h>

using testing::ElementsAre;

namespace {

PlexJit::CompilerOptions &options = PlexJit::compilerOptions;

// Always there, whatever the options.
constexpr char fixedArguments[] =
    "orvaCompile.dll -cc1 -triple vexla -S -disable-free -disable-llvm-verifier "
    "-discard-value-names -clear-ast-before-backend -main-file-name shader_bc.bc "
    "-mrelocation-model static -mframe-pointer=all -ffp-contract=on -fno-rounding-math "
    "-no-integrated-as -target-cpu 6540xx -D__VEXLA_BRANCH_DELAY_SLOTS__=6 "
    "-D__VEXLA_MEMORY_LOAD_LATENCY__=6 -ffunction-sections -fdata-sections -mllvm "
    "-vexla-enable-ldx-and-stx-instructions -mllvm "
    "-tail-dup-placement-aggressive-threshold=3 -fno-rtti -fnative-half-type "
    "-fnative-half-arguments-and-returns -fallow-half-arguments-and-returns -mllvm "
    "-enable-misched -mllvm -enable-aa-sched-mi -mllvm -misched-bottomup -mllvm "
    "-misched=ilpmax -mllvm -hoist-cheap-insts -mllvm -tail-merge-size=71 -mllvm "
    "-tail-dup-size=70 -mllvm -enable-extend-truncate-reduction -mllvm "
    "-vexla-generate-int-acc-mac -mllvm -treat-scalable-fixed-error-as-warning "
    "-debug-info-kind=constructor -dwarf-version=4 -debugger-tuning=gdb -O3 -w "
    "-fdeprecated-macro -fno-dwarf-directory-asm -ferror-limit 19 -fgnuc-version=4.2.1 "
    "-D__GCC_HAVE_DWARF2_CFI_ASM=1 -fmessage-length=211 -fcolor-diagnostics -vectorize-loops "
    "-vectorize-slp -x ir";

std::vector<std::string> tail(const std::vector<std::string> &arguments) {
    return {arguments.begin() + 68, arguments.end()};
}

TEST(ToolArguments, OfTheCompilerFollowTheOptions) {
    const std::vector<std::string> arguments = OrvaCompileArguments("6540xx");
    ASSERT_EQ(arguments.size(), 73u);
    EXPECT_EQ(llvm::join(arguments.begin(), arguments.begin() + 68, " "), fixedArguments);
    EXPECT_THAT(tail(arguments), ElementsAre("-funroll-loops", "-mllvm", "-unroll-allow-partial", "-mllvm",
                                             "-vexla-stash-retrieve"));

    const Setting noUnroll(options.disableOrvaCompileUnroll, true);
    const Setting noStash(options.disableOrvaCompileStashRetrieve, true);
    const Setting bisectLimit(options.orvaBisectLimit, std::string("7"));
    const Setting overflow(options.mstackOverflowInstrumentation, true);
    const Setting usage(options.mstackUsageInstrumentation, true);
    const Setting extra(options.orvaCompileExtra, std::vector<std::string>{"-a", "-b=1"});
    EXPECT_THAT(tail(OrvaCompileArguments("6540xx")),
                ElementsAre("-mllvm", "-opt-bisect-limit=7", "-mllvm", "-vexla-stack-overflow-checking",
                            "-mllvm", "-vexla-track-stack-usage", "-mllvm", "-a", "-mllvm", "-b=1"));
}

TEST(LinkerScripts, PlaceEachGenerationAtItsAddresses) {
    const auto script = [](const std::string &text, const std::string &data) {
        return "SECTIONS {\n. = " + text +
               ";\n.dyn.text ALIGN(4) : "
               "{\n*(S.text.entry)\n*(S.text*)\n*(S.__TEXT__sect)\n*(S.__MAIN__sect)\n"
               "*(S.init*)\n}\n. = " +
               data +
               ";\n.dyn.data : {\n*(S.payload.data*)\n*(S.data*)\n*(S.rodata*)\n*(S.__DATA__sect*)\n"
               "*(S.__STACK__sect*)\n*(S.__static_data*)\n*(S.__HEAP__sect*)\n*(S.__T__*)\n}\n}\n";
    };
    EXPECT_EQ(FillSecondLinkerScript(2), script("0x1F000000", "0x1E000000"));
    for (uint32_t family : {3, 4, 5})
        EXPECT_EQ(FillSecondLinkerScript(family), script("0x1D000000", "0x1E000000"));
    const Setting simulator(options.simCompile, true);
    EXPECT_EQ(FillSecondLinkerScript(3), script("0x80000000", "0x70000000"));
}

TEST(ToolDll, IsLoadedWithBothEntriesOrNotAtAll) {
    const std::filesystem::path file = GetCompilerModuleDir() / "QDX_DEPEND/bin" / MakeToolDllName("orvaAsm");
    const auto load = [&](const std::filesystem::path &path, const char *entry, const char *release) {
        ToolDll dll{path, entry, release, {}};
        testing::internal::CaptureStderr();
        const bool isLoaded = LoadToolDll(dll);
        const std::string message = testing::internal::GetCapturedStderr();
        EXPECT_EQ(isLoaded, message.empty());
        EXPECT_EQ(platform::isLoaded(file), isLoaded);
        if (isLoaded) {
            const platform::Library anotherUser(file);
            EXPECT_FALSE(UnloadToolDll(dll));
            EXPECT_TRUE(LoadToolDll(dll));
        }
        EXPECT_TRUE(UnloadToolDll(dll));
        return message;
    };
    EXPECT_EQ(load(file, "process", "freeResults"), "");
    EXPECT_EQ(load(file, "absent", "freeResults"), "Failed to load DLL entrypoint: absent\n");
    EXPECT_EQ(load(file, "process", "absent"), "Failed to load DLL entrypoint: absent\n");
    EXPECT_EQ(load("/no/such64.so", "process", "freeResults"), "Failed to load DLL: /no/such64.so\n");
}

} // namespace
