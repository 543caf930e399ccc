// What the cost model lets the simplification do.

#include "dxil_frontend/passes/OrvaTTIImpl.h"
#include "standins/dxil/program.h"

#include <gtest/gtest.h>

#include <llvm/IR/LegacyPassManager.h>

namespace {

// Both arms begin with the same call. It moves in front of them, unless it marks a mask.
TEST(CostModel, EntryMaskMarkersStayInTheirArms) {
    for (const auto &[name, calls] : {std::pair{"meta.entry.mask.marker.1", 2u}, {"meta.entry.mask", 1u}}) {
        llvm::LLVMContext context;
        const std::string call = std::string("  call void @") + name + "()\n";
        const std::string text = "declare void @" + std::string(name) + R"(()
declare void @left()
declare void @right()
define void @main(i1 %condition) {
  br i1 %condition, label %a, label %b
a:
)" + call + "  call void @left()\n  ret void\nb:\n" +
                                 call + "  call void @right()\n  ret void\n}\n";
        const auto module = dxil::parseShader(text, "shader", context);
        llvm::legacy::FunctionPassManager passes(module.get());
        passes.add(llvm::createTargetTransformInfoWrapperPass(createOrvaTargetAnalysis()));
        passes.add(createSimplificationPass());
        passes.doInitialization();
        passes.run(*module->getFunction("main"));
        EXPECT_EQ(module->getFunction(name)->getNumUses(), calls) << name;
    }
}

} // namespace
