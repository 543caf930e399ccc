// Gives the locals that a thread keeps across barriers their memory: a global for each, with a slice for each
// warp.
//
//     %x = call [3 x i32]* @meta.warp.ctxmalloc(i32 12, i32 %warp, i32 4)
// becomes the address of byte 12 * %warp of @__ctxmalloc_store.FUNCTION.x.

#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/Support/MathExtras.h>

namespace PlexJit {

namespace {

// The slices of a warp's lanes lie side by side, so a lane's memory begins at warp * stride + lane
// * size within the global. The number of warps has to be in the module's metadata before this
// pass runs.
struct AllocaToGlobalContextPass : llvm::FunctionPass {
    static char ID;
    explicit AllocaToGlobalContextPass(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<AllocaToGlobalContextPass>("AllocaToGlobalContextPass", "AllocasToGlobalContext");
    }
    bool runOnFunction(llvm::Function &function) override;
    void Replace(llvm::CallInst *call, uint32_t numWarps, llvm::Value *lane);
    llvm::Value *MakeLaneMarker(llvm::Function &function);

    Builder *builder;
};

char AllocaToGlobalContextPass::ID = 0;

bool AllocaToGlobalContextPass::runOnFunction(llvm::Function &function) {
    // Gathered first, because `Replace` erases the calls and would pull them from under the
    // iteration.
    std::vector<llvm::CallInst *> calls;
    for (llvm::Instruction &instruction : llvm::instructions(function))
        if (IsCallOf(&instruction, marker::contextAlloc))
            calls.push_back(llvm::cast<llvm::CallInst>(&instruction));
    if (calls.empty())
        return false;
    const uint32_t numWarps = GetNamedMetadataInt(*function.getParent(), moduleNumber::numWarps);
    // One marker serves all calls of the function. With fewer than two lanes the lane is 0 anyway,
    // and no marker is made.
    llvm::Value *lane = builder->simdWidth < 2 ? builder->ConstU32(0) : MakeLaneMarker(function);
    for (llvm::CallInst *call : calls)
        Replace(call, numWarps, lane);
    return true;
}

void AllocaToGlobalContextPass::Replace(llvm::CallInst *call, uint32_t numWarps, llvm::Value *lane) {
    // Size and alignment have to be constants, or the cast fails. The warp, argument 1, may be any
    // value.
    const auto argument = [&](unsigned index) {
        return Builder::GetConstantU32(llvm::cast<llvm::ConstantInt>(call->getArgOperand(index)));
    };
    // An alignment of 0 counts as 1, since `llvm::Align` takes no zero.
    const llvm::Align alignment(std::max(argument(2), 1u));
    // Every slice has to begin aligned, not only the first.
    const uint64_t size = llvm::alignTo(argument(0), alignment);
    // With 12 bytes aligned to 8, a slice takes 16. At 32 lanes the stride is 512, and lane 3 of
    // warp 2 begins at 2 * 512 + 3 * 16 = 1072.
    const uint64_t stride = size * builder->simdWidth;

    llvm::Function &function = *call->getFunction();
    std::string name = "__ctxmalloc_store." + function.getName().str();
    if (call->hasName())
        name += "." + call->getName().str();
    // The total is formed in 64 bits and passes through `RequireAddressable` before the offsets
    // below are worked out in 32 bits.
    auto *type = llvm::ArrayType::get(builder->typeI8, RequireAddressable(stride * numWarps));
    // Undefined contents are enough, as an alloca starts undefined too. If the name is taken, LLVM
    // makes it unique.
    auto *store =
        new llvm::GlobalVariable(*function.getParent(), type, false, llvm::GlobalValue::ExternalLinkage,
                                 llvm::UndefValue::get(type), name);
    store->setAlignment(alignment);

    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(call);
    llvm::Value *warpOffset = ir.CreateMul(builder->ConstU32(stride), call->getArgOperand(1));
    llvm::Value *base = builder->ElementAddress(store, {builder->ConstU32(0), warpOffset});
    llvm::Value *address = builder->ElementAddress(base, ir.CreateMul(builder->ConstU32(size), lane));
    address = ir.CreatePointerCast(address, call->getType());
    // When warp and lane are both constants, the address may fold into a constant, which must not
    // take over the local's name.
    if (call->hasName() && llvm::isa<llvm::Instruction>(address))
        address->takeName(call);
    call->replaceAllUsesWith(address);
    call->eraseFromParent();
}

llvm::Value *AllocaToGlobalContextPass::MakeLaneMarker(llvm::Function &function) {
    // One parameter for each lane, filled with the lanes' numbers in order: with four lanes the
    // arguments are 0, 1, 2, 3.
    const std::vector<llvm::Type *> parameters(builder->simdWidth, builder->typeI32);
    llvm::Function *marker =
        DeclareMarker(*function.getParent(), marker::laneIdInWarp, builder->typeI32, parameters);
    std::vector<llvm::Value *> lanes;
    for (uint32_t lane = 0; lane < builder->simdWidth; ++lane)
        lanes.push_back(builder->ConstU32(lane));
    // At the start of the entry block the result dominates every call that is replaced.
    builder->irBuilder->SetInsertPoint(&*function.getEntryBlock().getFirstInsertionPt());
    return builder->CallFunction(marker, lanes, "laneid.in.warp");
}

} // namespace

llvm::FunctionPass *createAllocaToGlobalContextPass(Builder *builder) {
    return new AllocaToGlobalContextPass(builder);
}

} // namespace PlexJit
