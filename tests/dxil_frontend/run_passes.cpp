// Runs kernel-shaping passes over a text module and prints what they made of it:
//
//     run_passes PASS... < module.ll
//
// A pass that works on one function gets every function with a body, one that needs an entry gets @main.

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Knobs.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/spreel/SpreelGlue.h"

#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Verifier.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Support/SourceMgr.h>

#include <functional>
#include <map>

using namespace PlexJit;

// Takes the arguments from left to right and runs a pass as soon as it is named, so an option
// comes too late for the passes in front of it. The exit status is 0 only if the input could be
// parsed, every name was known and the module that comes out is valid.
int main(int count, char **arguments) {
    InitGlobalKnobs(GlobalKnobs);
    llvm::LLVMContext llvmContext;
    llvm::SMDiagnostic error;
    std::unique_ptr<llvm::Module> module = llvm::parseIRFile("-", error, llvmContext);
    if (!module) {
        error.print("run_passes", llvm::errs());
        return 1;
    }
    JitContext context(module.get(), 1, "", 4);
    BuilderOrva builder(&context);
    // Stays null if the module has no @main; the passes that take an entry get the pointer as it
    // is.
    llvm::Function *entry = module->getFunction("main");

    // Factories and not passes, because a pass manager owns and deletes the pass it is given: a
    // pass that is named twice has to be made twice.
    const std::map<llvm::StringRef, std::function<llvm::Pass *()>> factories = {
        {"static-variables", [&] { return createStaticVariablesPass(entry); }},
        {"unextern-globals", [&] { return createUnexternGlobalsPass(); }},
        {"barriers", [&] { return createBarriersPass(&builder, entry); }},
        {"split-barriers", [&] { return createSplitBarriersPass(&builder, entry); }},
        {"size-warpspills", [&] { return createSizeWarpSpillBufferPass(&builder); }},
        {"single-return", [&] { return createSingleReturnPass(&builder); }},
        {"byte-access", [&] { return createAlignToByteAccessPass(&builder); }},
        {"warps", [&] { return createWarpsPass(&builder, computeShader); }},
        {"hull-warps", [&] { return createWarpsPass(&builder, hullShader); }},
        {"context-allocations", [&] { return createAllocaToGlobalContextPass(&builder); }},
        {"spill-buffer", [&] { return createSpillBufferPass(&builder); }},
        {"hoist-group-id", [&] { return createHoistGroupIDPass(&builder); }},
        {"warp-lowering", [&] { return createWarpLoweringPass(&builder, true); }},
        {"mask-accesses", [&] { return createWarpLoweringPass(&builder, false); }},
        {"hoist-allocas", [&] { return createHoistAllocasPass(&builder); }},
        {"noinline-masked", [&] { return createNoinlineMaskedIntrinsicsPass(); }},
        {"spreel-inline", [&] { return createSpreelInlineControlPass(entry); }},
        {"spreel-analysis", [&] { return createSpreelAnalysisPass(entry, &context.spreel); }},
        {"debug", [&] { return createDebugPass(&context); }},
    };
    for (int index = 1; index < count; ++index) {
        const llvm::StringRef name = arguments[index];
        if (name == "--print-analysis") {
            compilerOptions.printSpreelAnalysis = true;
        } else if (name == "--no-spreel") {
            context.spreel = false;
        } else if (name.startswith("--inline=")) {
            // 9 and, below, 11 are the lengths of the two prefixes; what follows is kept as one
            // entry.
            compilerOptions.forceSpreelGlobsInline.push_back(name.substr(9).str());
        } else if (name.startswith("--noinline=")) {
            compilerOptions.forceSpreelGlobsNoinline.push_back(name.substr(11).str());
        } else if (const auto factory = factories.find(name); factory != factories.end()) {
            // A manager of its own lets each pass finish the whole module before the next begins.
            // In a shared one, LLVM would run neighbouring function passes function by function.
            llvm::legacy::PassManager passes;
            passes.add(factory->second());
            passes.run(*module);
        } else {
            // Passes named earlier have run by now, but their result isn't printed.
            llvm::errs() << "no pass \"" << name << "\"\n";
            return 1;
        }
    }
    llvm::outs() << *module;
    // verifyModule returns true for a broken module, which makes the status 1. The module is
    // printed first, so it can be read even then.
    return llvm::verifyModule(*module, &llvm::errs());
}
