// The compile core, with the recorder in place of the outside tools.

#include "elf_builder.h"
#include "old_bitcode.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/DumpDirectories.h"
#include "dxil_common/Knobs.h"
#include "dxil_frontend/passes/LoweringReport.h"
#include "platform/process.h"
#include "standins/dxil/program.h"
#include "standins/tools/recorder/recorder.h"
#include "tests/dxil_frontend/setting.h"
#include "zqvfcl/CompileDxilProgram.h"
#include "zqvfcl/ElfImage.h"
#include "zqvfcl/LinkerScripts.h"
#include "zqvfcl/LlvmStage.h"
#include "zqvfcl/ToolDll.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/ValueHandle.h>
#include <llvm/Pass.h>
#include <random>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

using recorder::Answer;
using recorder::Call;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

// A module whose entry does nothing, kept as text because the tests build their variants by
// replacing pieces of it. They look for "@Blur() {", "ret void" and "!dx.entryPoints", so these
// spellings have to stay. The metadata nodes !0 to !4 are taken; additions start at !5.
const std::string shader = R"(
define void @Blur() { ret void }
!dx.entryPoints = !{!0}
!dx.version = !{!1}
!dx.shaderModel = !{!2}
!0 = !{void ()* @Blur, !"Blur", null, null, !3}
!1 = !{i32 1, i32 0}
!2 = !{!"cs", i32 6, i32 0}
!3 = !{i32 4, !4}
!4 = !{i32 8, i32 1, i32 1}
)";

struct ToolPipeline : testing::Test {
    ToolPipeline() {
        for (const char *name : {"QDX_DEPEND/bin/orvaCompile", "QDX_DEPEND/bin/orvaAsm",
                                 "QDX_DEPEND/bin/orvaLLD", "vexladxilspreel"}) {
            platform::Library &tool = tools.emplace_back(GetCompilerModuleDir() / MakeToolDllName(name));
            // Each library gets the address of notes, so notes must outlive them. It does: it is
            // declared before tools, and members are destroyed in reverse order.
            tool.entry<recorder::SetRecorder>("setRecorder")(&notes);
        }
        notes.answer = [this](const Call &call) { return answer(call); };
        OpenCompiler12(&compiler);
        EXPECT_TRUE(compiler.CreateCompiler(&platform, &handle));
    }
    ~ToolPipeline() override {
        compiler.FreeCompileResult(&result);
        compiler.DestroyCompiler(&handle);
    }

    // Every tool succeeds, except the one whose failure a test asks for, and the vectoriser.
    Answer answer(const Call &call) {
        // The number of arguments tells the two runs of orvaLLD apart: "orvaLLD7" makes the first
        // link fail, "orvaLLD8" the second. An empty string matches no call, since the key ends in
        // at least one digit.
        if (call.tool + std::to_string(call.arguments.size()) == failing)
            return {false, "rubbish"};
        // Asked by entry and not by tool, because the call of releaseDxilSpreelBuffer comes
        // through here too.
        if (call.entry == "runDxilSpreelPass")
            return vectoriser(call);
        // The second link, the one with eight arguments, has to give a real ELF image, for the
        // compiler reads its sections. The first falls through to "by orvaLLD", which the second
        // then gets as its input.
        if (call.tool == "orvaLLD" && call.arguments.size() == 8)
            return {true, image};
        return {true, "by " + call.tool};
    }

    // Starts from an empty list of calls, so that the indices the tests use count from the
    // beginning of this compile. Standard error is captured around the call alone and kept in
    // messages, where a failed assertion can print it.
    bool compile(const std::string &program) {
        notes.calls.clear();
        compiler.FreeCompileResult(&result);
        // FreeCompileResult leaves some fields as they were, dynDataSize for one. Without this
        // line isResultUntouched() would see what the compile before has left.
        result = {};
        testing::internal::CaptureStderr();
        const bool isCompiled = compiler.CompileShader(
            &handle, program.data(), static_cast<uint32_t>(program.size()), &result, nullptr);
        messages = testing::internal::GetCapturedStderr();
        return isCompiled;
    }

    // The shader as a vectoriser might give it back, with a variable to know it by.
    static std::string vectorised(const std::string &width, const std::string &code = "") {
        std::string text = shader;
        // The nine characters are exactly "@Blur() {". The width becomes a metadata node attached
        // to the function, and the extra code lands at the start of its body, before "ret void".
        text.replace(text.find("@Blur() {"), 9, "@Blur() !simd_width !5 {" + code);
        text += "@vectorised = global i32 0\n!5 = !{i32 " + width + "}";
        // The vectoriser gives back bare bitcode, so the 24 bytes of headers in front of it are
        // cut off.
        return dxil::assembleProgram(text).substr(24);
    }

    // Tells from the module that orvaCompile received whether the vectoriser's answer was used:
    // its variable's name is found in the bytes of the bitcode. The call is searched for by tool,
    // because its index shifts when the vectoriser isn't asked.
    bool isVectorised() {
        EXPECT_TRUE(compile(program)) << messages;
        const Call &compiling = *std::ranges::find(notes.calls, "orvaCompile", &Call::tool);
        return compiling.inputs[0].find("vectorised") != std::string::npos;
    }

    std::vector<std::string> order() const {
        std::vector<std::string> entries;
        for (const Call &call : notes.calls)
            entries.push_back(call.tool + "." + call.entry);
        return entries;
    }

    // Compares all bytes with a zeroed result, so a field that a failed compile has written shows,
    // whichever it is.
    bool isResultUntouched() const {
        const CompileResult zero{};
        return std::memcmp(&result, &zero, sizeof zero) == 0;
    }

    recorder::Recorder notes;
    std::vector<platform::Library> tools;
    std::string failing;
    // Fails unless a test replaces it, so orvaCompile normally gets the compiler's own module.
    std::function<Answer(const Call &)> vectoriser = [](const Call &) { return Answer{false, ""}; };
    // Holds the two sections that the compiler insists on, and one that takes no bytes in the
    // file.
    std::string image =
        buildElf({{".dyn.text", "code"}, {".dyn.data", "data!"}, {"S.bss", "", elfNoBits, 1 << 20}}).bytes;
    const std::string program = dxil::assembleProgram(shader);

    VPU_PLATFORM_DESC platform{3, {}};
    CompilerInterface12 compiler{0xC0002, {}, {}, {}, {}, {}, {}, {}, {}, {}};
    void *handle = nullptr;
    CompileResult result{};
    std::string messages;
};

TEST_F(ToolPipeline, HandsEachToolTheOutputOfTheOneBefore) {
    ASSERT_TRUE(compile(program)) << messages;
    EXPECT_EQ(messages, "");
    // Each call is followed by its release, even that of the vectoriser, which fails here. The
    // calls that do the work therefore have the even indices 0, 2, 4, 6 and 8, on which this and
    // other tests count.
    EXPECT_THAT(order(),
                ElementsAre("vexladxilspreel.runDxilSpreelPass", "vexladxilspreel.releaseDxilSpreelBuffer",
                            "orvaCompile.main", "orvaCompile.freeResults", "orvaAsm.process",
                            "orvaAsm.freeResults", "orvaLLD.process", "orvaLLD.freeResults",
                            "orvaLLD.process", "orvaLLD.freeResults"));

    const Call &compiling = notes.calls[2];
    EXPECT_EQ(compiling.arguments.size(), 73u);
    EXPECT_EQ(compiling.arguments[18], "6540xx");
    // These are the first bytes of LLVM bitcode: the headers of the program part are gone by now.
    EXPECT_THAT(compiling.inputs, ElementsAre(StartsWith("BC\xC0\xDE")));
    const Call &assembling = notes.calls[4];
    EXPECT_THAT(assembling.arguments, ElementsAre("orvaAsm.dll", "-noFinalSlotCompression", "-cv:6540xx",
                                                  "-noSPrefixing", "-nowarn:20"));
    EXPECT_THAT(assembling.inputs, ElementsAre("by orvaCompile"));
    // The first link is relocatable (-r): it joins the object with the libraries into another
    // object. The archives in the group can refer to each other, so the linker goes through them
    // until nothing new is found.
    const Call &first = notes.calls[6];
    EXPECT_THAT(first.arguments,
                ElementsAre("orvaLLD.dll", "-flavor", "gnu", "-r", "-O9", "--demangle", "-EL"));
    EXPECT_THAT(first.inputs, ElementsAre("by orvaAsm", "kvlibcxx", "kvlibVecUtils"));
    EXPECT_THAT(first.group,
                ElementsAre("kvlibcrt_mini", "kvlibc_lite", "kvlibc_lite_ext", "kvlibm", "kvlibcrt"));
    std::ostringstream expectedScript;
    expectedScript << std::ifstream(FIRST_LINKER_SCRIPT).rdbuf();
    // The script is handed over with its terminating zero, which counts as part of it.
    EXPECT_EQ(first.script, expectedScript.str() + '\0');
    const Call &second = notes.calls[8];
    // Argument 5 is the entry point, taken from the shader. The test of real shaders looks at the
    // same index.
    EXPECT_THAT(second.arguments, ElementsAre("orvaLLD.dll", "-flavor", "gnu", "-EL", "-e", "Blur", "-z",
                                              "max-page-size=0x10"));
    EXPECT_THAT(second.inputs, ElementsAre("by orvaLLD"));
    EXPECT_FALSE(second.hasGroup);
    EXPECT_EQ(second.script, FillSecondLinkerScript(3) + '\0');
}

TEST_F(ToolPipeline, GivesTheImageAndItsSections) {
    ASSERT_TRUE(compile(program)) << messages;
    EXPECT_THAT(result.words, ElementsAre(0, 1, 1, 1));
    EXPECT_EQ(std::string(result.image, result.image + result.imageSize), image);
    // The offsets count from the start of the image.
    EXPECT_EQ(image.substr(result.dynTextOffset, 4), "code");
    EXPECT_EQ(image.substr(result.dynDataOffset, result.dynDataSize), "data!");
    EXPECT_EQ(result.stackSize, 8192u);

    CompileResult copy{};
    EXPECT_TRUE(compiler.CopyCompileResult(nullptr, &result, &copy));
    // Equal bytes mean equal pointers: the copy shares the image with the original. So just one of
    // the two is released below.
    EXPECT_EQ(std::memcmp(&copy, &result, sizeof copy), 0);
    compiler.EmptyEntry();
    // The second round shows that releasing twice does no harm, since the first has set the image
    // to null. The size of the image and the offset of the text go back to zero, while dynDataSize
    // keeps the 5 of "data!".
    for (int i = 0; i < 2; ++i) {
        compiler.FreeCompileResult(&result);
        EXPECT_EQ(result.image, nullptr);
        EXPECT_EQ(result.imageSize + result.dynTextOffset, 0u);
        EXPECT_EQ(result.dynDataSize, 5u);
    }
}

TEST_F(ToolPipeline, StopsAtTheToolThatFails) {
    struct {
        const char *tool;
        size_t calls;
        const char *message;
    } const cases[] = {{"orvaCompile73", 4, ""},
                       {"orvaAsm5", 6, ""},
                       {"orvaLLD7", 8, "Error returned from orvaLLD\n"},
                       {"orvaLLD8", 10, "Error returned from orvaLLD\n"}};
    for (const auto &c : cases) {
        failing = c.tool;
        EXPECT_FALSE(compile(program));
        EXPECT_EQ(notes.calls.size(), c.calls) << c.tool;
        EXPECT_THAT(notes.calls.back().entry, "freeResults");
        EXPECT_EQ(messages, c.message);
        EXPECT_TRUE(isResultUntouched());
    }
}

TEST_F(ToolPipeline, RefusesAnImageWithoutItsSections) {
    // Compiles with the given bytes as the output of the second link, and returns what was
    // printed. A result must not be filled in halfway when one section is found and the other
    // isn't.
    const auto refuses = [&](const std::string &linked) {
        image = linked;
        EXPECT_FALSE(compile(program));
        EXPECT_TRUE(isResultUntouched());
        return messages;
    };
    EXPECT_EQ(refuses("not an image"), "");
    EXPECT_EQ(refuses(buildElf({{".dyn.text", "code"}}).bytes), "Couldn't find section:.dyn.data\n");
    EXPECT_EQ(refuses(buildElf({{".dyn.data", "data"}}).bytes), "Couldn't find section:.dyn.text\n");
    // Both names are found here, but .dyn.data has no bytes in the file although it claims 5000.
    // That is refused too, without a message.
    EXPECT_EQ(refuses(buildElf({{".dyn.text", "code"}, {".dyn.data", "", elfNoBits, 5000}}).bytes), "");
}

TEST_F(ToolPipeline, KnowsTheGenerations) {
    // Family 2 is the first one supported, hence names[family - 2] below: family 3 gives
    // "-cv:6540xx".
    const char *const names[] = {"-cv:6130xx", "-cv:6540xx", "-cv:8130xx", "-cv:9250xx"};
    for (uint32_t family : {2, 3, 4, 5}) {
        // The description of the platform goes in when the compiler is created, so another family
        // needs a new handle, and the old one has to be released first.
        compiler.DestroyCompiler(&handle);
        platform.productFamily = family;
        EXPECT_TRUE(compiler.CreateCompiler(&platform, &handle));
        EXPECT_TRUE(compile(program));
        EXPECT_EQ(notes.calls[4].arguments[2], names[family - 2]);
    }
    for (uint32_t family : {0, 1, 6}) {
        compiler.DestroyCompiler(&handle);
        platform.productFamily = family;
        // Creating the compiler succeeds for an unknown family. The compile is what fails, before
        // it has called a single tool.
        EXPECT_TRUE(compiler.CreateCompiler(&platform, &handle));
        EXPECT_FALSE(compile(program));
        EXPECT_TRUE(notes.calls.empty());
        EXPECT_EQ(messages, "Source/dxil_frontend/src/lib/zqvfcl/OrvaToolsCompilePipeline(349): ASSERT: \n"
                            "\tOrvaToolsArch\n\tUnknown/unsupported product family\n");
    }
}

// The program counts on 32 bits for each 16-bit value, the device gives it 16.
TEST_F(ToolPipeline, PromisesOnlyTheAlignmentOfTheDevice) {
    std::string text = shader;
    // Reads and writes the second of two halves. Counted with 32 bits each it lies at byte 4, and
    // the alignment of 4 is true; packed to 16 bits it lies at byte 2, where only 2 holds. The
    // volatile store keeps both accesses from being optimised away.
    text.replace(text.find("ret void"), 8, R"(
        %half = load half, half addrspace(3)* getelementptr ([2 x half], [2 x half] addrspace(3)* @halves, i32 0, i32 1), align 4
        store volatile half %half, half addrspace(3)* getelementptr ([2 x half], [2 x half] addrspace(3)* @halves, i32 0, i32 1), align 4
        ret void)");
    text += "@halves = external addrspace(3) global [2 x half], align 4\n";
    ASSERT_TRUE(compile(dxil::assembleProgram(text))) << messages;
    LlvmStage ir;
    const Call &compiling = *std::ranges::find(notes.calls, "orvaCompile", &Call::tool);
    ASSERT_TRUE(ir.parse(compiling.inputs[0]));
    size_t accesses = 0;
    for (llvm::Function &function : ir.module())
        for (llvm::Instruction &instruction : llvm::instructions(function))
            if (llvm::isa<llvm::LoadInst, llvm::StoreInst>(instruction) &&
                llvm::getLoadStoreType(&instruction)->isHalfTy()) {
                ++accesses;
                EXPECT_EQ(llvm::getLoadStoreAlignment(&instruction).value(), 2u);
            }
    // Without the count the test would pass on a module in which no access is left to look at.
    EXPECT_EQ(accesses, 2u);
}

// LLVM makes a product of the loop, and would take the two bits from a <64 x i2>.
TEST_F(ToolPipeline, HandsOnNoElementsSmallerThanAByte) {
    std::string text = shader;
    // Only the two lowest bits of element 1 are needed as the number of rounds. As the 128 bits of
    // the row are also 64 elements of two bits, LLVM could load a <64 x i2> and take element 32 /
    // 2 = 16.
    text.replace(text.find("ret void"), 8, R"(
        %row = load <4 x i32>, <4 x i32> addrspace(3)* @row
        %field = extractelement <4 x i32> %row, i32 1
        %count = and i32 %field, 3
        br label %head
      head:
        %sum = phi i64 [0, %0], [%next, %body]
        %i = phi i32 [0, %0], [%up, %body]
        %more = icmp ult i32 %i, %count
        br i1 %more, label %body, label %end
      body:
        %up = add i32 %i, 1
        %next = add i64 %sum, 1003514020
        br label %head
      end:
        store i64 %sum, i64 addrspace(3)* @sum
        ret void)");
    text += "@row = external addrspace(3) global <4 x i32>\n@sum = external addrspace(3) global i64\n";
    ASSERT_TRUE(compile(dxil::assembleProgram(text))) << messages;
    LlvmStage ir;
    const Call &compiling = *std::ranges::find(notes.calls, "orvaCompile", &Call::tool);
    ASSERT_TRUE(ir.parse(compiling.inputs[0]));
    size_t products = 0;
    for (llvm::Function &function : ir.module())
        for (llvm::Instruction &instruction : llvm::instructions(function)) {
            products +=
                instruction.getOpcode() == llvm::Instruction::Mul && instruction.getType()->isIntegerTy(64);
            if (llvm::isa<llvm::LoadInst>(instruction)) {
                EXPECT_EQ(instruction.getType()->getScalarSizeInBits() % 8, 0u);
            }
        }
    // The product proves that LLVM has replaced the loop. If it hadn't, the sizes of the loads
    // above would say nothing about the case meant here.
    EXPECT_EQ(products, 1u);
}

TEST_F(ToolPipeline, ChecksTheProgramPart) {
    // Overwrites four bytes of a good part, cuts it to size and compiles it. A refusal has to come
    // before the first tool is called, and silently.
    const auto refuses = [&](size_t offset, uint32_t value, uint32_t size) {
        std::string part = program;
        std::memcpy(&part[offset], &value, 4);
        part.resize(size);
        // Gives back the spare room, so that a read behind the end leaves the allocation, where a
        // memory checker can see it.
        part.shrink_to_fit();
        const bool isRefused = !compile(part);
        EXPECT_EQ(messages, "");
        EXPECT_TRUE(notes.calls.empty() == isRefused);
        return isRefused;
    };
    const uint32_t size = static_cast<uint32_t>(program.size());
    // The letters DXIL as a little-endian number. Setting the bit 0x20 turns the lowest byte, the
    // D, into a d.
    constexpr uint32_t magic = 0x4C495844;
    EXPECT_TRUE(refuses(8, magic | 0x20, size)) << "one letter in the wrong case";
    EXPECT_TRUE(refuses(8, magic, 23)) << "half a header";
    EXPECT_TRUE(refuses(8, magic, size - 4)) << "less than the header says";
    // The offset at byte 16 counts from the magic at byte 8, so the right value is 16 and the
    // bitcode starts at 24.
    EXPECT_TRUE(refuses(16, size, size)) << "bitcode behind the end";
    // 8 + 0xFFFFFFF8 is 0 in 32 bits, which would pass a plain comparison with the size.
    EXPECT_TRUE(refuses(16, 0xFFFFFFF8, size)) << "the sum wraps";
    // The bitcode starts at 24, so this length ends it at 24 + size - 20, four bytes behind the
    // end.
    EXPECT_TRUE(refuses(20, size - 20, size)) << "bitcode longer than the part";
    EXPECT_TRUE(refuses(20, 4, size)) << "no module";
    EXPECT_TRUE(refuses(24, 0x20202020, size)) << "not bitcode";

    // Without a size the part's own header counts alone.
    testing::internal::CaptureStderr();
    EXPECT_TRUE(compiler.CompileShader(&handle, program.data(), 0, &result, nullptr));
    testing::internal::GetCapturedStderr();
}

TEST_F(ToolPipeline, ReadsTheEncodingOfRealShaders) {
    EXPECT_TRUE(compile(dxil::makeProgramPart(writeOldBitcode()))) << messages;
    EXPECT_EQ(notes.calls[8].arguments[5], "main");
}

TEST_F(ToolPipeline, RefusesABrokenModule) {
    // The verifier wants a definition before its uses; the bitcode doesn't.
    EXPECT_FALSE(compile(
        dxil::assembleProgram("define i32 @main() {\n %a = add i32 %b, 1\n %b = add i32 %a, 1\n ret i32 "
                              "%b }")));
    EXPECT_EQ(messages, "Error verifying module\n");
}

TEST_F(ToolPipeline, GoesOnWithoutTheVectoriser) {
    // Gives the module that orvaCompile received. The vectoriser's buffer must have been released
    // by then, whatever was in it.
    const auto inputOfCompiler = [&] {
        EXPECT_TRUE(compile(program));
        EXPECT_EQ(messages, "");
        EXPECT_EQ(notes.calls[1].entry, "releaseDxilSpreelBuffer");
        return notes.calls[2].inputs[0];
    };
    const std::string unvectorised = inputOfCompiler();
    const std::string bitcode = program.substr(24);
    struct {
        const char *what;
        Answer answer;
    } const cases[] = {
        {"rubbish", {true, "rubbish"}},
        {"nothing", {true, ""}},
        {"half a module", {true, bitcode.substr(0, bitcode.size() / 8 * 4)}},
        {"lanes that share a static variable", {true, vectorised("4", "store i32 1, i32* @vectorised")}}};
    for (const auto &c : cases) {
        vectoriser = [&](const Call &) { return c.answer; };
        // Compared inside EXPECT_TRUE, so that a difference doesn't print two modules of binary
        // data.
        EXPECT_TRUE(inputOfCompiler() == unvectorised) << c.what;
    }
}

// On a data layout that it doesn't understand LLVM gives up instead of reporting an error. What it worked on
// can't be released then, so this happens in a process of its own.
TEST_F(ToolPipeline, OutlivesWhatLlvmGivesUpOn) {
    const std::string bitcode = writeOldBitcode("e-p:7");
    const auto compiles = [&](const std::string &part) {
        return compiler.CompileShader(&handle, part.data(), 0, &result, nullptr);
    };
    // The layout is met twice: first in the program itself, which must be refused, then in the
    // vectoriser's answer, which must be dropped while the compile goes on.
    const auto isOutlived = [&] {
        const bool isRefused = !compiles(dxil::makeProgramPart(bitcode)) && isResultUntouched();
        vectoriser = [&](const Call &) { return Answer{true, bitcode}; };
        return isRefused && compiles(program);
    };
    // The pattern covers all of standard error, so the message may come just once, for the
    // program. _exit skips the destructors, as what LLVM was working on can't be released.
    EXPECT_EXIT(_exit(isOutlived() ? 0 : 1), testing::ExitedWithCode(0),
                "^Missing alignment specification for pointer in datalayout string\n$");
}

// Memory that runs out in the middle of LLVM's work leaves a handle behind, where soon something else stands.
struct InterruptedPass : llvm::ModulePass {
    inline static char ID = 0;
    InterruptedPass() : ModulePass(ID) {}

    bool runOnModule(llvm::Module &module) override {
        std::string failure;
        // Static, so that the memory is still there when the module is destroyed. The handle built
        // in it is deliberately not destroyed: LLVM still has it on its list.
        alignas(llvm::WeakVH) static char stack[sizeof(llvm::WeakVH)];
        RunGuarded(module, failure, [&] {
            new (stack) llvm::WeakVH(&*module.begin());
            // Stands for an allocation that fails. RunGuarded has to catch it, or it would leave
            // the pass.
            throw std::bad_alloc();
        });
        // Overwrites the handle as new contents of the memory would. Whoever follows its pointers
        // from now on ends up at a senseless address.
        std::memset(stack, 0xFF, sizeof stack);
        return true;
    }
};

TEST_F(ToolPipeline, LeavesAloneWhatLlvmDropped) {
    const auto drop = [&] {
        LlvmStage stage;
        stage.parse(llvm::StringRef(program).substr(24));
        stage.run(new InterruptedPass);
    };
    // The stage is destroyed at the end of drop, before _exit. A crash while it cleans up would
    // therefore end the child with a signal instead of 0.
    EXPECT_EXIT((drop(), _exit(0)), testing::ExitedWithCode(0), "");
}

// LLVM's own stream would end the process at its end.
TEST_F(ToolPipeline, OutlivesAClosedErrorStream) {
    // Something has to be written for the closed stream to matter.
    const Setting printing(PlexJit::compilerOptions.printSpreelAnalysis, true);
    vectoriser = [&](const Call &) { return Answer{true, vectorised("1")}; };
    const auto compileUnheard = [&] {
        close(STDERR_FILENO);
        return compiler.CompileShader(&handle, program.data(), 0, &result, nullptr);
    };
    // std::exit and not _exit, because the destructors of static objects, the stream's among them,
    // have to run here.
    EXPECT_EXIT(std::exit(compileUnheard() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST_F(ToolPipeline, AnUnsupportedWidthEndsVectorising) {
    const char *width = "1";
    // Takes width by reference, so the assignments below change the next answer.
    vectoriser = [&](const Call &) { return Answer{true, vectorised(width)}; };
    EXPECT_TRUE(isVectorised());
    width = "3";
    EXPECT_FALSE(isVectorised());
    // An unsupported width switches vectorising off for the whole process and not just for this
    // compile. Hence even width 1 isn't tried afterwards, and the test has to switch it on again
    // at its end.
    EXPECT_FALSE(PlexJit::compilerOptions.enableSpreel);
    width = "1";
    EXPECT_FALSE(isVectorised());
    EXPECT_EQ(notes.calls[0].tool, "orvaCompile") << "the vectoriser isn't asked any more";
    PlexJit::compilerOptions.enableSpreel = true;
}

TEST_F(ToolPipeline, AnotherCompileMayEndVectorisingMeanwhile) {
    const auto lower = [&](bool endsMeanwhile) {
        // Copies endsMeanwhile, since the function is still in use by the fixture after lower has
        // returned. Clearing the option in here is what another compile would do while this one
        // waits for the vectoriser.
        vectoriser = [=](const Call &) {
            PlexJit::compilerOptions.enableSpreel = !endsMeanwhile;
            return Answer{true, vectorised("4")};
        };
        EXPECT_TRUE(isVectorised());
        return std::ranges::find(notes.calls, "orvaCompile", &Call::tool)->inputs[0];
    };
    const std::string undisturbed = lower(false);
    // A compile that has begun with vectorising finishes the same way: the option may not change
    // the module halfway.
    EXPECT_TRUE(lower(true) == undisturbed);
    PlexJit::compilerOptions.enableSpreel = true;
}

// A tool's release entry frees what it returned to anybody. So a compile that starts while another one is
// inside a tool has to wait for it, and can't end.
TEST_F(ToolPipeline, EachToolServesOneCompileAtATime) {
    // Uses a result of its own and not compile(), because it runs in two threads at once and
    // compile() shares result and messages.
    const auto compileOnce = [&] {
        CompileResult own{};
        EXPECT_TRUE(compiler.CompileShader(&handle, program.data(), 0, &own, nullptr));
        compiler.FreeCompileResult(&own);
    };
    for (const char *tool : {"vexladxilspreel", "orvaCompile", "orvaAsm", "orvaLLD"}) {
        // A future made by std::async waits in its destructor, so the other compile has ended
        // before the next tool's turn.
        std::future<void> other;
        notes.answer = [&](const Call &call) {
            const bool isRelease = call.entry == "freeResults" || call.entry == "releaseDxilSpreelBuffer";
            // Starts the other compile once, at the moment when the tool is about to release its
            // output. The launch policy matters: a deferred task would not run, and wait_for would
            // not report a timeout.
            if (call.tool == tool && isRelease && !other.valid()) {
                other = std::async(std::launch::async, compileOnce);
                EXPECT_EQ(other.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout)
                    << tool;
            }
            return answer(call);
        };
        compileOnce();
    }
}

TEST_F(ToolPipeline, CompilersComeAndGo) {
    EXPECT_EQ(compiler.version, 0xC0002u);
    OpenCompiler12(nullptr);
    void *second = nullptr;
    EXPECT_TRUE(compiler.CreateCompiler(&platform, &second));
    compiler.DestroyCompiler(&second);
    EXPECT_EQ(second, nullptr);
    compiler.DestroyCompiler(&second);
    EXPECT_TRUE(compile(program)) << "the other compiler goes on working";
}

TEST_F(ToolPipeline, DumpsOnlyWhenAsked) {
    namespace fs = std::filesystem;
    std::string name = (platform::temporaryFolder() / "dumps-XXXXXX").string();
    // mkdtemp writes the final name into the string, which therefore can't be constant.
    const fs::path temporary = mkdtemp(name.data());
    setenv("TMPDIR", temporary.c_str(), 1);
    EXPECT_TRUE(compile(program));
    EXPECT_TRUE(fs::is_empty(temporary));

    PlexJit::compilerOptions.shaderDumpEnable = true;
    EXPECT_TRUE(compile(program));
    const fs::path dumps = GetProcessDumpDir(false);
    EXPECT_EQ(dumps.parent_path(), temporary / "VPU");
    EXPECT_TRUE(fs::is_directory(dumps / "orva_compile_build"));

    // The folder can't be made a second time, since its parent is gone.
    fs::remove_all(temporary);
    // With dumps asked for, a folder that can't be made fails the compile. Switching dumps off is
    // enough to make the same compiler work again.
    EXPECT_FALSE(compile(program));
    EXPECT_TRUE(isResultUntouched());
    PlexJit::compilerOptions.shaderDumpEnable = false;
    EXPECT_TRUE(compile(program));
}

TEST(LibraryLife, ReadsTheKnobsAtItsStart) {
    EXPECT_NE(PlexJit::GlobalKnobs.KNOB_JIT_CACHE_DIR, "");
}

// Crashes have to show as such under AddressSanitizer too.
extern "C" __attribute__((visibility("default"))) const char *__asan_default_options() {
    // With its own handlers the sanitizer would turn the signal into an exit code, and waitpid in
    // the test of spoilt programs couldn't tell a crash in the reader.
    return "handle_segv=0:handle_sigbus=0";
}

// Threads that pass their numbers on through shared memory.
const std::string busyShader = R"(
@shared = external addrspace(3) global [8 x i32], align 4
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
declare void @dx.op.barrier(i32, i32)
define void @main() {
  %id = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %own = getelementptr [8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 %id
  store i32 %id, i32 addrspace(3)* %own
  br label %step
step:
  %width = phi i32 [ 4, %0 ], [ %half, %step ]
  call void @dx.op.barrier(i32 80, i32 9)
  %other = xor i32 %id, %width
  %theirs = getelementptr [8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 %other
  %read = load i32, i32 addrspace(3)* %theirs
  call void @dx.op.barrier(i32 80, i32 9)
  store i32 %read, i32 addrspace(3)* %own
  %half = lshr i32 %width, 1
  %more = icmp ne i32 %half, 0
  br i1 %more, label %step, label %end
end:
  ret void
}
)" + shader.substr(shader.find("!dx.entryPoints"));

// Whatever a program part holds, it doesn't end the process by itself. LLVM's reader can still crash on a
// broken module, which is why program parts have to come from a runtime that has validated them.
TEST_F(ToolPipeline, SurvivesSpoiltPrograms) {
    std::string text = busyShader;
    // The first "@Blur" is the reference in the metadata, which has to follow the function's name.
    // The entry's name in quotes stays.
    text.replace(text.find("@Blur"), 5, "@main");
    const std::string busy = dxil::assembleProgram(text);
    ASSERT_TRUE(compile(busy)) << messages;

    std::set<int> crashSignals = {SIGSEGV, SIGBUS};
#ifndef NDEBUG
    // Assertions in LLVM's headers notice some of the crashes before they happen.
    crashSignals.insert(SIGABRT);
#endif
    // A fixed seed gives the same spoilt programs on each run, so the number in a failure's
    // message can be reproduced.
    std::minstd_rand random(1);
    int crashes = 0;
    constexpr int programs = 200;
    for (int i = 0; i < programs; ++i) {
        std::string part = i % 2 ? busy : dxil::makeProgramPart(writeOldBitcode());
        // Flips one to four single bits behind the 24 bytes of headers. Two flips may hit the same
        // bit and cancel out, which does no harm: a good program has to survive as well.
        for (unsigned flips = 1 + random() % 4; flips != 0; --flips)
            part[24 + random() % (part.size() - 24)] ^= static_cast<char>(1 << random() % 8);
        const pid_t child = fork();
        if (child == 0) {
            // A compile that hangs is ended by SIGALRM. That isn't among the crash signals, so it
            // counts as a failure.
            alarm(20);
            // When the vectoriser is asked, the module has been read and found sound: from here on a crash is
            // our own.
            vectoriser = [](const Call &) {
                // Turns later faults into the exit code 1, which the parent doesn't forgive,
                // unlike a crash in LLVM's reader.
                for (const int fault : {SIGSEGV, SIGBUS, SIGABRT})
                    std::signal(fault, [](int) { _exit(1); });
                return Answer{false, ""};
            };
            compile(part);
            // 42 shows that control came back from compile, whether the program was refused or
            // not. A library that ended the process itself would give another code.
            _exit(42);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        if (WIFSIGNALED(status) && crashSignals.contains(WTERMSIG(status)))
            ++crashes;
        else
            EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 42)
                << "program " << i << ", status " << status;
    }
    // Allows 20 crashes among the 200 programs.
    EXPECT_LE(crashes, programs / 10);
    RecordProperty("crashes", crashes);
}

TEST(HashBitcodeWords, NamesShaders) {
    EXPECT_EQ(HashBitcodeWords(nullptr, 0), 8158064642615213007u);
    EXPECT_EQ(HashBitcodeWords("\x42\x43\xC0\xDE", 1), 15066771985184934927u);
}

} // namespace
