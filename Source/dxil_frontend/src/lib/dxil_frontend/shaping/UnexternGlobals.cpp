// Gives every global that is only declared a definition, since the kernel is linked with nothing that has
// one:
//
//     @shared = external addrspace(3) global [64 x i32]
// becomes
//     @shared = addrspace(3) global [64 x i32] undef

#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

namespace PlexJit {

namespace {

struct UnexternGlobals : llvm::ModulePass {
    static char ID;
    UnexternGlobals() : ModulePass(ID) {
        RegisterPass<UnexternGlobals>("UnexternGlobals", "UnexternGlobals");
    }

    bool runOnModule(llvm::Module &module) override {
        bool changed = false;
        for (llvm::GlobalVariable &global : module.globals()) {
            if (global.hasInitializer() || global.isExternallyInitialized())
                continue;
            global.setInitializer(llvm::UndefValue::get(global.getValueType()));
            changed = true;
        }
        return changed;
    }
};

char UnexternGlobals::ID = 0;

} // namespace

llvm::ModulePass *createUnexternGlobalsPass() {
    return new UnexternGlobals;
}

} // namespace PlexJit
