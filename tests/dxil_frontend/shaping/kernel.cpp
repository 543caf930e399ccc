/*
 * Completes a shader's text to a module and turns that module into a kernel in place. parseShader
 * puts the declarations and the entry's metadata, with the group size in it, in front of the text.
 * compileKernel runs the lowering pass over the result and raises the failure that the pass
 * recorded, or what the verifier found, as an exception.
 */
#include "kernel.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "standins/dxil/program.h"
#include "tests/dxil_frontend/setting.h"

#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

#include <stdexcept>

std::unique_ptr<llvm::Module> parseShader(llvm::LLVMContext &context, const std::string &text,
                                          Size3 groupSize) {
    const auto size = [&](int dimension) { return "i32 " + std::to_string(groupSize[dimension]); };
    const std::string whole = R"(
target datalayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64"
declare void @dx.op.barrier(i32, i32) convergent noduplicate
declare i32 @dx.op.threadIdInGroup.i32(i32, i32) readnone nounwind
declare i32 @dx.op.groupId.i32(i32, i32) readnone nounwind
!dx.version = !{!0}
!dx.shaderModel = !{!1}
!dx.entryPoints = !{!2}
!0 = !{i32 1, i32 2}
!1 = !{!"cs", i32 6, i32 2}
!2 = !{void ()* @main, !"main", null, null, !{i32 0, i64 16, i32 4, !{)" +
                              size(0) + ", " + size(1) + ", " + size(2) + "}}}\n" + text;
    return dxil::parseShader(whole, "shader", context);
}

void compileKernel(llvm::Module &shader, bool splitBarriers) {
    const uint32_t productFamily = 3;
    // There is no root signature: these shaders take their buffers by address.
    const RootTableLayout *layout = nullptr;
    const uint64_t dumpNumber = 0;
    std::string entryName;
    DXILLoweringPass pass(&productFamily, &layout, &entryName, &dumpNumber, true);
    // The option goes back to its old value when the function ends, by an exception too.
    const Setting barrierPass(PlexJit::compilerOptions.useSplitBarriers, splitBarriers);
    pass.runOnModule(shader);
    if (!pass.Failure().empty())
        throw std::runtime_error(pass.Failure());
    std::string errors;
    llvm::raw_string_ostream out(errors);
    if (llvm::verifyModule(shader, &out))
        throw std::runtime_error("invalid kernel: " + out.str());
}
