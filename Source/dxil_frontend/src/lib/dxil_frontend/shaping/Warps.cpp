// Makes a function that computes one warp compute all warps of its thread group, one after another: a loop
// nest over the threads' coordinates, z outermost and x innermost. A warp is W neighbouring threads along one
// dimension, where the vectoriser widened the function, else a single thread.
//
//     warp_init -> warp_loop_header_z -> _y -> _x -> BODY -> warp_loop_footer_x -> _y -> _z -> warp_exit
//
// The function returns what its last warp returned. The module learns how many warps a group has and how much
// all of them spill. A hull shader (nothing compiles one yet) loops over its output control points instead.

#include "dxil_frontend/shaping/WarpQueries.h"

#include "dxil_common/Dumps.h"
#include "dxil_common/Markers.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/KernelFrame.h"
#include "dxil_frontend/shaping/ShapingPasses.h"
#include "dxil_frontend/shaping/Uniform.h"

#include <algorithm>
#include <stdexcept>

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/MDBuilder.h>

namespace PlexJit {

namespace {

constexpr char axis[] = {'x', 'y', 'z'};

// Reads a number that the module keeps as a constant global. One that is only declared, or whose
// value isn't a constant integer, throws, since the loop bounds are built from it as constants.
uint32_t globalNumber(const llvm::Module &module, llvm::StringRef name) {
    const llvm::GlobalVariable &global = RequireGlobal(module, name);
    if (global.hasInitializer())
        if (const auto *number = llvm::dyn_cast<llvm::ConstantInt>(global.getInitializer()))
            return Builder::GetConstantU32(number);
    throw std::runtime_error("the global \"" + name.str() + "\" isn't a number");
}

// The loop over one dimension.
struct Level {
    // Tests the coordinate before anything inside runs. It is reached from outside the loop and
    // again from its own footer, hence the two incoming values of its phis.
    llvm::BasicBlock *header;
    llvm::BasicBlock *footer;
    llvm::Value *start;
    llvm::PHINode *thread;       // of this dimension's coordinate
    llvm::PHINode *warpAtHeader; // index of the next warp to run
    // For x the counter after the warp that has just run; for y and z a phi of what the loop
    // inside left.
    llvm::Value *warpAtFooter;
    llvm::PHINode *stateAtHeader; // what the last warp returned
};

// The members are scratch space for one function at a time. For a compute shader configure reads
// the sizes, createBlocks makes the blocks, and the emit methods fill in the levels, each of them
// using values that earlier ones left there. Index 0 is x, the innermost loop, and index 2 is z,
// the outermost.
struct Warps : llvm::FunctionPass {
    static char ID;
    Warps(Builder *builder, uint32_t shaderKind)
        : FunctionPass(ID), builder(builder), shaderKind(shaderKind) {
        RegisterPass<Warps>("Warps", "Warps");
    }
    bool runOnFunction(llvm::Function &function) override;

    void configure(const llvm::Function &function);
    void recordSizes(llvm::Module &module) const;
    void setLaneMask(llvm::Function &function) const;
    void loopOverWarps(llvm::Function &function);
    void createBlocks(llvm::Function &function, llvm::BasicBlock *body);
    void emitStarts(llvm::Module &module);
    void emitHeader(uint32_t dimension, llvm::BasicBlock *inside);
    void emitFooter(uint32_t dimension);
    llvm::BasicBlock *blockBehind(uint32_t dimension) const;
    void returnLastState(llvm::BasicBlock *exit);
    void loopOverControlPoints(llvm::Function &function);

    Builder *builder;
    uint32_t shaderKind;
    uint32_t groupSize[3] = {};
    // Threads in a warp, all along simdDimension; the loop over that dimension advances by this
    // much.
    uint32_t width = 1;
    uint32_t simdDimension = 0;
    Level levels[3] = {};
    llvm::BasicBlock *init = nullptr;
    llvm::BasicBlock *warpExit = nullptr;
};

char Warps::ID = 0;

bool Warps::runOnFunction(llvm::Function &function) {
    builder->irBuilder->SetCurrentDebugLocation({}); // the loops stand on no line of the shader
    if (shaderKind == computeShader) {
        configure(function);
        setLaneMask(function);
        // An empty function gets no loops: it stays as it is, runs once and counts as one warp.
        // Its lane mask is set all the same.
        if (GetMetadataInt(function, functionNumber::isEmpty) == 1) {
            SetNamedMetadataInt(*function.getParent(), moduleNumber::numWarps, 1);
        } else {
            recordSizes(*function.getParent());
            loopOverWarps(function);
        }
    } else if (shaderKind == hullShader) {
        // Without barriers a hull function is left unchanged.
        if (GetNamedMetadataInt(*function.getParent(), moduleNumber::hasBarriers) == 0)
            return false;
        loopOverControlPoints(function);
    }
    DumpFunctionIR(function, "warps");
    return true;
}

void Warps::configure(const llvm::Function &function) {
    for (uint32_t dimension = 0; dimension < 3; ++dimension)
        groupSize[dimension] = globalNumber(*function.getParent(), groupSizeNames[dimension]);
    // The builder's width holds unless the vectoriser is in use and has left a supported width on
    // the function. In the first case the dimension isn't read either.
    width = builder->simdWidth;
    if (!builder->context->spreel)
        return;
    if (const uint32_t vectorised = GetMetadataInt(function, functionNumber::simdWidth);
        IsSupportedSimdWidth(vectorised))
        width = vectorised;
    simdDimension = GetMetadataInt(function, functionNumber::simdDimension);
    if (simdDimension > 2)
        throw std::runtime_error("a thread group has no dimension " + std::to_string(simdDimension));
}

// Each dimension is divided by its step and rounded up, so a warp that is partly filled counts. A
// group of 10 x 4 x 1 threads with width 8 along x has 2 * 4 * 1 = 8 warps. If each spills 64
// bytes, the total is 512.
void Warps::recordSizes(llvm::Module &module) const {
    uint32_t numWarps = 1;
    for (uint32_t dimension = 0; dimension < 3; ++dimension) {
        const uint32_t step = dimension == simdDimension ? width : 1;
        numWarps *= (groupSize[dimension] + step - 1) / step;
    }
    // Multiplied in 64 bits, so that a total too big for 32 bits reaches the check whole instead
    // of wrapped.
    const uint32_t total =
        RequireAddressable(uint64_t{numWarps} * GetNamedMetadataInt(module, moduleNumber::spillFillWarpSize));
    // The total never shrinks: a module with several functions keeps the largest need. The number
    // of warps is simply that of the last function.
    SetNamedMetadataInt(module, moduleNumber::spillFillTotalSize,
                        std::max(total, GetNamedMetadataInt(module, moduleNumber::spillFillTotalSize)));
    SetNamedMetadataInt(module, moduleNumber::numWarps, numWarps);
}

// "DMask": which lanes of a warp there are threads for.
void Warps::setLaneMask(llvm::Function &function) const {
    std::vector<llvm::Constant *> lanes;
    // With 5 threads along the warp's dimension and a width of 8, lanes 0 to 4 are true and 5 to 7
    // false.
    for (uint32_t lane = 0; lane < width; ++lane)
        lanes.push_back(builder->irBuilder->getInt1(lane < groupSize[simdDimension]));
    auto *mask = llvm::ConstantAsMetadata::get(llvm::ConstantVector::get(lanes));
    function.setMetadata("DMask", llvm::MDNode::get(function.getContext(), mask));
}

void Warps::loopOverWarps(llvm::Function &function) {
    // Body and exit are looked up before any block is added, because warp_init then takes over as
    // the entry block.
    llvm::BasicBlock *body = &function.getEntryBlock();
    llvm::BasicBlock *exit = RequireExitBlock(function, "function");
    createBlocks(function, body);
    emitStarts(*function.getParent());
    // Headers go from the outside in, since each takes its first warp index from the header around
    // it. Footers go from the inside out, since each takes the counter that the loop inside it
    // left. Another order would read values that aren't built yet.
    emitHeader(2, levels[1].header);
    emitHeader(1, levels[0].header);
    emitHeader(0, body);
    emitFooter(0);
    emitFooter(1);
    emitFooter(2);
    returnLastState(exit);
    // Comes last because the answers are the phis of the finished headers. In the x header
    // warpAtHeader is the index of the warp that the body is about to run.
    RewriteWarpQueries(*builder, function,
                       {{levels[0].thread, levels[1].thread, levels[2].thread}, levels[0].warpAtHeader});
}

void Warps::createBlocks(llvm::Function &function, llvm::BasicBlock *body) {
    const auto create = [&](const llvm::Twine &name, llvm::BasicBlock *before) {
        return llvm::BasicBlock::Create(function.getContext(), name, &function, before);
    };
    // Each header goes in front of the one made before it, which gives the order z, y, x, body.
    // Then warp_init goes in front of them all and becomes the function's entry. It has to be a
    // block of its own, since an entry block can't be jumped to and the z header is.
    llvm::BasicBlock *before = body;
    for (uint32_t dimension = 0; dimension < 3; ++dimension) {
        before = create(llvm::Twine("warp_loop_header_") + llvm::Twine(axis[dimension]), before);
        levels[dimension].header = before;
    }
    init = create("warp_init", before);
    for (uint32_t dimension = 0; dimension < 3; ++dimension)
        levels[dimension].footer =
            create(llvm::Twine("warp_loop_footer_") + llvm::Twine(axis[dimension]), nullptr);
    warpExit = create("warp_exit", nullptr);
}

// A warp starts with a value for each lane along its own dimension, and at 0 along the others.
void Warps::emitStarts(llvm::Module &module) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    ir.SetInsertPoint(init);
    std::vector<llvm::Value *> lanes;
    for (uint32_t lane = 0; lane < width; ++lane)
        lanes.push_back(builder->ConstU32(lane));
    // The marker takes the numbers 0 to width - 1, one for each lane, and its result stands for
    // the first warp's coordinate along its own dimension.
    llvm::Function *marker =
        DeclareMarker(module, std::string(marker::threadIdInGroup) + ".def." + axis[simdDimension],
                      builder->typeI32, std::vector<llvm::Type *>(width, builder->typeI32));
    llvm::CallInst *start = builder->CallFunction(marker, lanes, "");
    // The range is half open: 5 threads and a width of 8 give 0 to 4. It speaks of the first
    // warp's start alone, not of the phi that goes on from there. Size 0 gets no range, as an
    // empty one isn't valid metadata.
    if (const uint32_t end = std::min(groupSize[simdDimension], width))
        start->setMetadata(
            llvm::LLVMContext::MD_range,
            llvm::MDBuilder(module.getContext()).createRange(llvm::APInt(32, 0), llvm::APInt(32, end)));
    for (uint32_t dimension = 0; dimension < 3; ++dimension)
        levels[dimension].start = builder->ConstU32(0);
    levels[simdDimension].start = start;
    ir.CreateBr(levels[2].header);
}

// Builds the phis with their values from outside; emitFooter adds those of the way back. The test
// stands in front of the first pass, so a dimension of size 0 skips what is inside.
void Warps::emitHeader(uint32_t dimension, llvm::BasicBlock *inside) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    Level &level = levels[dimension];
    llvm::BasicBlock *outside = init;
    llvm::Value *firstWarp = builder->ConstU32(0);
    if (dimension < 2) {
        outside = levels[dimension + 1].header;
        // An inner loop goes on counting where the outer one stands, so the index runs through the
        // whole group and doesn't start again in each row.
        firstWarp = levels[dimension + 1].warpAtHeader;
    }

    ir.SetInsertPoint(level.header);
    level.thread =
        ir.CreatePHI(builder->typeI32, 2, llvm::Twine("phi.tid.in.group.") + llvm::Twine(axis[dimension]));
    level.thread->addIncoming(level.start, outside);
    level.warpAtHeader =
        ir.CreatePHI(builder->typeI32, 2, llvm::Twine("warp.counter.phi.") + llvm::Twine(axis[dimension]));
    level.warpAtHeader->addIncoming(firstWarp, outside);
    ir.CreateCondBr(ir.CreateICmpULT(level.thread, builder->ConstU32(groupSize[dimension])), inside,
                    blockBehind(dimension));
}

void Warps::emitFooter(uint32_t dimension) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    Level &level = levels[dimension];
    ir.SetInsertPoint(level.footer);
    // This footer is reached when the inner loop has finished or when its header never let it
    // start. The phi takes the counter as raised in the first case and as it came in the second.
    if (dimension > 0) {
        const Level &inner = levels[dimension - 1];
        auto *warp = ir.CreatePHI(builder->typeI32, 2,
                                  llvm::Twine("warp.counter.footer.") + llvm::Twine(axis[dimension]));
        warp->addIncoming(inner.warpAtFooter, inner.footer);
        warp->addIncoming(inner.warpAtHeader, inner.header);
        level.warpAtFooter = warp;
    }
    const uint32_t step = dimension == simdDimension ? width : 1;
    // With 10 threads and a step of 8 the coordinates are 0 and 8. After the first, 8 < 10 leads
    // back to the header; after the second, 16 leaves the loop.
    llvm::Value *next = ir.CreateAdd(level.thread, builder->ConstU32(step));
    // The counter grows here alone, once for each run of the body. The outer footers just pass it
    // on.
    if (dimension == 0)
        level.warpAtFooter = ir.CreateAdd(level.warpAtHeader, builder->ConstU32(1), "warp.counter.add");
    level.thread->addIncoming(next, level.footer);
    level.warpAtHeader->addIncoming(level.warpAtFooter, level.footer);
    ir.CreateCondBr(ir.CreateICmpULT(next, builder->ConstU32(groupSize[dimension])), level.header,
                    blockBehind(dimension));
}

// Where the loop over this dimension leads to when it is done.
llvm::BasicBlock *Warps::blockBehind(uint32_t dimension) const {
    return dimension == 2 ? warpExit : levels[dimension + 1].footer;
}

void Warps::returnLastState(llvm::BasicBlock *exit) {
    auto *returned = llvm::cast<llvm::ReturnInst>(exit->getTerminator())->getReturnValue();
    // No value, a constant or an argument is valid in every block and needs no phis. An
    // instruction of the body isn't: the headers can reach warp_exit without running the body, so
    // its value has to be carried along the loops.
    if (!llvm::isa_and_nonnull<llvm::Instruction>(returned)) {
        MoveReturn(*builder, exit, levels[0].footer, warpExit, returned);
        return;
    }
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    const auto createPhi = [&](llvm::BasicBlock *block, const llvm::Twine &name) {
        // Phis have to stand together at the start of a block, so a new one goes in front of the
        // first other instruction. A block without any, as warp_exit still is, gets it at its end.
        if (llvm::Instruction *first = block->getFirstNonPHI())
            ir.SetInsertPoint(first);
        else
            ir.SetInsertPoint(block);
        return ir.CreatePHI(returned->getType(), 2, name);
    };
    // From the outside in, as each header's phi starts with that of the header around it. The z
    // loop starts with all bits set, -1 for an i32, and that is what the function returns if no
    // warp runs.
    for (int dimension = 2; dimension >= 0; --dimension) {
        Level &level = levels[dimension];
        level.stateAtHeader =
            createPhi(level.header, llvm::Twine("phi.state.return.") + llvm::Twine(axis[dimension]));
        MarkUniform(level.stateAtHeader);
        if (dimension == 2)
            level.stateAtHeader->addIncoming(llvm::Constant::getAllOnesValue(returned->getType()), init);
        else
            level.stateAtHeader->addIncoming(levels[dimension + 1].stateAtHeader,
                                             levels[dimension + 1].header);
    }
    llvm::Value *state = returned;
    // From the inside out, a phi behind each loop picks the state from its footer if the loop ran,
    // or the state that its header held if it didn't. The same state goes back to the loop's own
    // header. It then counts as the result of the loop one level further out, up to return_phi in
    // warp_exit.
    for (uint32_t dimension = 0; dimension < 3; ++dimension) {
        Level &level = levels[dimension];
        const std::string name =
            dimension == 2 ? "return_phi" : std::string("returns_phi.") + axis[dimension + 1];
        llvm::PHINode *phi = createPhi(blockBehind(dimension), name);
        phi->addIncoming(state, level.footer);
        phi->addIncoming(level.stateAtHeader, level.header);
        level.stateAtHeader->addIncoming(state, level.footer);
        state = phi;
    }
    MoveReturn(*builder, exit, levels[0].footer, warpExit, state);
}

void Warps::loopOverControlPoints(llvm::Function &function) {
    llvm::IRBuilder<> &ir = *builder->irBuilder;
    // One loop from 0 to this count, with the same shape as a level of the warp loops: tested in
    // the header before the first pass and in the footer before each further one.
    llvm::Value *count = builder->ConstU32(globalNumber(*function.getParent(), "HSOutputControlPointCount"));
    llvm::BasicBlock *body = &function.getEntryBlock();
    llvm::BasicBlock *exit = RequireExitBlock(function, "function");
    auto *header = llvm::BasicBlock::Create(function.getContext(), "warp_loop_header_x", &function, body);
    init = llvm::BasicBlock::Create(function.getContext(), "warp_init", &function, header);
    auto *footer = llvm::BasicBlock::Create(function.getContext(), "warp_loop_footer_x", &function);
    warpExit = llvm::BasicBlock::Create(function.getContext(), "warp_exit", &function);

    ir.SetInsertPoint(init);
    ir.CreateBr(header);
    ir.SetInsertPoint(header);
    llvm::PHINode *point = ir.CreatePHI(builder->typeI32, 2, "phi.tess.out.ctrlpnt.counter");
    ir.CreateCondBr(ir.CreateICmpULT(point, count), body, warpExit);
    ir.SetInsertPoint(footer);
    llvm::Value *next = ir.CreateAdd(point, builder->ConstU32(1), "tess.out.ctrlpnt.counter");
    ir.CreateCondBr(ir.CreateICmpULT(next, count), header, warpExit);
    // The phi gets its values only now, because the second one is computed in the footer.
    point->addIncoming(builder->ConstU32(0), init);
    point->addIncoming(next, footer);

    MoveReturn(*builder, exit, footer, warpExit,
               llvm::cast<llvm::ReturnInst>(exit->getTerminator())->getReturnValue());
    for (llvm::Instruction &instruction : llvm::make_early_inc_range(llvm::instructions(function)))
        if (IsCallOf(&instruction, "pexa.PexISA.patchInstanceId")) {
            // Within the loop the counter is the answer. It is an i32, and replacing all uses
            // demands the same type of the call.
            instruction.replaceAllUsesWith(point);
            instruction.eraseFromParent();
        }
}

} // namespace

llvm::FunctionPass *createWarpsPass(Builder *builder, uint32_t shaderKind) {
    return new Warps(builder, shaderKind);
}

} // namespace PlexJit
