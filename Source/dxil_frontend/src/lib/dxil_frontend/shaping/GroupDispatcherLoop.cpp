// Wraps the kernel in the loop over its core's thread groups. The cores of a dispatch take the groups in
// turns: each begins with the group that the payload names and goes on in steps of the number of cores.
// Before the next round the loop stores the next group's identifier into the payload, where the body reads
// it.

#include "dxil_common/Markers.h"
#include "dxil_common/Payload.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

namespace PlexJit {

namespace {

struct GroupDispatcherLoop : llvm::FunctionPass {
    static char ID;
    explicit GroupDispatcherLoop(Builder *builder) : FunctionPass(ID), builder(builder) {
        RegisterPass<GroupDispatcherLoop>("GroupDispatcherLoop", "GroupDispatcherLoop");
    }
    bool runOnFunction(llvm::Function &function) override;

    llvm::LoadInst *loadInvariant(std::initializer_list<uint32_t> field, const char *name);
    void emitEntry(llvm::BasicBlock *header);
    void emitHeader(llvm::BasicBlock *passEntry, llvm::BasicBlock *body, llvm::BasicBlock *passExit);
    void emitFooter(llvm::BasicBlock *header);

    Builder *builder;
    // The values from here to endIndex are made in pass_entry, which dominates the whole loop, so
    // header and footer can use them without loading again.
    llvm::GlobalVariable *payload = nullptr;
    llvm::Value *coreCount = nullptr;
    llvm::Value *dispatchX = nullptr;
    llvm::Value *dispatchXY = nullptr;
    llvm::Value *firstIndex = nullptr;
    llvm::Value *endIndex = nullptr;
    llvm::PHINode *index = nullptr;
};

char GroupDispatcherLoop::ID = 0;

// Control then runs from pass_entry to the header, through the body to the footer and back to the
// header, which leaves for pass_exit. The emit methods must run in this order, as each uses values
// that the ones before it left in the fields.
bool GroupDispatcherLoop::runOnFunction(llvm::Function &function) {
    llvm::LLVMContext &context = function.getContext();
    payload = &RequireGlobal(*function.getParent(), payloadName);
    llvm::BasicBlock *body = &function.getEntryBlock();
    llvm::BasicBlock *exit = RequireExitBlock(function, "kernel");

    auto *header = llvm::BasicBlock::Create(context, "thread_group_loop_header", &function, body);
    // Placed before the header and thus first in the function, which makes it the entry block. The
    // header couldn't be that, since LLVM allows an entry block no predecessors and the footer
    // jumps back to it.
    auto *passEntry = llvm::BasicBlock::Create(context, "pass_entry", &function, header);
    auto *passExit = llvm::BasicBlock::Create(context, "pass_exit", &function);
    auto *footer = llvm::BasicBlock::Create(context, "thread_group_loop_footer", &function, passExit);

    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetCurrentDebugLocation({}); // the loop stands on no line of the shader
    ir.SetInsertPoint(passEntry);
    emitEntry(header);
    ir.SetInsertPoint(header);
    emitHeader(passEntry, body, passExit);
    ir.SetInsertPoint(footer);
    emitFooter(header);
    // The return value is used in pass_exit, which is reached from the header and not through the
    // body. So it can't be something that the body computes.
    MoveReturn(*builder, exit, footer, passExit,
               llvm::cast<llvm::ReturnInst>(exit->getTerminator())->getReturnValue());
    return true;
}

// For payload fields that the loop leaves alone. The group's identifier is loaded without the
// mark, because the footer overwrites it every round.
llvm::LoadInst *GroupDispatcherLoop::loadInvariant(std::initializer_list<uint32_t> field, const char *name) {
    llvm::LoadInst *load = builder->Load(payload, field, name);
    MarkInvariant(load);
    return load;
}

void GroupDispatcherLoop::emitEntry(llvm::BasicBlock *header) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    coreCount = loadInvariant({0, coreCountField}, "active_vexlas");
    dispatchX = loadInvariant({0, dispatchSizeField, 0}, "dispatch_size_x");
    llvm::Value *groupX = builder->Load(payload, {0, groupIdField, 0}, "group_id_x");
    llvm::Value *dispatchY = loadInvariant({0, dispatchSizeField, 1}, "dispatch_size_y");
    llvm::Value *groupY = builder->Load(payload, {0, groupIdField, 1}, "group_id_y");
    llvm::Value *dispatchZ = loadInvariant({0, dispatchSizeField, 2}, "dispatch_size_z");
    llvm::Value *groupZ = builder->Load(payload, {0, groupIdField, 2}, "group_id_z");

    // Groups are numbered x first, then y, then z. In a dispatch of 4 x 3 x 2 groups, dispatch_xy
    // is 12 and the end is 24; group (1, 2, 1) has the index 1 + 2 * 4 + 1 * 12 = 21.
    dispatchXY = ir.CreateMul(dispatchX, dispatchY, "dispatch_xy");
    endIndex = ir.CreateMul(dispatchXY, dispatchZ, "thread_group_index_max");
    llvm::Value *rows = ir.CreateMul(dispatchX, groupY, "DispatchXThGroupY");
    llvm::Value *planes = ir.CreateMul(dispatchXY, groupZ, "DispatchXYThGroupZ");
    llvm::Value *inPlane = ir.CreateAdd(groupX, rows, "ThreadGroupIndexInit");
    firstIndex = ir.CreateAdd(inPlane, planes, "thread_group_index_init");
    ir.CreateBr(header);
}

void GroupDispatcherLoop::emitHeader(llvm::BasicBlock *passEntry, llvm::BasicBlock *body,
                                     llvm::BasicBlock *passExit) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    index = ir.CreatePHI(builder->typeI32, 2, "phi_thread_group_index");
    // The second incoming value, from the footer, is added by emitFooter; until then the phi is
    // incomplete.
    index->addIncoming(firstIndex, passEntry);
    // The test stands before the body, so a core whose first index is already past the end runs no
    // group. If a dispatch size is 0, the end is 0 too, and the footer's divisions by it are never
    // reached.
    ir.CreateCondBr(ir.CreateICmpULT(index, endIndex, "continue"), body, passExit);
}

void GroupDispatcherLoop::emitFooter(llvm::BasicBlock *header) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    // Turns the next index back into a group. With 2 cores and 4 x 3 x 2 groups, 21 becomes 23:
    // the remainder by 12 is 11, so x = 11 % 4 = 3, y = 11 / 4 = 2 and z = 23 / 12 = 1.
    llvm::Value *next = ir.CreateAdd(index, coreCount, "new_thread_group_index");
    llvm::Value *inPlane = ir.CreateURem(next, dispatchXY, "div_z_remainder");
    llvm::Value *group[] = {ir.CreateURem(inPlane, dispatchX, "new_thread_group_x"),
                            ir.CreateUDiv(inPlane, dispatchX, "new_thread_group_y"),
                            ir.CreateUDiv(next, dispatchXY, "new_thread_group_z")};
    // The stores also happen when the next index is past the end: 25 would leave (1, 0, 2) in the
    // payload. The header then exits before the body reads it.
    for (uint32_t component = 0; component < 3; ++component)
        ir.CreateStore(group[component], builder->ElementAddress(payload, {0, groupIdField, component}));
    index->addIncoming(next, ir.GetInsertBlock());
    ir.CreateBr(header);
}

} // namespace

llvm::FunctionPass *createGroupDispatcherLoopPass(Builder *builder) {
    return new GroupDispatcherLoop(builder);
}

} // namespace PlexJit
