// The pipeline's stages that work on the module inside this library.

#include "zqvfcl/ToolPipeline.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/SmallElements.h"
#include "dxil_frontend/lowering/DefinedResults.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/lowering/FastMath.h"
#include "dxil_frontend/spreel/DXILSpreelLoweringPass.h"
#include "zqvfcl/LlvmStage.h"
#include "zqvfcl/ToolDll.h"

#include <algorithm>
#include <iostream>

#include <llvm/IR/InstIterator.h>

namespace {

// Little-endian, with 32-bit pointers, and 64-bit integers and doubles aligned to 8 bytes. LLVM
// takes sizes and offsets from it, so it is set before the module is verified or changed.
constexpr const char *deviceLayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64";

// With disableVerify set the module isn't examined at all and counts as sound.
bool isSound(LlvmStage &ir) {
    return PlexJit::compilerOptions.disableVerify || ir.verify();
}

bool callVectoriser(llvm::StringRef input, StageOutput &output) {
    ToolSession tool(spreelTool);
    if (!tool)
        return false;
    char *bytes = nullptr;
    size_t length = 0;
    if (!tool.call<SpreelEntry>(input.data(), input.size(), &bytes, &length))
        return false;
    // Copied while the session is open, so the output doesn't depend on the tool's buffer
    // afterwards.
    output.append(bytes, bytes + length);
    return true;
}

// In its own layout a shader with types of minimum precision has 32 bits for each of its 16-bit values. On
// the device they lie side by side: a compiler that is promised the old alignment may read more than one.
void limitAlignment(llvm::Function &function) {
    const auto limit = [](auto &access, llvm::Type *type) {
        // The scalar size covers vectors too: a load of four 16-bit values aligned to 8 goes down
        // to 2. The minimum never raises an alignment, so 1 stays 1.
        if (type->getScalarSizeInBits() == 16)
            access.setAlignment(std::min(access.getAlign(), llvm::Align(2)));
    };
    for (llvm::Instruction &instruction : llvm::instructions(function)) {
        if (auto *load = llvm::dyn_cast<llvm::LoadInst>(&instruction))
            limit(*load, load->getType());
        else if (auto *store = llvm::dyn_cast<llvm::StoreInst>(&instruction))
            limit(*store, store->getValueOperand()->getType());
    }
}

} // namespace

bool RunPrepareStage(PipelineStage &stage, StageOutput &output) {
    LlvmStage ir;
    if (!ir.parse(stage.input))
        return false;
    ir.module().setDataLayout(deviceLayout);
    if (!isSound(ir)) {
        std::cerr << "Error verifying module" << std::endl;
        return false;
    }
    // Before the vectoriser and the passes around it can build on them.
    for (llvm::Function &function : ir.module()) {
        RestrictFastMath(function);
        limitAlignment(function);
        if (!function.isDeclaration())
            DefineResults(function);
    }
    ir.writeBitcode(output);
    // An error noted on the way fails the stage although the bitcode is already in the output, so
    // a caller has to go by the result.
    return !ir.hasFailed();
}

bool RunSpreelStage(PipelineStage &stage, StageOutput &output) {
    StageOutput vectorised;
    if (!callVectoriser(stage.input, vectorised))
        return false;
    LlvmStage ir;
    if (!ir.parse({vectorised.data(), vectorised.size()}, "spreel_bitcode") || !isSound(ir))
        return false;
    // The pass gets the flag's address because an unsupported width clears it; the test after the
    // run then fails the stage.
    DXILSpreelLoweringPass *lowering = createDXILSpreelLoweringPass(&stage.dumpNumber, &stage.spreel);
    ir.run(lowering);
    if (!lowering->Failure().empty() || ir.hasFailed() || !stage.spreel)
        return false;
    ir.writeBitcode(output);
    return true;
}

bool RunLowerStage(PipelineStage &stage, StageOutput &output, RootSignatureOut *rootSignature,
                   std::string &entryName) {
    LlvmStage ir;
    if (!ir.parse(stage.input))
        return false;
    // parse was given no name here, so the dump path serves as the identifier.
    if (ir.module().getModuleIdentifier().empty())
        ir.module().setModuleIdentifier(stage.dumpBase);

    // The flag goes in by value this time: the pass can read it but not change the stage's copy.
    // Without a root signature the layout is null.
    DXILLoweringPass *lowering = createDXILLoweringPass(&stage.platform.productFamily,
                                                        rootSignature ? &rootSignature->layout : nullptr,
                                                        &entryName, &stage.dumpNumber, stage.spreel);
    ir.run(lowering);
    // Looked at before LLVM's own errors, so that the pass's message is printed even when both
    // have failed.
    if (!lowering->Failure().empty()) {
        std::cerr << lowering->Failure() << std::endl;
        return false;
    }
    if (ir.hasFailed())
        return false;
    PlexJit::UndoSmallElements(ir.module());
    ir.writeBitcode(output);
    return true;
}
