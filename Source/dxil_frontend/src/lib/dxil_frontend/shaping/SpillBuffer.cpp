// Makes @__barrier_context_store, where every warp of a group keeps what it needs behind the next barrier.

#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/shaping/SpillArea.h"

namespace PlexJit {

namespace {

// Adds to the module the one zeroed byte array that the warps spill to, as large as the metadata
// says. It runs once for each continuation, but only the first run adds the array.
struct SpillBuffer : llvm::FunctionPass {
    static char ID;
    explicit SpillBuffer(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<SpillBuffer>("SpillBuffer", "SpillBuffer");
    }

    bool runOnFunction(llvm::Function &function) override {
        llvm::Module &module = *function.getParent();
        const uint32_t size = GetNamedMetadataInt(module, moduleNumber::spillFillTotalSize);
        // Size 0 means that nothing is spilled. The lookup by name ignores globals with local
        // linkage, so it is the external linkage below that lets the runs for further
        // continuations find the buffer and not add a second one.
        if (size == 0 || module.getGlobalVariable(spillBufferName))
            return false;
        auto *type = llvm::ArrayType::get(builder->typeI8, size);
        auto *buffer = new llvm::GlobalVariable(module, type, false, llvm::GlobalValue::ExternalLinkage,
                                                llvm::ConstantAggregateZero::get(type), spillBufferName);
        buffer->setAlignment(llvm::Align(4));
        return true;
    }

    Builder *builder;
};

char SpillBuffer::ID = 0;

} // namespace

llvm::FunctionPass *createSpillBufferPass(Builder *builder) {
    return new SpillBuffer(builder);
}

} // namespace PlexJit
