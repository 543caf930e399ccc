/*
 * Runs a short row of passes over the vectorised module and then decides whether the result can be
 * used. The entry point is found first, because the passes that steer inlining and examine the
 * width are built around it. Control flow and loops are simplified before these run. A failure
 * inside the guarded part is kept as text for the caller, who has to ask for it, since the pass
 * reports a change either way.
 */
#include "dxil_frontend/spreel/DXILSpreelLoweringPass.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/dxil/DxilMetadata.h"
#include "dxil_frontend/passes/LoweringReport.h"
#include "dxil_frontend/passes/OrvaPassManager.h"
#include "dxil_frontend/passes/OrvaTTIImpl.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/StaticVariables.h"
#include "dxil_frontend/spreel/SpreelGlue.h"

#include <llvm/Transforms/IPO/AlwaysInliner.h>
#include <llvm/Transforms/Utils.h>

char DXILSpreelLoweringPass::ID = 0;

DXILSpreelLoweringPass::DXILSpreelLoweringPass(const uint64_t *dumpNumber, bool *spreel)
    : ModulePass(ID), dumpNumber_(dumpNumber), spreel_(spreel) {
    PlexJit::RegisterPass<DXILSpreelLoweringPass>("DXILSpreelLowering", "Lower dxil to orva intrinsics");
}

DXILSpreelLoweringPass *createDXILSpreelLoweringPass(const uint64_t *dumpNumber, bool *spreel) {
    return new DXILSpreelLoweringPass(dumpNumber, spreel);
}

bool DXILSpreelLoweringPass::runOnModule(llvm::Module &module) {
    const PlexJit::CompilerOptions &options = PlexJit::compilerOptions;
    RunGuarded(module, failure_, [&] {
        std::vector<EntryPointRecord> entries;
        ReadEntryPoints(module, entries);
        llvm::Function *entry = entries.empty() ? nullptr : entries.front().function;
        if (!entry)
            throw LoweringError("the vectorised module has no entry point");

        // The dump number is read through the pointer here, when the pass runs, not when it was
        // created.
        OrvaModulePassManager passes(*dumpNumber_);
        passes.add(createSimplificationPass());
        passes.add(llvm::createLoopSimplifyPass());
        if (options.noinlineSpreelIntrins)
            passes.add(PlexJit::createNoinlineMaskedIntrinsicsPass());
        // The attributes have to be settled before the inliner below acts on them. The order after
        // the masked functions' pass matters too: a pattern that forces inlining takes back the
        // noinline given there.
        passes.add(PlexJit::createSpreelInlineControlPass(entry));
        if (options.spreelEarlyInliner)
            passes.add(llvm::createAlwaysInlinerLegacyPass(true));
        passes.add(PlexJit::createSpreelAnalysisPass(entry, spreel_));
        // A width of 1 or none at all passes, whatever static variables there are; a larger one is
        // refused as soon as the module has one of them.
        passes.run(module);
        // The lanes of a vector would share them. Without vectorising each thread gets its own.
        if (PlexJit::GetMetadataInt(*entry, PlexJit::functionNumber::simdWidth) > 1 &&
            !PlexJit::FindStaticVariables(module).empty())
            throw LoweringError("the shader changes static variables, so it can't be vectorised");
    });
    return true;
}
