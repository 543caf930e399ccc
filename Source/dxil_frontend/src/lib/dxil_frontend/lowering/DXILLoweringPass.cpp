/*
 * Runs the lowering of one compute shader's module from start to end. The run first checks the
 * single entry point and gives it the kernel's signature, then reads the metadata into members,
 * lowers each function with a body, and writes the thread group's size into globals. Only then is
 * the kernel shaped from the lowered entry. Helpers report a broken precondition by throwing, and
 * the guard around the run turns that into the failure text. The steps share the builder, the
 * module and the entry point records, so their order matters.
 */
#include "dxil_frontend/lowering/DXILLoweringPass.h"

#include "dxil_common/CompilerOptions.h"
#include "dxil_common/Markers.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/passes/LoweringReport.h"
#include "dxil_frontend/passes/OrvaPassManager.h"
#include "dxil_frontend/passes/OrvaTTIImpl.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelPipeline.h"
#include "dxil_frontend/shaping/SpillArea.h"

#include <llvm/Transforms/Scalar.h>
#include <llvm/Transforms/Utils.h>
#include <llvm/Transforms/Utils/UnifyFunctionExitNodes.h>

using PlexJit::compilerOptions;

namespace {

constexpr char signatureFunction[] = "DXILLoweringPass::setEntryPointSignature";

// Reads the records into a list of its own, because the entry may still be replaced and the
// member's records must name the final function.
llvm::Function *requireEntryPoint(const llvm::Module &program) {
    std::vector<EntryPointRecord> entries;
    ReadEntryPoints(program, entries);
    if (entries.size() != 1)
        FailLowering(signatureFunction, "EntryPoint.size() == 1", "");
    llvm::Function *entry = entries.front().function;
    if (!entry || entry->isDeclaration())
        FailLowering(signatureFunction, "EntryPoint[0].function", "the entry point has no function");
    // With internal linkage, for example, global clean-up could delete the entry, since nothing in
    // the module calls it.
    if (entry->isDiscardableIfUnused())
        FailLowering(signatureFunction, "", "the entry point isn't visible outside its module");
    if (!entry->getReturnType()->isVoidTy())
        FailLowering(signatureFunction, "", "the entry point has a result");
    if (entry->hasPersonalityFn())
        FailLowering(signatureFunction, "", "the entry point handles exceptions");
    return entry;
}

bool isPieceOfKernel(const llvm::GlobalValue &value, const llvm::Function &entry) {
    const llvm::StringRef name = value.getName();
    return PlexJit::IsContinuation(value, entry) || name == payloadName || name == PlexJit::spillBufferName ||
           llvm::is_contained(PlexJit::groupSizeNames, name);
}

// The passes know a kernel's pieces and their own markers by their names, so nothing of the shader may be
// called like them.
void reserveNames(llvm::Module &program, const llvm::Function &entry) {
    // Has to run before the payload and the size globals are created: if a shader's global held
    // one of those names, LLVM would give the new one a numbered suffix and lookups by name would
    // find the wrong value.
    for (llvm::GlobalValue &value : program.global_values()) {
        if (isPieceOfKernel(value, entry))
            value.setName("shader." + value.getName());
        if (PlexJit::IsPassMarker(value.getName()))
            throw LoweringError("\"" + value.getName().str() + "\" isn't for shaders");
    }
}

} // namespace

// LLVM tells passes apart by this variable's address; its value doesn't matter.
char DXILLoweringPass::ID = 0;

// The layout's handle is followed here, so the layout must be set before the pass is made. The
// other pointers are only kept, and followed during the run.
DXILLoweringPass::DXILLoweringPass(const uint32_t *productFamily, const RootTableLayout *const *layoutHandle,
                                   std::string *entryName, const uint64_t *dumpNumber, bool spreel)
    : ModulePass(ID), productFamily(productFamily), RootLayout(layoutHandle ? *layoutHandle : nullptr),
      entryName(entryName), dumpNumber(dumpNumber), spreel(spreel) {
    PlexJit::RegisterPass<DXILLoweringPass>("dxillowering", "Lower dxil to orva intrinsics");
}

DXILLoweringPass *createDXILLoweringPass(const uint32_t *productFamily,
                                         const RootTableLayout *const *layoutHandle, std::string *entryName,
                                         const uint64_t *dumpNumber, bool spreel) {
    return new DXILLoweringPass(productFamily, layoutHandle, entryName, dumpNumber, spreel);
}

bool DXILLoweringPass::runOnModule(llvm::Module &program) {
    RunGuarded(program, failure, [&] {
        if (compilerOptions.testDivLoopTransform)
            return SimplifyControlFlow(program);
        LowerProgram(program);
        PlexJit::ShapeKernel(*EntryPoint.front().function, spreel, *dumpNumber);
    });
    // True even after a failure, as the module has been changed by then too.
    return true;
}

void DXILLoweringPass::SimplifyControlFlow(llvm::Module &program) {
    // Passes that honour this attribute would skip the function.
    for (llvm::Function &function : program)
        function.removeFnAttr(llvm::Attribute::OptimizeNone);
    OrvaModulePassManager passes(*dumpNumber);
    passes.add(createSimplificationPass());
    // Switches become branches first, so that the later passes, which split critical edges and
    // give loops their regular form, also cover the blocks this adds.
    passes.add(llvm::createLowerSwitchPass());
    passes.add(llvm::createUnifyFunctionExitNodesPass());
    passes.add(llvm::createBreakCriticalEdgesPass());
    passes.add(llvm::createLoopSimplifyPass());
    passes.run(program);
}

void DXILLoweringPass::LowerProgram(llvm::Module &program) {
    IrBuilder irBuilder(program.getContext());
    builder = &irBuilder;
    module = &program;
    setEntryPointSignature(program);
    // Comes after the signature, which may have put a new function into the metadata; records read
    // earlier would point at the erased one.
    ReadEntryPoints(program, EntryPoint);
    ReadDxilVersion(program, dxilVersion);
    ReadShaderModel(program, shaderModel);
    LowerAllFunctions(program);
    ApplyThreadGroupSize(program);
    *entryName = EntryPoint.front().function->getName().str();
    builder = nullptr;
}

void DXILLoweringPass::setEntryPointSignature(llvm::Module &program) {
    llvm::Function *entry = requireEntryPoint(program);
    if (entry->getName() == "main") {
        // A remaining call would have the old type and lose its target below. The reference from
        // the metadata doesn't count as a use.
        if (!entry->use_empty())
            FailLowering(signatureFunction, "entry->use_empty()", "Unexpected use of entrypoint function");
        if (!entry->arg_empty())
            FailLowering(signatureFunction, "", "the entry point has parameters");
        auto *type = llvm::FunctionType::get(builder->getVoidTy(), {builder->getInt8PtrTy()}, false);
        // Created without a name, as the old entry still holds it; takeName hands it over below.
        llvm::Function *kernel = llvm::Function::Create(type, entry->getLinkage(), "", program);
        kernel->getArg(0)->setName("pArg");
        // Moves the blocks rather than copying them, so pointers to their instructions stay valid.
        kernel->getBasicBlockList().splice(kernel->end(), entry->getBasicBlockList());
        kernel->copyMetadata(entry, 0);
        kernel->takeName(entry);
        // Must precede the erasure, which would otherwise leave null in the entry's record.
        program.getNamedMetadata("dx.entryPoints")
            ->getOperand(0)
            ->replaceOperandWith(0, llvm::ConstantAsMetadata::get(kernel));
        entry->eraseFromParent();
        entry = kernel;
    }
    entry->setSection(".entrypoint");
    reserveNames(program, *entry);
}

void DXILLoweringPass::LowerAllFunctions(llvm::Module &program) {
    addPayloadVarHadwick(program);
    const bool isExported = *productFamily == 1 || *productFamily == 2;
    EntryPoint.front().function->setDLLStorageClass(isExported ? llvm::GlobalValue::DLLExportStorageClass
                                                               : llvm::GlobalValue::DefaultStorageClass);
    for (llvm::Function &function : program) {
        if (function.isDeclaration())
            continue;
        // Judged before lowering changes the body. Every block has to start with its return, so
        // even a single branch or an unused computation makes a function count as not empty.
        const bool isEmpty = llvm::all_of(function, [](const llvm::BasicBlock &block) {
            return llvm::isa<llvm::ReturnInst>(block.front());
        });
        function.setMetadata(PlexJit::functionNumber::isEmpty,
                             PlexJit::MakeMetadataInt(program.getContext(), isEmpty));
        LowerFunction(function);
    }
}

// The warp loops read it from globals.
void DXILLoweringPass::ApplyThreadGroupSize(llvm::Module &program) {
    constexpr uint64_t mostThreads = 1024;
    // Computed in 64 bits, since 65536 * 65536 would wrap to 0 in 32. The plane is limited before
    // the third factor comes in, so that product can't wrap either: 64 * 16 * 1 passes with 1024,
    // 64 * 16 * 2 fails with 2048.
    const uint64_t plane = uint64_t(GetGroupSize(0)) * GetGroupSize(1);
    if (plane == 0 || plane > mostThreads || GetGroupSize(2) == 0 || plane * GetGroupSize(2) > mostThreads)
        throw LoweringError("the thread group's size isn't between 1 and 1024 threads");
    const std::vector<uint32_t> &forced = compilerOptions.forceThreadGroupDims;
    for (uint32_t i = 0; i < 3; ++i) {
        // Forced sizes count only if all three are given; otherwise each dimension keeps the
        // shader's own.
        const uint32_t size = forced.size() == 3 ? forced[i] : GetGroupSize(i);
        // The module owns the new global, so nothing here has to free it.
        new llvm::GlobalVariable(program, builder->getInt32Ty(), true, llvm::GlobalValue::ExternalLinkage,
                                 builder->getInt32(size), PlexJit::groupSizeNames[i]);
    }
}

// Gives the first property with the tag, as a reference into the entry point's record that holds
// while the records stay unchanged. A missing one throws, so callers needn't check.
const EntryProperty &DXILLoweringPass::GetExtraProp(int32_t tag) const {
    for (const EntryProperty &property : EntryPoint.front().properties)
        if (property.tag == tag)
            return property;
    ReportLowering("DXILLoweringPass::GetExtraProp", "", "extraProp not found");
    throw LoweringError("the shader doesn't say how large its thread groups are");
}

uint32_t DXILLoweringPass::GetGroupSize(uint32_t dimension) const {
    return GetExtraProp(EntryProperty::groupSize).values[dimension];
}
