// The lowering pass. Most files of this folder lower one kind of operation each. Before that, DefinedResults,
// IndexRanges and FastMath make a shader safe to optimise, and Fences finds where its threads wait.
#pragma once

#include "dxil_common/ProcessRootSignature.h"
#include "dxil_frontend/dxil/DxilMetadata.h"
#include "dxil_frontend/dxil/DxilOpcode.h"
#include "dxil_frontend/lowering/BufferBounds.h"
#include "dxil_frontend/lowering/MathFunctions.h"

#include <string>
#include <unordered_map>

#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/DenseSet.h>
#include <llvm/Pass.h>

// Where a buffer lies, as values of the function that made its handle. What a buffer doesn't have is null.
struct ResourcePointers {
    llvm::Value *descriptor = nullptr; // the address of its descriptor; root constants have none
    llvm::Value *base = nullptr;       // i8*
    llvm::Value *size = nullptr;       // i32, in bytes
    llvm::Value *counter = nullptr;    // i32*
};

// A buffer that the shader has a handle of.
struct ResourceRecord : ResourcePointers {
    enum Shape : uint32_t { typedBuffer = 10, rawBuffer = 11, structuredBuffer = 12 };

    uint32_t shape = rawBuffer;
    uint32_t stride = 1;
    llvm::Value *elementCount = nullptr; // i32, of a structured buffer whose size is known
};

// Turns the DXIL program of one compute shader into a kernel for the VEXLA cores:
//
//     define void @main() {                             define void @main(i8* %pArg) section ".entrypoint" {
//       %id = call @dx.op.threadId.i32(93, 0)             loops over thread groups and warps, in them
//       %h = call @dx.op.createHandle(57, ...)     ->     loads, stores and arithmetic on @__PAYLOAD_DATA
//       call @dx.op.bufferStore.i32(69, %h, ...)          and on what that points at
//     }                                                 }
//
// One pass object serves one compile.
class DXILLoweringPass final : public llvm::ModulePass {
public:
    static char ID;

    // What the pointers lead to belongs to the caller and is read during the run, or in entryName's case
    // written. spreel says whether this compile vectorises.
    DXILLoweringPass(const uint32_t *productFamily, const RootTableLayout *const *layoutHandle,
                     std::string *entryName, const uint64_t *dumpNumber, bool spreel);

    bool runOnModule(llvm::Module &module) override;

    // Why the shader can't be compiled; empty after a success. After a failure the module holds no code, and
    // nothing that later passes make of it is of use.
    const std::string &Failure() const { return failure; }

    // The first half of the run: the kernel's signature, the payload and the operations of all functions. It
    // leaves an entry that does the work of one thread. Throws a LoweringError.
    void LowerProgram(llvm::Module &module);

private:
    // DXILLoweringPass.cpp
    void SimplifyControlFlow(llvm::Module &module);
    void setEntryPointSignature(llvm::Module &module);
    void LowerAllFunctions(llvm::Module &module);
    void ApplyThreadGroupSize(llvm::Module &module);
    const EntryProperty &GetExtraProp(int32_t tag) const;
    uint32_t GetGroupSize(uint32_t dimension) const;

    // PayloadVariable.cpp
    void addPayloadVarHadwick(llvm::Module &module);

    // OperationDispatch.cpp
    void LowerFunction(llvm::Function &function);
    void lowerDXILOpInst(llvm::CallInst *call);
    void LowerOperation(llvm::CallInst *call, DxilOpcode opcode);
    void RejectOperation(const llvm::CallInst *call, const char *function, const char *note);
    llvm::AllocaInst *GetTempRegSlot(uint32_t number, llvm::Function &function);
    void EmitTempRegLoad(llvm::CallInst *call);
    void EmitTempRegStore(llvm::CallInst *call);
    llvm::Value *MinPrecXRegAddress(llvm::CallInst *call);
    void EmitMinPrecXRegLoad(llvm::CallInst *call);
    void EmitMinPrecXRegStore(llvm::CallInst *call);
    llvm::Value *CastToType(llvm::Value *value, llvm::Type *type);

    // Fences.cpp
    void LowerFences(llvm::Function &function);
    llvm::DenseSet<const llvm::BasicBlock *> FindDivergentBlocks(llvm::Function &function);
    bool IsDivergenceSource(const llvm::Instruction &instruction);
    bool DependsOnThread(const llvm::CallInst *operation) const;

    // Resources.cpp
    void HandleResource(llvm::CallInst *call);
    ResourcePointers GetResourcePointers(RootResourceType type, uint32_t shaderRegister, uint32_t space,
                                         llvm::Value *index);
    ResourcePointers TablePointers(const RootBinding &binding, llvm::Value *index);
    ResourcePointers ViewPointers(const RootBinding &binding, llvm::Value *index);
    ResourcePointers ConstantPointers(const RootBinding &binding, llvm::Value *index);
    llvm::Value *RootTableElement(const RootBinding &binding, llvm::ArrayRef<uint32_t> fields = {});
    llvm::Value *LoadInvariant(llvm::Value *address);
    llvm::Value *LoadPointer(llvm::Value *address);
    const ResourceRecord &GetResource(llvm::Value *handle) const;

    // Identifiers.cpp
    llvm::Value *EmitGroupId(uint32_t component);
    llvm::Value *EmitThreadId(uint32_t component);
    llvm::Value *EmitFlattenedThreadIdInGroup();
    void EmitBarrier();

    // BufferAccess.cpp
    llvm::Type *TypeInBuffers(llvm::Type *type) const;
    const ResourceRecord &AccessedBuffer(llvm::CallInst *call, const char *function) const;
    llvm::Value *KnownSize(const ResourceRecord &buffer) const;
    BufferPlace FindPlace(const ResourceRecord &buffer, llvm::CallInst *call, uint32_t bytes);
    llvm::Value *ByteAddress(llvm::Value *base, llvm::Value *offset, llvm::Type *type);
    using Emitter = llvm::function_ref<llvm::Value *()>;
    llvm::Value *GuardedLoad(llvm::CallInst *call, llvm::Value *isInside, llvm::Type *type,
                             const char *result, Emitter load, Emitter otherwise = nullptr);
    llvm::Value *PackResultStruct(llvm::Type *type, llvm::Value *value, uint32_t mask);
    llvm::Value *LoadConstants(const ResourceRecord &buffer, llvm::Value *offset, llvm::Type *type);
    void EmitCBufferLoad(llvm::CallInst *call);
    void EmitCBufferLoadLegacy(llvm::CallInst *call);
    void EmitLoad(llvm::CallInst *call, bool isRaw);
    void EmitStore(llvm::CallInst *call, bool isRaw);
    void EmitBufferUpdateCounter(llvm::CallInst *call);
    void EmitGetDimensions(llvm::CallInst *call);
    void EmitAtomicBinOp(llvm::CallInst *call);

    // ArithmeticOperations.cpp
    void EmitSimpleOp(llvm::CallInst *call, DxilOpcode opcode);
    void EmitUnaryOp(llvm::CallInst *call, DxilOpcode opcode);
    void EmitBinaryOp(llvm::CallInst *call, DxilOpcode opcode);
    void EmitBinaryTwoDst(llvm::CallInst *call, DxilOpcode opcode);
    void EmitTenaryOp(llvm::CallInst *call, DxilOpcode opcode);
    void EmitDot(llvm::CallInst *call, uint32_t components);
    void EmitDot2AddHalf(llvm::CallInst *call);
    void EmitDot4AddPacked(llvm::CallInst *call, bool isSigned);

    const uint32_t *productFamily;
    const RootTableLayout *RootLayout;
    std::string *entryName;
    const uint64_t *dumpNumber;
    bool spreel;
    std::string failure;

    std::vector<EntryPointRecord> EntryPoint;
    // Nothing depends on these two, but a shader that states them wrongly isn't compiled.
    ShaderModel shaderModel;
    DxilVersion dxilVersion;

    llvm::Module *module = nullptr;
    IrBuilder *builder = nullptr; // only while LowerProgram runs
    llvm::StructType *descriptorType = nullptr;
    llvm::GlobalVariable *payload = nullptr;
    // Of the function being lowered, by handle and by number.
    llvm::DenseMap<llvm::Value *, ResourceRecord> m_resourceMap;
    std::unordered_map<uint32_t, llvm::AllocaInst *> tempRegs;
    uint32_t constantRows = 0; // that are read for all threads at once
};

DXILLoweringPass *createDXILLoweringPass(const uint32_t *productFamily,
                                         const RootTableLayout *const *layoutHandle, std::string *entryName,
                                         const uint64_t *dumpNumber, bool spreel = true);
