// What the compiler does to a module that comes back from the whole-function vectoriser: steer the inlining
// of its built-in functions, whose names begin with "__spreel_", and check the vector width that it chose.

#include "dxil_frontend/spreel/SpreelGlue.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/PassRegistration.h"

#include <llvm/Support/raw_ostream.h>

namespace PlexJit {

namespace {

// Takes the text anywhere in the name, not just at its start. It keeps these functions as calls,
// unless the inline control that runs later says otherwise.
struct NoinlineMaskedIntrinsics : llvm::ModulePass {
    static char ID;
    NoinlineMaskedIntrinsics() : ModulePass(ID) {
        RegisterPass<NoinlineMaskedIntrinsics>("NoinlineMaskedIntrinsics", "NoinlineMaskedIntrinsics");
    }

    bool runOnModule(llvm::Module &module) override {
        for (llvm::Function &function : module)
            if (function.getName().contains("__spreel_b_masked"))
                function.addFnAttr(llvm::Attribute::NoInline);
        return true;
    }
};

char NoinlineMaskedIntrinsics::ID = 0;

// The patterns are plain beginnings. One that occurs a second time in the name doesn't match.
bool MatchesInlineGlob(llvm::StringRef name, const std::vector<std::string> &globs) {
    // Searching from the end and asking for position 0 leaves just names that begin with the
    // pattern. With the pattern "b_" the name "__spreel_b_masked" matches, while
    // "my__spreel_b_masked" is found at position 2 and doesn't.
    return llvm::any_of(globs, [&](const std::string &glob) { return name.rfind("__spreel_" + glob) == 0; });
}

// Applies the two pattern lists of the options. The inline list is asked first, so a function that
// is on both gets inlined, and one on neither keeps its attributes.
struct SpreelInlineControlPass : llvm::ModulePass {
    static char ID;
    explicit SpreelInlineControlPass(llvm::Function *entry) : ModulePass(ID), entry(entry) {
        RegisterPass<SpreelInlineControlPass>("spreel-inline-control", "SpreelInlineControl");
    }

    bool runOnModule(llvm::Module &module) override {
        bool changed = false;
        for (llvm::Function &function : module) {
            // A declaration has no body to inline, and the entry point has to keep its linkage
            // whatever its name is.
            if (function.isDeclaration() || &function == entry)
                continue;
            if (MatchesInlineGlob(function.getName(), compilerOptions.forceSpreelGlobsInline)) {
                // The opposite attribute goes first, here and below, because a function with both
                // noinline and alwaysinline isn't valid.
                function.removeFnAttr(llvm::Attribute::NoInline);
                function.addFnAttr(llvm::Attribute::AlwaysInline);
                // Internal linkage lets the function be removed once its last call is inlined; an
                // external one would have to stay for callers elsewhere.
                function.setLinkage(llvm::GlobalValue::InternalLinkage);
            } else if (MatchesInlineGlob(function.getName(), compilerOptions.forceSpreelGlobsNoinline)) {
                function.removeFnAttr(llvm::Attribute::AlwaysInline);
                function.addFnAttr(llvm::Attribute::NoInline);
            } else {
                continue;
            }
            changed = true;
        }
        return changed;
    }

    // Held for as long as the pass exists, so no pass that runs before this one may replace the
    // entry function.
    llvm::Function *entry;
};

char SpreelInlineControlPass::ID = 0;

// Judges the width that the vectoriser left on the entry point and, on request, prints what it
// found. It reports no change since it leaves the code alone; its result is in the two switches.
struct SpreelAnalysisPass : llvm::ModulePass {
    static char ID;
    SpreelAnalysisPass(llvm::Function *entry, bool *spreel) : ModulePass(ID), entry(entry), spreel(spreel) {
        RegisterPass<SpreelAnalysisPass>("spreel-analysis", "SpreelAnalysis");
    }

    bool runOnModule(llvm::Module &module) override {
        const uint32_t width = GetMetadataInt(*entry, functionNumber::simdWidth);
        if (!IsSupportedSimdWidth(width)) {
            // Both switches go off: the compile's own, through the pointer, and the one in the
            // shared options, which whatever reads them afterwards sees as well.
            compilerOptions.enableSpreel = false;
            *spreel = false;
        }
        if (compilerOptions.printSpreelAnalysis)
            report(module, width);
        return false;
    }

    // Writes to the error stream: the width, or "unset" for 0, and then every other function with
    // a body and its inline attributes. As the analysis is added behind the inliner, functions
    // that were inlined and removed don't show up.
    void report(const llvm::Module &module, uint32_t width) const {
        llvm::raw_ostream &out = llvm::errs();
        out << "simd width: " << (width ? std::to_string(width) : "unset")
            << (GetMetadataInt(*entry, functionNumber::isEmpty) ? " (empty kernel)" : "") << '\n';
        bool isFirst = true;
        for (const llvm::Function &function : module) {
            if (function.isDeclaration() || &function == entry)
                continue;
            // The heading waits for the first function, so a module with nothing but its entry
            // prints none.
            if (isFirst)
                out << "non-entry functions:\n";
            isFirst = false;
            out << (function.hasFnAttribute(llvm::Attribute::NoInline) ? "(noinline) " : "")
                << (function.hasFnAttribute(llvm::Attribute::AlwaysInline) ? "(alwaysinline) " : "")
                << function.getName() << '\n';
        }
    }

    llvm::Function *entry;
    bool *spreel;
};

char SpreelAnalysisPass::ID = 0;

} // namespace

llvm::ModulePass *createNoinlineMaskedIntrinsicsPass() {
    return new NoinlineMaskedIntrinsics;
}

llvm::ModulePass *createSpreelInlineControlPass(llvm::Function *entry) {
    return new SpreelInlineControlPass(entry);
}

llvm::ModulePass *createSpreelAnalysisPass(llvm::Function *entry, bool *spreel) {
    return new SpreelAnalysisPass(entry, spreel);
}

} // namespace PlexJit
