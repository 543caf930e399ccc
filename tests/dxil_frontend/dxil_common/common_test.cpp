// What the passes stand on.

#include "dxil_common/Builder.h"
#include "dxil_common/Dumps.h"
#include "dxil_common/Knobs.h"
#include "dxil_common/Markers.h"
#include "dxil_common/TypeNames.h"
#include "platform/process.h"
#include "standins/dxil/program.h"
#include "tests/dxil_frontend/setting.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <set>

using namespace PlexJit;

namespace {

// Checks the helpers that the passes share: parsing of knob texts, expansion of environment
// variables, and what the builder, the type names, the continuation names and the dumps make of a
// module. The knob tests need no module and go through tables of texts. The others build on the
// InModule fixture, which parses a small module anew for each test, so functions and calls added
// by one test don't reach the next.
TEST(Knobs, ReadNumbersAndTruthAsWritten) {
    // The prefix sets the base, as in C, so 010 is 8. Blanks before the number and text behind it
    // are skipped, a minus wraps around 2^32 (-2 becomes ~1u), too large a number sticks at ~0u
    // whatever its sign, and a text without digits gives the default, 10.
    const std::pair<const char *, uint32_t> numbers[] = {
        {"0x20", 32},
        {"010", 8},
        {"  7 or so", 7},
        {"-1", 4294967295u},
        {"-2x", ~1u},
        {"99999999999", ~0u},
        {"-99999999999999999999", ~0u},
        {"abc", 10},
        {"", 10},
        {"12abc", 12},
    };
    for (const auto &[text, value] : numbers)
        EXPECT_EQ(ParseKnobNumber(text, 10), value) << text;

    // Text, value before, value after. The words "no" and "true" are not understood and leave the
    // value as it was, so each starts from the opposite of what it says.
    const std::tuple<const char *, bool, bool> truths[] = {
        {"1", false, true}, {"t", false, true}, {"Y", false, true},     {"5", false, true},
        {"F", true, false}, {"n", true, false}, {"0x0", true, false},   {"00", true, false},
        {"", true, true},   {"no", true, true}, {"true", false, false},
    };
    for (const auto &[text, otherwise, expected] : truths) {
        bool value = otherwise;
        ParseKnobBool(text, value);
        EXPECT_EQ(value, expected) << text;
    }
}

TEST(Knobs, ExpandVariablesInTexts) {
    setenv("SHAPING_X", "x", 1);
    setenv("SHAPING_PERCENT", "%SHAPING_X%", 1);
    setenv("SHAPING_BRACE", "${SHAPING_X}", 1);
    setenv("SHAPING_SELF", "${SHAPING_SELF}.", 1);
    // What a ${} brings in still gets its %% names replaced, so SHAPING_PERCENT ends as x, but a
    // ${} that a %% name brings in stays.
    const std::pair<const char *, const char *> texts[] = {
        {"%SHAPING_X%/%SHAPING_X%", "x/x"}, {"${SHAPING_NOT_SET}/cache", "/cache"},
        {"${SHAPING_PERCENT}", "x"},        {"%SHAPING_BRACE%", "${SHAPING_X}"},
        {"50% of ${this", "50% of ${this"}, {"${}%%", "${}%%"},
    };
    for (const auto &[text, expected] : texts) {
        std::string expanded = text;
        ExpandKnobEnvVars(expanded);
        EXPECT_EQ(expanded, expected) << text;
    }
    // Each round would put the variable back with one more dot, so expansion needs a limit.
    std::string endless = "${SHAPING_SELF}";
    ExpandKnobEnvVars(endless); // comes back
}

class InModule : public testing::Test {
protected:
    InModule() {
        module = dxil::parseShader("target datalayout = \"e-p:32:32\"\n"
                                   "declare void @dx.op.barrier.x()\n"
                                   "declare void @dx.op.barrie()\n"
                                   "define void @\"a/../b\"(void ()* %p) {\n"
                                   "  call void @dx.op.barrier.x()\n"
                                   "  call void @dx.op.barrie()\n"
                                   "  call void %p()\n"
                                   "  ret void\n}\n",
                                   "../dir/x.ll", llvmContext);
        function = module->getFunction("a/../b");
    }

    // Declared before the module, so that it is destroyed after it: a module must not outlive its
    // context.
    llvm::LLVMContext llvmContext;
    std::unique_ptr<llvm::Module> module;
    llvm::Function *function;
};

TEST_F(InModule, BuilderKnowsTypesAndBarriers) {
    JitContext context(module.get(), 8, "AVX2", 8);
    EXPECT_TRUE(context.target.avx2);
    BuilderOrva builder(&context);
    EXPECT_EQ(MangleTypeName(builder.typeSimdFloat5), "a5v8f32");
    // 64 bits, although the layout of the module gives pointers 32.
    EXPECT_EQ(MangleTypeName(builder.typePtrSizedInt), "i64");
    EXPECT_EQ(Builder::GetConstantU32(llvm::ConstantInt::get(builder.typeI64, 0x100000005)), 5u);

    // Just the first call counts: the name in the second lacks the last letter, the third goes
    // through a pointer, and the fourth instruction is the return.
    std::vector<bool> areBarriers;
    for (const llvm::Instruction &instruction : function->getEntryBlock())
        areBarriers.push_back(builder.IsBarrierCall(&instruction));
    EXPECT_EQ(areBarriers, (std::vector<bool>{true, false, false, false}));

    context.irBuilder.SetInsertPoint(function->getEntryBlock().getTerminator());
    llvm::Value *vector = llvm::UndefValue::get(builder.typeSimdI32);
    llvm::Value *place = llvm::UndefValue::get(builder.typeSimdI32->getPointerTo());
    llvm::Value *mask = llvm::UndefValue::get(builder.typeSimdI1);
    // The load's second argument is its alignment. Zero becomes 1, and 24 is rounded down to a
    // power of two, 16.
    for (const auto &[asked, given] : {std::pair(0u, 1ull), {1u, 1ull}, {16u, 16ull}, {24u, 16ull}})
        EXPECT_EQ(Builder::GetConstantU32(llvm::cast<llvm::ConstantInt>(
                      builder.MaskedLoad(place, asked, mask)->getArgOperand(1))),
                  given);
    EXPECT_EQ(builder.GatherDword(vector, place, vector, mask, 4)->getCalledFunction(),
              builder.GatherDword(vector, place, vector, mask, 1)->getCalledFunction());
}

TEST_F(InModule, TypesHaveNames) {
    llvm::Type *i32 = llvm::Type::getInt32Ty(llvmContext), *f32 = llvm::Type::getFloatTy(llvmContext);
    const std::pair<llvm::Type *, const char *> names[] = {
        {llvm::Type::getInt8PtrTy(llvmContext, 3), "p3i8"},
        {llvm::StructType::get(i32, f32), "s2i32f32"},
        {llvm::StructType::create(llvmContext, {i32}, "Pair"), "Pair"},
        {llvm::FunctionType::get(i32, {f32}, true), "f_i32f32varargf"},
        {nullptr, ""},
    };
    for (const auto &[type, name] : names)
        EXPECT_EQ(MangleTypeName(type), name);
}

TEST_F(InModule, ContinuationsAreNamedAfterTheirEntry) {
    // LLVM renames a function whose name is taken, so the names created here must differ.
    const auto create = [&](const char *name) {
        return llvm::Function::Create(function->getFunctionType(), llvm::Function::ExternalLinkage, name,
                                      *module);
    };
    const llvm::Function *entry = create("Blur_CF1");
    EXPECT_TRUE(IsContinuation(*create("Blur_CF1_CF20"), *entry));
    for (const char *name : {"Blur_CF1_CF", "Blur_CF1_CFilter", "Blur_CF2", "x_Blur_CF1_CF2"})
        EXPECT_FALSE(IsContinuation(*create(name), *entry)) << name;
    EXPECT_FALSE(IsContinuation(*entry, *entry));
}

TEST_F(InModule, DumpsStayInTheirFolder) {
    const std::filesystem::path folder = GetJitterDumpDir();
    std::filesystem::remove_all(folder);
    DumpFunctionIR(*function, "warps");
    EXPECT_FALSE(std::filesystem::exists(folder)) << "dumps are off";
    const Setting dumping(GlobalKnobs.KNOB_DUMP_SHADER_IR, true);
    DumpFunctionIR(*function, "warps");
    DumpModuleIR(*module, "debug.finalize");
    std::set<std::string> files;
    for (const auto &file : std::filesystem::directory_iterator(folder))
        files.insert(file.path().filename());
    // Slashes become underscores, so ".." in a name can't lead out of the folder. A function gives
    // two files, its code and its graph.
    EXPECT_EQ(files, (std::set<std::string>{"a_.._b.warps.ll", "cfg.a_.._b.warps.dot",
                                            ".._dir_x.ll.debug.finalize.ll"}));
    std::filesystem::remove_all(folder);
}

} // namespace
