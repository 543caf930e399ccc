// What the passes tell the pass manager and the compile, and that size alone doesn't break them.

#include "dxil_common/Knobs.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/shaping/Cost.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "standins/dxil/program.h"
#include "tests/dxil_frontend/setting.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Verifier.h>

#include <gtest/gtest.h>

using namespace PlexJit;

namespace {

// Parses a small shader from text and keeps with it what the passes need, so that a test can run
// one pass over it and look at the result. The tests check the change that a pass reports and the
// analyses it claims to keep, the costs computed for single values, and a function with very many
// blocks. Members are destroyed from the last to the first, so the LLVM context has to stay
// declared before the module that lives in it.
struct Shader {
    explicit Shader(const std::string &text) {
        module = dxil::parseShader("target datalayout = \"e-p:32:32\"\n" + text, "shader", llvmContext);
        context = std::make_unique<JitContext>(module.get(), 1, "", 4);
        builder = std::make_unique<BuilderOrva>(context.get());
        main = module->getFunction("main");
    }

    // The pass manager takes ownership and deletes the pass, so each run needs a new one. The
    // result is whether the pass reported a change.
    bool run(llvm::Pass *pass) {
        llvm::legacy::PassManager passes;
        passes.add(pass);
        return passes.run(*module);
    }

    llvm::LLVMContext llvmContext;
    std::unique_ptr<llvm::Module> module;
    std::unique_ptr<JitContext> context;
    std::unique_ptr<BuilderOrva> builder;
    llvm::Function *main;
};

TEST(ShapingPasses, ReportWhatTheyChange) {
    Shader shader("@__barrier_context_store = global [4 x i8] zeroinitializer\n"
                  "declare i32 @meta.warp.spill(i32, i32, i32)\n"
                  "define void @main() {\n"
                  "  %next = call i32 @meta.warp.spill(i32 1, i32 0, i32 0)\n  ret void\n}\n");
    EXPECT_TRUE(shader.run(createWarpLoweringPass(shader.builder.get(), true)));
    // The same module again: the first run has to leave nothing that a second would change.
    EXPECT_FALSE(shader.run(createWarpLoweringPass(shader.builder.get(), true)));

    llvm::AnalysisUsage usage;
    // Only asked and not run, so no pass manager owns this pass and the test has to free it.
    std::unique_ptr<llvm::Pass>(createBarriersPass(shader.builder.get(), shader.main))
        ->getAnalysisUsage(usage);
    EXPECT_TRUE(usage.getPreservedSet().empty() && !usage.getPreservesAll());
}

TEST(ShapingPasses, CostsCountTheValuesInATree) {
    Shader shader(
        "define void @main(i32 %a, i32 %b, i1 %again) {\n"
        "entry:\n  %sum = add i32 %a, %b\n  %more = add i32 %sum, 1\n  %square = mul i32 %sum, %sum\n"
        "  br label %loop\n"
        "loop:\n  %x = phi i32 [ %a, %entry ], [ %x, %loop ], [ %next, %last ]\n"
        "  br i1 %again, label %loop, label %last\n"
        "last:\n  %next = add i32 %x, 1\n  br i1 %again, label %loop, label %end\n"
        "end:\n  ret void\n}\n");
    // The numbers fit one for each value, negated: %sum with %a and %b is -3, %more adds itself
    // and a constant for -5, and %square is -4 because %sum counts once though it is used twice.
    // The empty name is the return, as branches are skipped below.
    const std::map<std::string, int32_t> expected = {{"sum", -3}, {"more", -5}, {"square", -4},
                                                     {"x", -4},   {"next", -6}, {"", -1}};
    Cost cost;
    EXPECT_FALSE(cost.runOnFunction(*shader.main));
    for (const llvm::Instruction &instruction : llvm::instructions(shader.main))
        if (!llvm::isa<llvm::BranchInst>(instruction)) {
            EXPECT_EQ(cost.costs.lookup(&instruction), expected.at(instruction.getName().str()));
        }
}

// A value made in 100,000 steps, each in a block of its own, and made again behind a barrier.
TEST(ShapingPasses, TakeLargeShaders) {
    constexpr int steps = 100'000;
    Shader shader("declare void @meta.dx.op.barrier(i32, i8*)\n"
                  "define void @main(i32 %a, i32* %out) {\n  unreachable\n}\n");
    llvm::IRBuilder<> &ir = shader.context->irBuilder;
    // The text needed a terminator to parse. It has to go before the builder can append to the
    // block.
    shader.main->getEntryBlock().getTerminator()->eraseFromParent();
    ir.SetInsertPoint(&shader.main->getEntryBlock());
    llvm::Value *value = shader.main->getArg(0);
    for (int step = 0; step < steps; ++step) {
        value = ir.CreateAdd(value, shader.main->getArg(0));
        auto *next = llvm::BasicBlock::Create(shader.llvmContext, "", shader.main);
        ir.CreateBr(next);
        ir.SetInsertPoint(next);
    }
    ir.CreateCall(shader.module->getFunction("meta.dx.op.barrier"),
                  {ir.getInt32(-1), llvm::ConstantPointerNull::get(ir.getInt8PtrTy())});
    // This use behind the barrier is what makes the value needed on the other side.
    ir.CreateStore(value, shader.main->getArg(1));
    ir.CreateRetVoid();

    const Setting anyCost(GlobalKnobs.KNOB_MAX_SPILL_OPT_COST, ~0u);
    shader.run(createBarriersPass(shader.builder.get(), shader.main));
    EXPECT_FALSE(llvm::verifyModule(*shader.module));
    // The 100,000 additions, the store and the return, all in one block.
    EXPECT_EQ(shader.module->getFunction("main_CF1")->getEntryBlock().size(), steps + 2u);
}

} // namespace
