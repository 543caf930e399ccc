// The library as a driver loads it, with the tools that make kernels for this machine.
#include "platform/library.h"
#include "platform/process.h"
#include "standins/accelerator/accelerator.h"
#include "standins/accelerator/linked_image.h"
#include "standins/dxil/program.h"
#include "zqvfcl64.h"

#include <atomic>
#include <bit>
#include <cfenv>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <iostream>
#include <llvm/IR/Module.h>
#include <numeric>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// The library under test, the tools and the archives are all looked up from here, so they have to
// lie beside the test program.
const fs::path folder = platform::ownFolder();

// One buffer u0, one constant buffer b0, groups of four threads.
const std::string metadata = R"(
!dx.version = !{!0}
!dx.shaderModel = !{!1}
!dx.entryPoints = !{!2}
!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{void ()* @main, !"main", null, !3, !{i32 4, !{i32 4, i32 1, i32 1}}}
!3 = !{null, !{!{i32 0, i8* undef, !"", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}}, !{!{i32 0, i8* undef, !"", i32 0, i32 0, i32 1, i32 4, null}}, null}
)";

// In groups of four, each thread reads its own word, waits for the others, and writes what the thread
// opposite has read, multiplied by the root constant.
const std::string mirror = R"(
%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }
%Constants = type { i32, i32, i32, i32 }
@"\01?tile@@3PAIA" = external addrspace(3) global [4 x i32], align 4
declare i32 @dx.op.threadId.i32(i32, i32)
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.bufferLoad.i32(i32, %Handle, i32, i32)
declare %Constants @dx.op.cbufferLoadLegacy.i32(i32, %Handle, i32)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)
declare void @dx.op.barrier(i32, i32)
define void @main() {
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %thread = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %own = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %offset = shl i32 %thread, 2
  %words = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %buffer, i32 %offset, i32 undef)
  %word = extractvalue %Words %words, 0
  %mine = getelementptr [4 x i32], [4 x i32] addrspace(3)* @"\01?tile@@3PAIA", i32 0, i32 %own
  store i32 %word, i32 addrspace(3)* %mine, align 4
  call void @dx.op.barrier(i32 80, i32 9)
  %opposite = sub i32 3, %own
  %theirs = getelementptr [4 x i32], [4 x i32] addrspace(3)* @"\01?tile@@3PAIA", i32 0, i32 %opposite
  %read = load i32, i32 addrspace(3)* %theirs, align 4
  %row = call %Constants @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 0)
  %factor = extractvalue %Constants %row, 0
  %product = mul i32 %read, %factor
  call void @dx.op.bufferStore.i32(i32 69, %Handle %buffer, i32 %offset, i32 undef, i32 %product, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
)" + metadata;

// {u0 as a root view, one constant in b0}
struct RootSignature {
    // Describes the two parameters in the order in which the tests fill the root table: first the
    // view, then the constant. What isn't set stays zero, so both use register 0 of space 0. The
    // entries must outlive this object, which keeps a reference for the destructor.
    explicit RootSignature(const CompilerInterface12 &entries) : entries(entries) {
        D3D12DDI_ROOT_PARAMETER_1_1 parameters[2]{};
        parameters[0].parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_UAV;
        parameters[1].parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
        parameters[1].u.constants.num32BitValues = 1;
        const D3D12DDI_ROOT_SIGNATURE_1_1 description{2, parameters, 0, nullptr, 0};
        const D3D12DDIARG_CREATE_ROOT_SIGNATURE argument{0, &description};
        EXPECT_TRUE(entries.CreateRootSignature(&argument, &out));
    }
    ~RootSignature() { entries.DestroyRootSignature(&out); }

    const CompilerInterface12 &entries;
    RootSignatureOut out{};
};

// One loading of the library with one compiler in it. The destructor's body runs before the
// members go, so the library is still loaded when DestroyCompiler is called. A temporary
// Compiler() therefore loads, compiles and unloads within one statement.
struct Compiler {
    explicit Compiler(uint32_t family = 3, const fs::path &file = folder / "zqvfcl64.so") : library(file) {
        EXPECT_TRUE(library) << library.error();
        library.entry<OpenCompiler12Function>("OpenCompiler12")(&entries);
        const VPU_PLATFORM_DESC platform{family, {}};
        EXPECT_TRUE(entries.CreateCompiler(&platform, &handle));
    }
    ~Compiler() { entries.DestroyCompiler(&handle); }

    // The image, or nothing.
    std::string compile(const std::string &program) {
        RootSignature signature(entries);
        CompileResult result{};
        if (!entries.CompileShader(&handle, program.data(), static_cast<uint32_t>(program.size()), &result,
                                   &signature.out))
            return "";
        // Copied before the result is released, because the image belongs to the result. The
        // string can then be used after the library is gone.
        const std::string image(result.image, result.image + result.imageSize);
        entries.FreeCompileResult(&result);
        return image;
    }

    platform::Library library;
    CompilerInterface12 entries{};
    void *handle = nullptr;
};

// What the code generator leaves to the runtime archives.
const std::string archiveUser = R"(
%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }
%Floats = type { float, float, float, float, i32 }
@tile = external addrspace(3) global [8 x i8], align 4
declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.bufferLoad.i32(i32, %Handle, i32, i32)
declare %Floats @dx.op.bufferLoad.f32(i32, %Handle, i32, i32)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)
declare void @dx.op.bufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8)
declare float @dx.op.unary.f32(i32, float)
declare void @llvm.memmove.p3i8.p3i8.i32(i8 addrspace(3)*, i8 addrspace(3)*, i32, i1)
declare void @llvm.memset.p3i8.i32(i8 addrspace(3)*, i8, i32, i1)
define void @main() {
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %thread = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %row = shl i32 %thread, 5
  %floats = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %buffer, i32 %row, i32 undef)
  %x = extractvalue %Floats %floats, 0
  %sin = call float @dx.op.unary.f32(i32 13, float %x)
  %cos = call float @dx.op.unary.f32(i32 12, float %x)
  %exp = call float @dx.op.unary.f32(i32 21, float %x)
  %log = call float @dx.op.unary.f32(i32 23, float %x)
  %rem = frem float %x, 0x3FF8000000000000
  call void @dx.op.bufferStore.f32(i32 69, %Handle %buffer, i32 %row, i32 undef, float %sin, float %cos, float %exp, float %log, i8 15)
  %second = or i32 %row, 16
  call void @dx.op.bufferStore.f32(i32 69, %Handle %buffer, i32 %second, i32 undef, float %rem, float undef, float undef, float undef, i8 1)
  %wide = fpext float %x to double
  %more = fadd double %wide, 0x3D70000000000000
  %half = fptrunc double %more to half
  %halfBits = bitcast half %half to i16
  %halfWord = zext i16 %halfBits to i32
  %halfAt = or i32 %row, 28
  call void @dx.op.bufferStore.i32(i32 69, %Handle %buffer, i32 %halfAt, i32 undef, i32 %halfWord, i32 undef, i32 undef, i32 undef, i8 1)

  %lengthAt = or i32 %row, 20
  %words = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %buffer, i32 %lengthAt, i32 undef)
  %length = extractvalue %Words %words, 0
  %pattern = extractvalue %Words %words, 1
  %low = bitcast [8 x i8] addrspace(3)* @tile to i32 addrspace(3)*
  %high = getelementptr i32, i32 addrspace(3)* %low, i32 1
  store i32 %pattern, i32 addrspace(3)* %low
  store i32 %pattern, i32 addrspace(3)* %high
  %first = getelementptr [8 x i8], [8 x i8] addrspace(3)* @tile, i32 0, i32 0
  %next = getelementptr i8, i8 addrspace(3)* %first, i32 1
  call void @llvm.memmove.p3i8.p3i8.i32(i8 addrspace(3)* %next, i8 addrspace(3)* %first, i32 %length, i1 false)
  %last = getelementptr i8, i8 addrspace(3)* %first, i32 5
  call void @llvm.memset.p3i8.i32(i8 addrspace(3)* %last, i8 -1, i32 %length, i1 false)
  %moved = load i32, i32 addrspace(3)* %low
  %filled = load i32, i32 addrspace(3)* %high
  call void @dx.op.bufferStore.i32(i32 69, %Handle %buffer, i32 %lengthAt, i32 undef, i32 %moved, i32 %filled, i32 undef, i32 undef, i8 3)
  ret void
}
)" + metadata;

// Runs a kernel made from the mirror program on 20 words, that is five groups of four, and checks
// each word. The number of cores may change how the groups are spread, but not the outcome.
void checkKernel(const std::string &file, uint32_t cores) {
    constexpr uint32_t rootTableSize = 68;
    const accelerator::LinkedImage kernel = accelerator::loadLinkedImage(file, rootTableSize);
    accelerator::Accelerator device;
    const std::span<uint32_t> words = device.memory().array<uint32_t>(20);
    // Each word starts as its own index, so a result tells which word it came from.
    std::iota(words.begin(), words.end(), 0);
    const uint32_t factor = 10;
    const accelerator::RootTable root =
        accelerator::RootTable().view(accelerator::describe(words)).constants({&factor, 1});
    device.run(kernel.image, {{5, 1, 1}, cores, root});
    for (uint32_t i = 0; i < words.size(); ++i)
        EXPECT_EQ(words[i], 10 * (i / 4 * 4 + 3 - i % 4)) << i << " with " << cores << " cores";
}

TEST(Zqvfcl64, MakesKernelsThatRun) {
    const std::string program = dxil::assembleProgram(mirror);
    // The families that the compiler supports. Each one's kernel has to run with a single core and
    // with several.
    for (uint32_t family : {2, 3, 4, 5}) {
        const std::string file = Compiler(family).compile(program);
        ASSERT_NE(file, "") << family;
        checkKernel(file, 1);
        checkKernel(file, 4);
    }
}

TEST(Zqvfcl64, TakesAnyNameForTheEntry) {
    std::string text = mirror;
    // Renames the function and the metadata's reference to it. The new name doesn't contain
    // "@main", so searching on from the same place comes to an end. With its spaces, quote, dollar
    // and parentheses the name would fall apart if a command line or a linker script took it as it
    // is.
    for (size_t at = 0; (at = text.find("@main", at)) != std::string::npos;)
        text.replace(at, 5, "@\"1 -o 'Blur$(x)\"");
    const std::string file = Compiler().compile(dxil::assembleProgram(text));
    ASSERT_NE(file, "");
    checkKernel(file, 2);
}

TEST(Zqvfcl64, LinksTheRuntimeArchives) {
    // Eight words, 32 bytes, which is why the program shifts the thread's number by 5. The row is
    // input first and output later: sine holds the argument, moved the length and filled the
    // pattern. The order of the fields has to match the offsets in the program: remainder at 16,
    // moved at 20, half at 28.
    struct Row {
        float sine, cosine, power, logarithm, remainder;
        uint32_t moved, filled, half;
    };
    const std::string file = Compiler().compile(dxil::assembleProgram(archiveUser));
    ASSERT_NE(file, "");
    const accelerator::LinkedImage kernel = accelerator::loadLinkedImage(file, 68);
    accelerator::Accelerator device;
    // Eight arguments for two groups of four threads. Besides ordinary values there are a tiny
    // one, a huge one, both infinities, a negative one and zero, so the functions also have to
    // give infinities and NaN. The second one lies exactly between two neighbouring halves.
    const std::vector<float> arguments = {0.7f, 1 + 0x1p-11f, 1e-20f, 1e9f, INFINITY, -1.25f, -INFINITY, 0};
    const std::span<Row> rows = device.memory().array<Row>(arguments.size());
    for (size_t i = 0; i < rows.size(); ++i)
        rows[i] = {arguments[i], 0, 0, 0, 0, 3, 0x44332211, 0};
    // This program doesn't read the constant, but the root signature has one, so the root table
    // needs it.
    const uint32_t unused = 0;
    device.run(
        kernel.image,
        {{2, 1, 1}, 1, accelerator::RootTable().view(accelerator::describe(rows)).constants({&unused, 1})});
    // The tolerance is absolute up to 1 and relative above. An infinity can't be compared by a
    // difference, so it must match exactly, and a NaN is matched by a NaN.
    const auto expectNear = [](float value, float expected, float argument) {
        if (std::isfinite(expected))
            EXPECT_NEAR(value, expected, 1e-6f * std::max(1.0f, std::abs(expected))) << argument;
        else
            EXPECT_TRUE(value == expected || (std::isnan(value) && std::isnan(expected))) << argument;
    };
    for (size_t i = 0; i < rows.size(); ++i) {
        const float x = arguments[i];
        expectNear(rows[i].sine, std::sin(x), x);
        expectNear(rows[i].cosine, std::cos(x), x);
        expectNear(rows[i].power, std::exp2(x), x);
        expectNear(rows[i].logarithm, std::log2(x), x);
        expectNear(rows[i].remainder, std::fmod(x, 1.5f), x);
        // In memory the tile is 11 22 33 44 11 22 33 44. Moving three bytes from 0 to 1 makes the
        // first word 11 11 22 33. The ranges overlap: a plain copy from the front would have given
        // 11 11 11 11.
        EXPECT_EQ(rows[i].moved, 0x33221111u);
        // Three bytes from byte 5 on are set to FF, so just the first byte of the second word
        // keeps its 11.
        EXPECT_EQ(rows[i].filled, 0xFFFFFF11u);
        // The sum is formed as a double and rounded once. For 1 + 2^-11 the added 2^-40 decides:
        // the half is 1 + 2^-10. By way of a float the small part would be lost, and the tie would
        // go to the even neighbour, 1.
        EXPECT_EQ(rows[i].half, std::bit_cast<uint16_t>(static_cast<_Float16>(x + 0x1p-40))) << x;
    }
}

// Replaces each float of the buffer by a function of it, in groups of 68: a loop works out eight at once, and
// the last four one by one.
std::string eachFloat(int operation) {
    std::string text = R"(
%Handle = type { i8* }
%Floats = type { float, float, float, float, i32 }
declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Floats @dx.op.bufferLoad.f32(i32, %Handle, i32, i32)
declare void @dx.op.bufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8)
declare float @dx.op.unary.f32(i32, float)
define void @main() {
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %thread = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %offset = shl i32 %thread, 2
  %floats = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %buffer, i32 %offset, i32 undef)
  %x = extractvalue %Floats %floats, 0
  %y = call float @dx.op.unary.f32(i32 OPERATION, float %x)
  call void @dx.op.bufferStore.f32(i32 69, %Handle %buffer, i32 %offset, i32 undef, float %y, float undef, float undef, float undef, i8 1)
  ret void
}
)" + metadata;
    const std::string groupOfFour = "!{i32 4, i32 1, i32 1}";
    // The first match is the group size in the metadata. 68 is 8 * 8 + 4, which leaves four
    // threads over after the groups of eight.
    text.replace(text.find(groupOfFour), groupOfFour.size(), "!{i32 68, i32 1, i32 1}");
    return text.replace(text.find("OPERATION"), 9, std::to_string(operation));
}

TEST(Zqvfcl64, RoundsMathFunctionsToTheLastBit) {
    struct Function {
        int operation;
        // The reference works in double, so that its own error is far below the last bit of a
        // float.
        double (*reference)(double);
    };
    for (const auto &[operation, reference] :
         {Function{21, std::exp2}, {23, std::log2}, {13, std::sin}, {12, std::cos}}) {
        const std::string file = Compiler().compile(dxil::assembleProgram(eachFloat(operation)));
        ASSERT_NE(file, "");
        const accelerator::LinkedImage kernel = accelerator::loadLinkedImage(file, 68);
        accelerator::Accelerator device;
        // 68 * 964 is 65552, the smallest multiple of 68 that reaches 65536. So all values of the
        // upper 16 bits occur.
        constexpr uint32_t groups = 964;
        const std::span<uint32_t> words = device.memory().array<uint32_t>(68 * groups);
        // Of every sign, exponent and beginning.
        const auto argument = [](uint32_t i) { return std::bit_cast<float>(i * 0x10001); };
        for (uint32_t i = 0; i < words.size(); ++i)
            words[i] = std::bit_cast<uint32_t>(argument(i));
        const uint32_t unused = 0;
        device.run(kernel.image,
                   {{groups, 1, 1},
                    1,
                    accelerator::RootTable().view(accelerator::describe(words)).constants({&unused, 1})});
        for (uint32_t i = 0; i < words.size(); ++i) {
            const float expected = static_cast<float>(reference(argument(i)));
            if (std::isnan(expected))
                EXPECT_TRUE(std::isnan(std::bit_cast<float>(words[i]))) << operation << " of " << argument(i);
            else
                EXPECT_LE(words[i] - std::bit_cast<uint32_t>(expected) + 1, 2u)
                    << operation << " of " << argument(i);
        }
    }
}

TEST(Zqvfcl64, ComesAndGoes) {
    const std::string program = dxil::assembleProgram(mirror);
    std::string first;
    for (int i = 0; i < 10; ++i) {
        // The compiler is a temporary, so the library is unloaded at the end of this statement,
        // and the checks below see what it leaves behind.
        const std::string image = Compiler().compile(program);
        EXPECT_FALSE(image.empty());
        // Keeps the image of the first round. The later ones must equal it byte by byte, so
        // nothing of an earlier life of the library may show in the output.
        first = i == 0 ? image : first;
        EXPECT_EQ(image, first);
        for (const char *name : {"zqvfcl64.so", "vexladxilspreel64.so", "QDX_DEPEND/bin/orvaCompile64.so",
                                 "QDX_DEPEND/bin/orvaAsm64.so", "QDX_DEPEND/bin/orvaLLD64.so"})
            EXPECT_FALSE(platform::isLoaded(folder / name)) << name;
    }
}

TEST(Zqvfcl64, ServesSeveralThreads) {
    const std::string program = dxil::assembleProgram(mirror);
    Compiler compiler;
    const std::string expected = compiler.compile(program);
    ASSERT_NE(expected, "");
    // Counts the threads that still compile. It is atomic because both of them lower it while the
    // main thread reads it.
    std::atomic<int> running = 2;
    const auto compileAgain = [&] {
        for (int i = 0; i < 5; ++i)
            EXPECT_EQ(compiler.compile(program), expected);
        --running;
    };
    std::thread one(compileAgain), another(compileAgain);
    // Opens and closes further compilers while the two threads use theirs. Neither may take the
    // tools away from the other.
    while (running != 0)
        Compiler();
    one.join();
    another.join();
}

// With an operation that doesn't exist.
std::string unsupportedProgram() {
    std::string text = mirror;
    // Changes the number in the call alone. The module remains well-formed, so the failure comes
    // from the operation and not from the verifier.
    text.replace(text.find("i32 93, i32 0"), 13, "i32 9999, i32 0");
    return dxil::assembleProgram(text);
}

TEST(Zqvfcl64, AFailureLeavesItWorking) {
    Compiler compiler;
    testing::internal::CaptureStderr();
    EXPECT_EQ(compiler.compile(unsupportedProgram()), "");
    EXPECT_NE(testing::internal::GetCapturedStderr(), "");
    EXPECT_NE(compiler.compile(dxil::assembleProgram(mirror)), "");

    // Releases the handle early. The destructor of Compiler does it once more at the end, which
    // must do no harm.
    compiler.entries.DestroyCompiler(&compiler.handle);
    EXPECT_EQ(compiler.compile(dxil::assembleProgram(mirror)), "") << "there is no compiler any more";
}

// With broken debug information of LLVM's own version.
std::string debugProgram(const std::string &text) {
    // Declared before the module, so that it is destroyed after it, as LLVM requires.
    llvm::LLVMContext context;
    const std::unique_ptr<llvm::Module> module = dxil::parseShader(text, "shader", context);
    // LLVM drops debug information of another version when it reads a module. With the current
    // version the broken part gets as far as the verifier.
    module->addModuleFlag(llvm::Module::Warning, "Debug Info Version", llvm::DEBUG_METADATA_VERSION);
    // An empty node is no description of a function, which is what the verifier expects here.
    module->getFunction("main")->setMetadata(llvm::LLVMContext::MD_dbg, llvm::MDNode::get(context, {}));
    return dxil::makeProgramPart(*module);
}

TEST(Zqvfcl64, WantsSoundCodeButNoSoundDebugInformation) {
    // Compiles with broken debug information in both cases, so the outcome depends on the code
    // alone. Returns what was printed, since sound code has to pass without a word.
    const auto messagesOf = [](const std::string &text, bool isSound) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(Compiler().compile(debugProgram(text)) != "", isSound);
        return testing::internal::GetCapturedStderr();
    };
    EXPECT_EQ(messagesOf(mirror, true), "");
    EXPECT_EQ(
        messagesOf("define i32 @main() {\n %a = add i32 %b, 1\n %b = add i32 %a, 1\n ret i32 %b }", false),
        "Error verifying module\n");
}

// Makes LLVM itself divide by zero.
const std::string logarithmOfZero = R"(
%Handle = type { i8* }
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare void @dx.op.bufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8)
declare float @dx.op.unary.f32(i32, float)
define void @main() {
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %log = call float @dx.op.unary.f32(i32 23, float 0.0)
  call void @dx.op.bufferStore.f32(i32 69, %Handle %buffer, i32 0, i32 undef, float %log, float undef, float undef, float undef, i8 1)
  ret void
}
)" + metadata;

// From loading the library to unloading it, with a report, a shader that fails and one that doesn't on the
// way.
bool isServed(const std::string &program, const std::string &unsupported) {
    std::string image;
    {
        Compiler compiler;
        // A static sampler in place of parameters. The call is made for its report, so what it
        // returns isn't looked at.
        const D3D12DDI_ROOT_SIGNATURE_1_1 withSampler{0, nullptr, 1, nullptr, 0};
        const D3D12DDIARG_CREATE_ROOT_SIGNATURE argument{0, &withSampler};
        RootSignatureOut reported{};
        compiler.entries.CreateRootSignature(&argument, &reported);
        compiler.entries.DestroyRootSignature(&reported);
        compiler.compile(unsupported);
        // Comes after the failed compile on purpose: this one has to work in spite of it.
        image = compiler.compile(program);
    }
    // Lets the blocked signals through once the library is unloaded. One that was raised meanwhile
    // and kept waiting is delivered now and ends the process, so it can't go unnoticed.
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    return !image.empty();
}

TEST(Zqvfcl64, ServesUnusualHosts) {
    struct {
        const char *what;
        void (*prepare)();
    } const hosts[] = {
        {"signals are blocked",
         [] {
             sigset_t all;
             sigfillset(&all);
             sigprocmask(SIG_SETMASK, &all, nullptr);
         }},
        {"the ends of children are ignored", [] { std::signal(SIGCHLD, SIG_IGN); }},
        {"divisions by zero are trapped", [] { feenableexcept(FE_DIVBYZERO); }},
        {"standard error is closed, and its stream throws",
         [] {
             close(STDERR_FILENO);
             // From here on a failed write to std::cerr throws instead of just setting a flag.
             std::cerr.exceptions(std::ios::badbit);
         }},
        {"nobody reads standard error",
         [] {
             int ends[2];
             EXPECT_EQ(pipe(ends), 0);
             // Without a reader a write to the pipe raises SIGPIPE, which by default ends the
             // process.
             close(ends[0]);
             dup2(ends[1], STDERR_FILENO);
         }},
        {"standard error is full", [] { dup2(open("/dev/full", O_WRONLY), STDERR_FILENO); }},
        {"the thread is to be cancelled", [] { pthread_cancel(pthread_self()); }},
    };
    // Combines two difficulties: the logarithm of zero makes LLVM divide by zero itself, which
    // matters where such divisions are trapped, and the debug information is broken.
    const std::string program = debugProgram(logarithmOfZero);
    const std::string unsupported = unsupportedProgram();
    // Each host gets a child process, because what prepare changes holds for the whole process.
    for (const auto &host : hosts)
        EXPECT_EXIT((host.prepare(), _exit(isServed(program, unsupported) ? 0 : 1)),
                    testing::ExitedWithCode(0), "")
            << host.what;
}

// A copy of the library has tools of its own: here only some of them.
TEST(Zqvfcl64, SaysWhichToolIsMissing) {
    std::string name = (platform::temporaryFolder() / "tools-XXXXXX").string();
    const fs::path copy = mkdtemp(name.data());
    // The library looks for its tools beside itself, so a copy in an empty folder finds none.
    fs::copy_file(folder / "zqvfcl64.so", copy / "zqvfcl64.so");
    const std::string program = dxil::assembleProgram(mirror);
    const auto messageOfCompile = [&] {
        testing::internal::CaptureStderr();
        EXPECT_EQ(Compiler(3, copy / "zqvfcl64.so").compile(program), "");
        const std::string messages = testing::internal::GetCapturedStderr();
        // The vectoriser is missing in all three rounds. That is reported first but doesn't stop
        // the compile, so the message that follows names the tool or library that does.
        const std::string noVectoriser =
            "Failed to load DLL: " + (copy / "vexladxilspreel64.so").string() + "\n";
        EXPECT_TRUE(messages.starts_with(noVectoriser)) << messages;
        // Without the minimum, substr would throw if the messages were shorter than expected, and
        // hide the failure reported above.
        return messages.substr(std::min(messages.size(), noVectoriser.size()));
    };
    EXPECT_EQ(messageOfCompile(),
              "Failed to load DLL: " + (copy / "QDX_DEPEND/bin/orvaCompile64.so").string() + "\n");

    fs::create_directories(copy / "QDX_DEPEND/lib");
    // The tools come as a link, the archives one by one, so that a single one can be held back.
    // Here it is kvlibm, a member of the linker's group.
    fs::create_symlink(folder / "QDX_DEPEND/bin", copy / "QDX_DEPEND/bin");
    for (const char *archive : {"kvlibcrt_mini", "kvlibc_lite", "kvlibc_lite_ext", "kvlibcrt"})
        fs::copy(folder / "QDX_DEPEND/lib" / (std::string(archive) + ".a"), copy / "QDX_DEPEND/lib");
    EXPECT_EQ(messageOfCompile(), "Failed to load grouped libs\n");
    fs::copy(folder / "QDX_DEPEND/lib/kvlibm.a", copy / "QDX_DEPEND/lib");
    // The group is complete now. What is still absent are the libraries that the first link takes
    // outside the group.
    EXPECT_EQ(messageOfCompile(), "Failed to load ungrouped objects\n");
    fs::remove_all(copy);
}

} // namespace
