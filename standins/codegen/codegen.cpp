#include "standins/codegen/codegen.h"

#include "dxil_common/SmallElements.h"
#include "standins/codegen/buffer_vectors.h"
#include "standins/codegen/checked_loops.h"
#include "standins/codegen/extremes.h"
#include "standins/codegen/loop_guards.h"
#include "standins/codegen/names.h"
#include "standins/codegen/row_loops.h"

#include <llvm/Analysis/TargetLibraryInfo.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Passes/PassBuilder.h>
#include <llvm/Passes/StandardInstrumentations.h>
#include <llvm/Support/TargetSelect.h>
#include <llvm/Target/TargetMachine.h>
#include <llvm/Transforms/Utils/LCSSA.h>
#include <llvm/Transforms/Utils/LoopSimplify.h>

#include <memory>
#include <stdexcept>

namespace codegen {

namespace {

constexpr const char *triple = "x86_64-unknown-linux-gnux32";
// Brings rounding, fused multiplication and half conversion as instructions, so that few library calls are
// left.
constexpr const char *processor = "x86-64-v3";

// Some of LLVM's optimisations take a time that grows with the square of a shader's length. Longer ones go
// without any, or they would take minutes.
constexpr unsigned mostOptimised = 40'000; // instructions
// Finding ways around branches takes minutes for a short one, too, if it has a thousand of them.
constexpr size_t mostThreaded = 500; // blocks of a function

std::unique_ptr<llvm::TargetMachine> makeTargetMachine(bool optimises) {
    static const llvm::Target *const target = [] {
        LLVMInitializeX86TargetInfo();
        LLVMInitializeX86Target();
        LLVMInitializeX86TargetMC();
        LLVMInitializeX86AsmPrinter();
        std::string error;
        return llvm::TargetRegistry::lookupTarget(triple, error);
    }();
    return std::unique_ptr<llvm::TargetMachine>(target->createTargetMachine(
        triple, processor, "", llvm::TargetOptions(), llvm::Reloc::Static, llvm::CodeModel::Medium,
        optimises ? llvm::CodeGenOpt::Aggressive : llvm::CodeGenOpt::None));
}

// What the runtime libraries offer: some functions for eight floats at once, and not all of C's.
llvm::TargetLibraryInfoImpl makeLibraryInfo() {
    llvm::TargetLibraryInfoImpl library{llvm::Triple(triple)};
    const llvm::ElementCount eight = llvm::ElementCount::getFixed(8);
    library.addVectorizableFunctions({{"llvm.exp2.f32", "exp2Of8Floats", eight},
                                      {"llvm.log2.f32", "log2Of8Floats", eight},
                                      {"llvm.sin.f32", "sinOf8Floats", eight},
                                      {"llvm.cos.f32", "cosOf8Floats", eight}});
    for (llvm::LibFunc absent :
         {llvm::LibFunc_tan, llvm::LibFunc_tanf, llvm::LibFunc_ldexp, llvm::LibFunc_ldexpf})
        library.setUnavailable(absent);
    return library;
}

void optimise(llvm::Module &module, llvm::TargetMachine &machine) {
    llvm::PassInstrumentationCallbacks callbacks;
    callbacks.registerShouldRunOptionalPassCallback([](llvm::StringRef pass, llvm::Any unit) {
        if (pass == "JumpThreadingPass")
            return llvm::any_cast<const llvm::Function *>(unit)->size() <= mostThreaded;
        // The one takes elements of less than a byte for bytes, and the other compares each access of a loop
        // with each other one.
        return pass != "VectorCombinePass" && pass != "LoopLoadEliminationPass";
    });
    llvm::OptNoneInstrumentation unoptimised(false);
    unoptimised.registerCallbacks(callbacks);
    llvm::LoopAnalysisManager loops;
    llvm::FunctionAnalysisManager functions;
    llvm::CGSCCAnalysisManager calls;
    llvm::ModuleAnalysisManager modules;
    llvm::PassBuilder builder(&machine, {}, {}, &callbacks);
    builder.registerPipelineStartEPCallback([](llvm::ModulePassManager &passes, llvm::OptimizationLevel) {
        llvm::FunctionPassManager first;
        first.addPass(BufferVectors());
        first.addPass(llvm::LoopSimplifyPass());
        first.addPass(llvm::LCSSAPass());
        first.addPass(CheckedLoops());
        passes.addPass(llvm::createModuleToFunctionPassAdaptor(std::move(first)));
    });
    builder.registerLateLoopOptimizationsEPCallback(
        [](llvm::LoopPassManager &passes, llvm::OptimizationLevel) { passes.addPass(RowLoops()); });
    builder.registerVectorizerStartEPCallback([](llvm::FunctionPassManager &passes, llvm::OptimizationLevel) {
        passes.addPass(llvm::LoopSimplifyPass());
        passes.addPass(LoopGuards());
        passes.addPass(Extremes());
    });
    functions.registerPass([] { return llvm::TargetLibraryAnalysis(makeLibraryInfo()); });
    builder.registerModuleAnalyses(modules);
    builder.registerCGSCCAnalyses(calls);
    builder.registerFunctionAnalyses(functions);
    builder.registerLoopAnalyses(loops);
    builder.crossRegisterProxies(loops, functions, calls, modules);
    builder.buildPerModuleDefaultPipeline(llvm::OptimizationLevel::O3).run(module, modules);
    PlexJit::UndoSmallElements(module);
}

// The code generator keeps half values in float registers and would round only where they are stored. The
// cores round after each operation.
void roundHalfOperations(llvm::Module &module) {
    for (llvm::Function &function : module) {
        std::vector<llvm::BinaryOperator *> found;
        for (llvm::Instruction &instruction : llvm::instructions(function))
            if (auto *operation = llvm::dyn_cast<llvm::BinaryOperator>(&instruction))
                if (operation->getType()->getScalarType()->isHalfTy())
                    found.push_back(operation);
        for (llvm::BinaryOperator *operation : found) {
            llvm::IRBuilder<> builder(operation);
            llvm::Type *wide = operation->getType()->getWithNewType(builder.getFloatTy());
            llvm::Value *result = builder.CreateBinOp(operation->getOpcode(),
                                                      builder.CreateFPExt(operation->getOperand(0), wide),
                                                      builder.CreateFPExt(operation->getOperand(1), wide));
            operation->replaceAllUsesWith(builder.CreateFPTrunc(result, operation->getType()));
            operation->eraseFromParent();
        }
    }
}

// LLVM and the linker know the runtime's functions by their names alone.
void renameDefinitions(llvm::Module &module) {
    std::vector<std::pair<llvm::GlobalValue *, std::string>> names;
    for (llvm::GlobalValue &value : module.global_values())
        if (!value.isDeclaration() && value.hasName() && !value.getName().startswith("llvm.")) {
            names.emplace_back(&value, symbolName(value.getName()));
            value.setName("");
        }
    // Only now, so that no old name is in the way.
    for (const auto &[value, name] : names)
        value->setName(name);
}

} // namespace

std::string compileToObject(llvm::Module &module) {
    std::string fault;
    llvm::raw_string_ostream faultText(fault);
    if (llvm::verifyModule(module, &faultText))
        throw std::runtime_error("invalid module: " + faultText.str());

    const bool optimises = module.getInstructionCount() <= mostOptimised;
    std::unique_ptr<llvm::TargetMachine> machine = makeTargetMachine(optimises);
    module.setTargetTriple(triple);
    renameDefinitions(module);
    for (llvm::GlobalValue &value : module.global_values())
        value.setDSOLocal(true);
    // An estimated reciprocal square root, refined, is no number for 0 and for infinity.
    for (llvm::Function &function : module)
        function.addFnAttr("reciprocal-estimates", "none");
    if (optimises)
        optimise(module, *machine);
    roundHalfOperations(module);

    llvm::SmallVector<char, 0> object;
    llvm::raw_svector_ostream stream(object);
    llvm::legacy::PassManager passes;
    if (machine->addPassesToEmitFile(passes, stream, nullptr, llvm::CGFT_ObjectFile))
        throw std::runtime_error("no object code for this target");
    passes.run(module);
    return std::string(object.data(), object.size());
}

} // namespace codegen
