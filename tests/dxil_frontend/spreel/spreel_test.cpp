// What becomes of a module that the vectoriser gave back.

#include "dxil_common/CompilerOptions.h"
#include "dxil_frontend/spreel/DXILSpreelLoweringPass.h"
#include "standins/dxil/program.h"

#include <gtest/gtest.h>

#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

using PlexJit::compilerOptions;

namespace {

// A shader of that vector width, which does the accesses given.
struct Vectorised {
    explicit Vectorised(const std::string &width, const std::string &accesses = "")
        : module(dxil::parseShader("@own = internal global i32 1\n"
                                   "define void @main(i32* %out) !simd_width !{i32 " +
                                       width + "} {\n" + accesses +
                                       "\n  ret void\n}\n"
                                       "!dx.entryPoints = !{!0}\n"
                                       "!0 = !{void (i32*)* @main, !\"main\"}\n",
                                   "shader", context)) {}

    // Why it can't be used.
    std::string lower() {
        const uint64_t dumpNumber = 0;
        DXILSpreelLoweringPass pass(&dumpNumber, &spreel);
        pass.runOnModule(*module);
        return pass.Failure();
    }

    llvm::LLVMContext context;
    std::unique_ptr<llvm::Module> module;
    bool spreel = true;
};

TEST(Spreel, AnUnsupportedWidthEndsVectorising) {
    for (const auto &[width, isSupported] :
         {std::pair("1", true), {"8", true}, {"16", true}, {"3", false}, {"32", false}, {"-4", false}}) {
        Vectorised shader(width);
        EXPECT_EQ(shader.lower(), "") << width;
        EXPECT_EQ(shader.spreel, isSupported) << width;
        EXPECT_EQ(compilerOptions.enableSpreel.exchange(true), isSupported) << width;
    }
}

TEST(Spreel, AVectorisedShaderChangesNoStaticVariable) {
    const auto isAccepted = [](const char *width, const char *accesses) {
        return Vectorised(width, accesses).lower().empty();
    };
    EXPECT_TRUE(isAccepted("1", "store i32 2, i32* @own"));
    EXPECT_FALSE(isAccepted("4", "store i32 2, i32* @own"));
    EXPECT_TRUE(isAccepted("4", "%own = load i32, i32* @own store i32 %own, i32* %out"));
}

} // namespace
