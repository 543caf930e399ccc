// Finds a function's DXIL operations and hands each to what lowers it. Here too: the registers that a shader
// spells out.

#include "dxil_frontend/dxil/DxilCall.h"
#include "dxil_frontend/lowering/DXILLoweringPass.h"
#include "dxil_frontend/lowering/FastMath.h"
#include "dxil_frontend/passes/LoweringReport.h"

#include <algorithm>

#include <llvm/IR/InstIterator.h>

namespace {

// What only other shader stages, textures, waves and quads have.
bool isBanned(DxilOpcode opcode) {
    // Both ends of a range belong to it: 60 and 65 are banned, while 72 lies between two ranges
    // and isn't.
    const auto number = static_cast<uint32_t>(opcode);
    constexpr std::pair<uint32_t, uint32_t> ranges[] = {{4, 5},   {60, 65},  {71, 71},   {73, 77},
                                                        {81, 92}, {97, 123}, {135, 136}, {138, 138}};
    return std::ranges::any_of(ranges,
                               [=](auto range) { return range.first <= number && number <= range.second; });
}

// Operations use each other's results, as a load uses its handle, so no order of erasing would do
// by itself. All of them let go of their operands first. A use that is left then comes from
// outside the list. This is checked for the whole list before the first call is erased.
void eraseCalls(const std::vector<llvm::CallInst *> &calls) {
    for (llvm::CallInst *call : calls)
        call->dropAllReferences();
    for (llvm::CallInst *call : calls)
        if (!call->use_empty())
            throw LoweringError(call->getFunction()->getName().str() +
                                ": a buffer's handle is used by something other than a buffer operation");
    for (llvm::CallInst *call : calls)
        call->eraseFromParent();
}

// What was a constant of the thread, such as its group, is now read from memory that changes. What was known
// of the memory that a function leaves alone doesn't hold any more.
llvm::AttributeMask outdatedAttributes() {
    using llvm::Attribute;
    // LowerFunction takes these off the function itself and off its calls that aren't operations.
    llvm::AttributeMask outdated;
    for (Attribute::AttrKind kind : {Attribute::ReadNone, Attribute::WriteOnly, Attribute::ArgMemOnly,
                                     Attribute::InaccessibleMemOnly, Attribute::InaccessibleMemOrArgMemOnly})
        outdated.addAttribute(kind);
    return outdated;
}

} // namespace

// Lowers one function in place: the operations are listed first, then each is lowered where it
// stands, and the old calls go last. The list and the maps hold bare pointers to calls, so no
// listed call may be erased before eraseCalls.
void DXILLoweringPass::LowerFunction(llvm::Function &function) {
    // Slots and records belong to one function. Slots kept from the last one would be allocas of
    // another function, and the record keys would be calls that are erased by now.
    tempRegs.clear();
    m_resourceMap.clear();
    constantRows = 0;
    const llvm::AttributeMask outdated = outdatedAttributes();
    function.removeFnAttrs(outdated);
    RestrictFastMath(function);
    LowerFences(function);
    // Listing comes before lowering because lowering adds instructions to the blocks walked here.
    // A call made during lowering, such as the new one for ThreadIdInGroup, isn't in the list and
    // so outlives eraseCalls.
    std::vector<llvm::CallInst *> pendingCalls;
    for (llvm::Instruction &instruction : llvm::instructions(function)) {
        auto *call = llvm::dyn_cast<llvm::CallInst>(&instruction);
        if (OperationOf(instruction))
            pendingCalls.push_back(call);
        else if (call)
            call->removeFnAttrs(outdated);
    }
    // A handle's block can stand behind the block that uses it.
    std::ranges::stable_partition(
        pendingCalls, [](llvm::CallInst *call) { return OpcodeOf(call) == DxilOpcode::CreateHandle; });
    // The handles are in front now, so GetResource finds the record of each when a buffer
    // operation asks for it. The other operations keep their order.
    for (llvm::CallInst *call : pendingCalls)
        lowerDXILOpInst(call);
    eraseCalls(pendingCalls);
}

// New code goes right before the old call, where the call's operands are already available and its
// users come later.
void DXILLoweringPass::lowerDXILOpInst(llvm::CallInst *call) {
    builder->SetInsertPoint(call);
    const DxilOpcode opcode = OpcodeOf(call);
    try {
        // The operands are counted before a handler reads them by their index.
        CheckOperandCount(call, opcode);
        LowerOperation(call, opcode);
    } catch (const LoweringError &error) {
        // Only a LoweringError gets the names of the function and the operation put before it. An
        // LlvmError passes unchanged, since RunGuarded tells the two apart by their type. The
        // joined text refers to temporaries, so str() has to be called within the same expression.
        throw LoweringError((call->getFunction()->getName() + ": " + call->getCalledFunction()->getName() +
                             ": " + error.what())
                                .str());
    }
}

void DXILLoweringPass::LowerOperation(llvm::CallInst *call, DxilOpcode opcode) {
    using enum DxilOpcode;
    switch (opcode) {
    case TempRegLoad:
        return EmitTempRegLoad(call);
    case TempRegStore:
        return EmitTempRegStore(call);
    case MinPrecXRegLoad:
        return EmitMinPrecXRegLoad(call);
    case MinPrecXRegStore:
        return EmitMinPrecXRegStore(call);
    case Dot2:
        return EmitDot(call, 2);
    case Dot3:
        return EmitDot(call, 3);
    case Dot4:
        return EmitDot(call, 4);
    case CreateHandle:
        return HandleResource(call);
    case CBufferLoad:
        return EmitCBufferLoad(call);
    case CBufferLoadLegacy:
        return EmitCBufferLoadLegacy(call);
    case BufferLoad:
    case RawBufferLoad:
        return EmitLoad(call, opcode == RawBufferLoad);
    case BufferStore:
    case RawBufferStore:
        return EmitStore(call, opcode == RawBufferStore);
    case BufferUpdateCounter:
        return EmitBufferUpdateCounter(call);
    case GetDimensions:
        return EmitGetDimensions(call);
    case AtomicBinOp:
        return EmitAtomicBinOp(call);
    case Barrier:
        return EmitBarrier();
    case ThreadId:
        // ReplaceResult gives the call's users the new value. The call itself stays until
        // eraseCalls.
        return ReplaceResult(call, EmitThreadId(ConstantOperand(call, 1, 2)));
    case GroupId:
        return ReplaceResult(call, EmitGroupId(ConstantOperand(call, 1, 2)));
    case ThreadIdInGroup: // made anew, since the warp passes know it by its function's name
        return ReplaceResult(call, EmitThreadIdInGroup(*builder, ConstantOperand(call, 1, 2)));
    case FlattenedThreadIdInGroup:
        return ReplaceResult(call, EmitFlattenedThreadIdInGroup());
    case Dot2AddHalf:
        return EmitDot2AddHalf(call);
    case Dot4AddI8Packed:
    case Dot4AddU8Packed:
        return EmitDot4AddPacked(call, opcode == Dot4AddI8Packed);
    default:
        // The check stands in the default case, so a case above wins over the banned ranges. What
        // is neither listed nor banned goes to EmitSimpleOp.
        if (isBanned(opcode))
            return RejectOperation(call, "DXILLoweringPass::lowerDXILOpInst", "banned opcodes");
        EmitSimpleOp(call, opcode);
    }
}

// What changes nothing and whose result nobody uses can be left out. Without anything else the compile ends.
void DXILLoweringPass::RejectOperation(const llvm::CallInst *call, const char *function, const char *note) {
    // The report is made in both cases. A call that only reads and has no users then simply
    // returns from here, and eraseCalls removes it with the others.
    ReportLowering(function, "", note);
    if (!call->use_empty() || call->mayWriteToMemory())
        throw LoweringError("operation " + std::to_string(static_cast<uint32_t>(OpcodeOf(call))) +
                            " isn't supported");
}

// Gives the register's one slot in this function and makes it at the first request. Load and store
// both come here, so either may be lowered first.
llvm::AllocaInst *DXILLoweringPass::GetTempRegSlot(uint32_t number, llvm::Function &function) {
    llvm::AllocaInst *&slot = tempRegs[number];
    if (!slot) {
        // A builder of its own leaves the pass's insertion point at the call. At the start of the
        // entry block the slot is available to all blocks, and the zero is stored once. At the
        // place of first use, a loop would clear the register on each round.
        IrBuilder atEntry(&function.getEntryBlock(), function.getEntryBlock().begin());
        slot = atEntry.CreateAlloca(atEntry.getFloatTy());
        // A register that is read before it is written gives 0.
        atEntry.CreateStore(llvm::Constant::getNullValue(atEntry.getFloatTy()), slot);
    }
    return slot;
}

void DXILLoweringPass::EmitTempRegLoad(llvm::CallInst *call) {
    llvm::AllocaInst *slot = GetTempRegSlot(ConstantOperand(call, 1, UINT32_MAX), *call->getFunction());
    // Slots are always float, whatever type the call has. An i32 is kept as its bits and comes
    // back unchanged, while a half is widened by the store and narrowed again here.
    ReplaceResult(call, CastToType(builder->CreateLoad(builder->getFloatTy(), slot), call->getType()));
}

void DXILLoweringPass::EmitTempRegStore(llvm::CallInst *call) {
    llvm::AllocaInst *slot = GetTempRegSlot(ConstantOperand(call, 1, UINT32_MAX), *call->getFunction());
    builder->CreateStore(CastToType(Operand(call, 2), builder->getFloatTy()), slot);
}

// Registers have four components each.
llvm::Value *DXILLoweringPass::MinPrecXRegAddress(llvm::CallInst *call) {
    llvm::Value *registers = Operand(call, 1);
    // Index and component have to be integers before the arithmetic below uses them.
    CheckIntegers(call, 2, 1);
    CheckIntegers(call, 3, 1);
    auto *type = llvm::dyn_cast<llvm::PointerType>(registers->getType());
    // The pointer has to lead to single values. A pointer to a whole array is refused, as the
    // index below counts elements.
    if (!type || !type->getNonOpaquePointerElementType()->isSingleValueType())
        throw LoweringError("operands of a wrong type");
    // The element is 4 * index + component: register 2, component 3 is element 11.
    llvm::Value *first =
        builder->CreateMul(Operand(call, 2), llvm::ConstantInt::get(Operand(call, 2)->getType(), 4));
    // An addition needs two operands of one type, so the component takes the type of the index.
    llvm::Value *index =
        builder->CreateAdd(first, builder->CreateZExtOrTrunc(Operand(call, 3), first->getType()));
    return builder->CreateGEP(type->getNonOpaquePointerElementType(), registers, index);
}

void DXILLoweringPass::EmitMinPrecXRegLoad(llvm::CallInst *call) {
    llvm::Value *address = MinPrecXRegAddress(call);
    llvm::Type *type = address->getType()->getNonOpaquePointerElementType();
    ReplaceResult(call, CastToType(builder->CreateLoad(type, address), call->getType()));
}

void DXILLoweringPass::EmitMinPrecXRegStore(llvm::CallInst *call) {
    llvm::Value *address = MinPrecXRegAddress(call);
    llvm::Type *type = address->getType()->getNonOpaquePointerElementType();
    builder->CreateStore(CastToType(Operand(call, 4), type), address);
}

// Bits keep their meaning only between an integer and a floating-point number of one width.
llvm::Value *DXILLoweringPass::CastToType(llvm::Value *value, llvm::Type *type) {
    llvm::Type *from = value->getType();
    // Equal types pass before the check below, so even a vector or a pointer gets through
    // unchanged.
    if (from == type)
        return value;
    const bool isKnown = (from->isIntegerTy() || from->isFloatingPointTy()) &&
                         (type->isIntegerTy() || type->isFloatingPointTy());
    if (!isKnown)
        throw LoweringError("a value of a wrong type");
    // Between two floating-point types the number is kept and not the bits: a half of 1.5 becomes
    // a float of 1.5.
    if (from->isFloatingPointTy() && type->isFloatingPointTy())
        return builder->CreateFPCast(value, type);
    if (from->isFloatingPointTy())
        value = builder->CreateBitCast(value, builder->getIntNTy(from->getPrimitiveSizeInBits()));
    // Widening fills with zeros and never copies the sign: an i16 of -1 becomes an i32 of 65535.
    // Narrowing keeps the low bits.
    value = builder->CreateZExtOrTrunc(value, builder->getIntNTy(type->getPrimitiveSizeInBits()));
    // For an integer target the type is already right and this adds nothing.
    return builder->CreateBitCast(value, type);
}
