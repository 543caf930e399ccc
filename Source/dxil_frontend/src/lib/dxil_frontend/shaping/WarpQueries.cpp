/*
 * Replaces a shader's questions for its thread's position with the values of the loop that runs
 * the warps, and writes the running warp's index into the markers for storage. The relevant calls
 * are gathered first and rewritten after that, each answer being built right in front of the call
 * it replaces. The loop's values have to exist already and reach all of these calls, so this comes
 * after the loop nest is built. A call of an unexpected form ends the rewriting with an exception
 * that mostly names the called function.
 */
#include "dxil_frontend/shaping/WarpQueries.h"

#include "dxil_common/Markers.h"

#include <stdexcept>

#include <llvm/IR/InstIterator.h>

namespace PlexJit {

namespace {

constexpr char systemValue[] = "pexa.PexISA.DCL.SystemValue";

// Some of the calls come with the shader, in whatever form it gives them.
[[noreturn]] void refuse(const llvm::CallInst *call, const std::string &reason) {
    throw std::runtime_error("\"" + call->getCalledFunction()->getName().str() + "\" " + reason);
}

// The index is checked against the number of operands first, because asking for an operand that
// isn't there is not allowed. A missing operand and one that isn't a constant integer are refused
// alike.
uint32_t constantOperand(const llvm::CallInst *call, unsigned index) {
    if (index < call->arg_size())
        if (const auto *constant = llvm::dyn_cast<llvm::ConstantInt>(call->getArgOperand(index)))
            return Builder::GetConstantU32(constant);
    refuse(call, "needs a constant operand");
}

class Rewriter {
public:
    Rewriter(Builder &builder, llvm::Function &function, const RunningWarp &warp)
        : builder_(builder), function_(function), warp_(warp) {}

    void run() {
        // The list is complete before the first change. Erasing calls can't upset the walk, and
        // the marker calls that the answers create aren't taken for new questions.
        std::vector<llvm::CallInst *> calls;
        for (llvm::Instruction &instruction : llvm::instructions(function_))
            if (IsCallOf(&instruction, ""))
                calls.push_back(llvm::cast<llvm::CallInst>(&instruction));
        for (llvm::CallInst *call : calls)
            rewrite(call);
    }

private:
    void rewrite(llvm::CallInst *call) {
        builder_.irBuilder->SetInsertPoint(call);
        if (IsCallOf(call, systemValue))
            replace(call, answerSystemValue(call));
        else if (IsCallOf(call, "dx.op.threadIdInGroup"))
            replace(call, threadInGroup(constantOperand(call, 1)));
        else if (IsCallOf(call, marker::spill) || IsCallOf(call, marker::contextAlloc))
            setWarp(call, 1);
        else if (IsCallOf(call, marker::fill) || IsCallOf(call, marker::scratchOffset))
            setWarp(call, 0);
        else if (IsCallOf(call, marker::warpContext))
            replace(call, makeWarpContext());
    }

    // Changes the operand in place, whatever it held, and keeps the call for a later pass to
    // lower. It has to be an i32, the type of the warp's index.
    void setWarp(llvm::CallInst *call, unsigned index) const {
        if (index >= call->arg_size() || call->getArgOperand(index)->getType() != builder_.typeI32)
            refuse(call, "has no operand for the warp");
        call->setArgOperand(index, warp_.index);
    }

    void replace(llvm::CallInst *call, llvm::Value *answer) const {
        if (!answer)
            return;
        // The answer may differ in type if the bits fit: an i32 can stand in for a float but not
        // for an i64. For equal types no cast is built.
        if (!llvm::CastInst::castIsValid(llvm::Instruction::BitCast, answer, call->getType()))
            refuse(call, "has a result of a wrong type");
        call->replaceAllUsesWith(builder_.irBuilder->CreateBitCast(answer, call->getType()));
        call->eraseFromParent();
    }

    llvm::Value *threadInGroup(uint32_t component) const {
        if (component > 2)
            throw std::runtime_error("a thread has no identifier component " + std::to_string(component));
        return warp_.threadInGroup[component];
    }

    // Null for a system value that isn't a thread identifier: its call stays.
    llvm::Value *answerSystemValue(llvm::CallInst *call) {
        const uint32_t number = constantOperand(call, 0);
        // Numbers 11 to 13 ask for x, y and z through the thread marker, which gets the dimension
        // and the coordinate in the group: 12 gives dimension 1 and y. Numbers 17 to 19 give the
        // coordinate in the group directly, so 18 is y.
        if (number >= 11 && number <= 13) {
            const uint32_t dimension = number - 11;
            if (!threadId_)
                threadId_ = DeclareMarker(*function_.getParent(), marker::threadId, builder_.typeI32,
                                          {builder_.typeI32, builder_.typeI32});
            return builder_.CallFunction(threadId_, builder_.ConstU32(dimension), threadInGroup(dimension));
        }
        if (number >= 17 && number <= 19)
            return threadInGroup(number - 17);
        return nullptr;
    }

    // The new call carries the index of the running warp. Like the thread marker, this one is
    // declared at first need and kept for the calls that follow.
    llvm::Value *makeWarpContext() {
        if (!warpContext_)
            warpContext_ = DeclareMarker(*function_.getParent(), marker::warpContext, builder_.typeI8Pointer,
                                         {builder_.typeI32});
        return builder_.CallFunction(warpContext_, warp_.index);
    }

    Builder &builder_;
    llvm::Function &function_;
    // A reference, perhaps to a temporary of the caller, so a Rewriter must not outlive the call
    // that made it.
    const RunningWarp &warp_;
    llvm::Function *threadId_ = nullptr;
    llvm::Function *warpContext_ = nullptr;
};

} // namespace

void RewriteWarpQueries(Builder &builder, llvm::Function &function, const RunningWarp &warp) {
    Rewriter(builder, function, warp).run();
}

} // namespace PlexJit
