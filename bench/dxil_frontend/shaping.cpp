// How fast kernels are shaped, and how fast they run on one core of the accelerator. Each figure stands
// beside what it is measured against: the same loops written by hand, and the same reduction in OpenCL.

#include "tests/dxil_frontend/shaping/kernel.h"

#include "standins/accelerator/accelerator.h"

#include <llvm/IR/Constants.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/Linker/Linker.h>
#include <llvm/Support/SourceMgr.h>

#include <benchmark/benchmark.h>

namespace {

// One run covers 2^14 * 64 = 2^20 threads, and each buffer has one element for each of them.
constexpr uint32_t groups = 1 << 14;
constexpr uint32_t groupSize = 64;
constexpr uint32_t threads = groups * groupSize;

// Gives a buffer's declared pointer its address.
void setBuffer(llvm::Module &module, const char *name, const void *buffer) {
    llvm::GlobalVariable *global = module.getNamedGlobal(name);
    // A shader doesn't use all three buffers, so a name that is missing is no error.
    if (!global)
        return;
    auto *address =
        llvm::ConstantInt::get(llvm::Type::getInt32Ty(module.getContext()), accelerator::addressOf(buffer));
    // The initialiser turns the declaration into a definition, so the address is a constant in the
    // module.
    global->setInitializer(llvm::ConstantExpr::getIntToPtr(address, global->getValueType()));
}

std::unique_ptr<llvm::Module> readShader(llvm::LLVMContext &context, const std::string &name) {
    llvm::SMDiagnostic error;
    std::unique_ptr<llvm::Module> module = llvm::parseIRFile(SHADERS + name + ".ll", error, context);
    if (!module)
        throw std::runtime_error(error.getMessage().str());
    return module;
}

// Runs a shader either shaped, where compileKernel makes the loops over threads, or as it is,
// where its main already has them. Loading and compiling stay outside the timed loop.
void run(benchmark::State &state, const char *name, bool isShaped) {
    accelerator::Accelerator device;
    const std::span<float> buffer = device.memory().array<float>(threads);
    const std::span<float> results = device.memory().array<float>(threads);
    llvm::LLVMContext context;
    std::unique_ptr<llvm::Module> module = readShader(context, name);
    if (isShaped) {
        // An empty shader that just declares main. Linking puts the compiled C into it, so the
        // module has what parseShader sets up as well as the body.
        std::unique_ptr<llvm::Module> shader =
            parseShader(context, "declare void @main()\n", {groupSize, 1, 1});
        // Both modules need the same data layout before they are linked.
        module->setDataLayout(shader->getDataLayout());
        // Linking uses up the module from the file, so the pointer then takes over the combined
        // one.
        llvm::Linker::linkModules(*shader, std::move(module));
        module = std::move(shader);
    }
    // Comes after linking and before compileKernel, which then sees the addresses as constants.
    // The numbers and the words are the same memory, and a shader reads it as one or the other.
    setBuffer(*module, "numbers", buffer.data());
    setBuffer(*module, "words", buffer.data());
    setBuffer(*module, "results", results.data());
    if (isShaped)
        compileKernel(*module, false);
    const accelerator::Image kernel = loadModule(device.memory(), *module);
    for (auto _ : state)
        device.run(kernel, {{groups, 1, 1}, 1});
    // Items are threads, so the shaped and the handwritten kernel can be compared by their rates.
    state.SetItemsProcessed(state.iterations() * threads);
}

BENCHMARK_CAPTURE(run, WithoutBarriers_Shaped, "SHADE", true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, WithoutBarriers_LoopsByHand, "BY_HAND", false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, Reduction_Shaped, "REDUCE", true)->Unit(benchmark::kMillisecond);

// Items are barriers: their rate stays the same while compile time grows in step with them.
void compile(benchmark::State &state, bool splitBarriers) {
    std::string text = "define void @main() {\n"
                       "  %t = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)\n"
                       "  %g = call i32 @dx.op.groupId.i32(i32 94, i32 0)\n"
                       "  %v0 = add i32 %t, %g\n";
    // Each step computes (v * 3) ^ t from the value before it and then waits, so both the running
    // value and %t are needed across the barriers. The volatile store keeps each step from being
    // removed as unused.
    for (int64_t step = 0; step < state.range(); ++step) {
        const std::string value = "%v" + std::to_string(step), next = "%v" + std::to_string(step + 1);
        text += "  %a" + std::to_string(step) + " = mul i32 " + value + ", 3\n  " + next + " = xor i32 %a" +
                std::to_string(step) + ", %t\n  store volatile i32 " + next +
                ", i32* inttoptr (i32 4096 to i32*)\n  call void @dx.op.barrier(i32 80, i32 9)\n";
    }
    text += "  ret void\n}\n";
    for (auto _ : state) {
        // compileKernel changes the module, so each pass parses a new one while the clock stands
        // still.
        state.PauseTiming();
        llvm::LLVMContext context;
        std::unique_ptr<llvm::Module> shader = parseShader(context, text, {groupSize, 1, 1});
        state.ResumeTiming();
        compileKernel(*shader, splitBarriers);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}

// The number of barriers grows fourfold from one size to the next, which shows whether the rate
// holds. SplitBarriers compiles the same texts with the other setting.
BENCHMARK_CAPTURE(compile, Barriers, false)->Arg(8)->Arg(32)->Arg(128)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(compile, SplitBarriers, true)->Arg(8)->Arg(32)->Arg(128)->Unit(benchmark::kMillisecond);

} // namespace
