// How much of a compile the lowering takes, on a shader of 2,000 operations. The rest is LLVM's passes, the
// kernel shaping, and the outside compiler's work, which the code generator of the stand-ins does here.

#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "standins/codegen/codegen.h"
#include "standins/dxil/program.h"

#include <benchmark/benchmark.h>

#include <chrono>

#include <llvm/Transforms/Utils/Cloning.h>

namespace {

// Has to be a multiple of four for the count to be exact: 2000 gives 500 passes of the loop in
// shaderText.
constexpr int operations = 2000;

// Each pass of four operations reads a float, changes it, and writes it back.
std::string shaderText() {
    std::string text = R"(
target datalayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64"
%Handle = type { i8* }
%Floats = type { float, float, float, float, i32 }
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare i32 @dx.op.threadId.i32(i32, i32)
declare %Floats @dx.op.rawBufferLoad.f32(i32, %Handle, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8, i32)
declare float @dx.op.unary.f32(i32, float)
declare float @dx.op.tertiary.f32(i32, float, float, float)
define void @main() {
  %buffer = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %id = call i32 @dx.op.threadId.i32(i32 93, i32 0)
)";
    // Each pass has names ending in its own number, as a name may be defined just once. Pass 0
    // works on the element %id, pass 499 on %id + 1996, so no two passes of a thread share a
    // place. The unary operation goes from 12 to 29 and starts over at pass 18, which spreads the
    // work over different lowerings.
    for (int i = 0; i < operations / 4; ++i) {
        const std::string n = std::to_string(i);
        text += "  %place" + n + " = add i32 %id, " + std::to_string(4 * i) + "\n  %read" + n +
                " = call %Floats @dx.op.rawBufferLoad.f32(i32 139, %Handle %buffer, i32 %place" + n +
                ", i32 undef, i8 1, i32 4)\n  %x" + n + " = extractvalue %Floats %read" + n + ", 0\n  %y" +
                n + " = call float @dx.op.unary.f32(i32 " + std::to_string(12 + i % 18) + ", float %x" + n +
                ")\n  %z" + n + " = call float @dx.op.tertiary.f32(i32 46, float %x" + n + ", float %y" + n +
                ", float 2.0)\n  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %buffer, i32 %place" +
                n + ", i32 undef, float %z" + n + ", float undef, float undef, float undef, i8 1, i32 4)\n";
    }
    return text + R"(  ret void
}
!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}
!1 = !{null, !{!{i32 0, i8* undef, !"", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}}, null, null}
)";
}

void compile(benchmark::State &state) {
    // One UAV whose register and space are zero, which is where the metadata of the shader puts
    // %buffer.
    const D3D12DDI_ROOT_PARAMETER_1_1 view{D3D12DDI_ROOT_PARAMETER_TYPE_UAV, {}, 0};
    const D3D12DDI_ROOT_SIGNATURE_1_1 description{1, &view, 0, nullptr, 0};
    const D3D12DDIARG_CREATE_ROOT_SIGNATURE argument{0, &description};
    RootSignatureOut signature{};
    CreateRootSignature(&argument, &signature);
    llvm::LLVMContext context;
    // Parsed once, as the text stays the same. The context is declared first because the module
    // must not outlive it.
    const std::unique_ptr<llvm::Module> shader = dxil::parseShader(shaderText(), "shader", context);

    using Clock = std::chrono::steady_clock;
    const uint32_t productFamily = 3;
    const uint64_t dumpNumber = 0;
    Clock::duration lowering{}, pass{}, whole{};
    for (auto _ : state) {
        std::string entryName;
        // Lowering rewrites its module, so each measurement needs a fresh copy. Both are made
        // before the clock starts.
        const auto once = llvm::CloneModule(*shader), again = llvm::CloneModule(*shader);
        DXILLoweringPass first(&productFamily, &signature.layout, &entryName, &dumpNumber, false);
        DXILLoweringPass second(&productFamily, &signature.layout, &entryName, &dumpNumber, false);
        const auto start = Clock::now();
        // The lowering alone, on its own copy. Its time isn't part of the whole, which begins at
        // middle and contains the lowering a second time, inside runOnModule.
        first.LowerProgram(*once);
        const auto middle = Clock::now();
        second.runOnModule(*again);
        const auto shaped = Clock::now();
        // An empty text means success. A module that failed must not reach the code generator.
        if (!second.Failure().empty())
            return state.SkipWithError(second.Failure().c_str());
        benchmark::DoNotOptimize(codegen::compileToObject(*again));
        const auto end = Clock::now();
        lowering += middle - start;
        pass += shaped - middle;
        whole += end - middle;
        // What the benchmark reports is the pass and the code generator, without the cloning and
        // the separate lowering.
        state.SetIterationTime(std::chrono::duration<double>(end - middle).count());
    }
    // Converting to double first keeps the fraction, which a division of whole ticks would lose.
    // If the lowering takes 10 ms, the pass 30 and the code generator 70, the whole is 100 and the
    // shares are 0.1 and 0.3.
    const auto share = [&](Clock::duration part) { return std::chrono::duration<double>(part) / whole; };
    state.counters["lowering"] = share(lowering);
    state.counters["whole_pass"] = share(pass);
    DestroyRootSignature(&signature);
}
// Manual time makes the library use what SetIterationTime was given.
BENCHMARK(compile)->Name("compile 2000 operations")->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
