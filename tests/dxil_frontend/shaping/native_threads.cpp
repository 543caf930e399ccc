// Runs a shader on a native thread for each of its own.

#include "kernel.h"

#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/ExecutionEngine/Orc/LLJIT.h>
#include <llvm/Support/TargetSelect.h>

#include <barrier>
#include <thread>

namespace {

// Compiles a module for the host with LLVM's JIT and calls its `main` from a group's worth of
// native threads at once, one group after another. The shader's calls to the dx.op functions land
// in the functions below, which answer from these thread-locals, so each thread has to fill them
// before it enters `main`.
thread_local Size3 threadInGroup;
thread_local Size3 runningGroup;
thread_local std::barrier<> *groupBarrier;

uint32_t answerThreadId(uint32_t, uint32_t component) {
    return threadInGroup[component];
}
uint32_t answerGroupId(uint32_t, uint32_t component) {
    return runningGroup[component];
}
void waitForGroup(uint32_t, uint32_t) {
    groupBarrier->arrive_and_wait();
}

// The first component runs fastest: index 6 in size {4, 2, 1} is {2, 1, 0}. The last one isn't
// wrapped, so the index has to be below the product of the size.
Size3 at(uint32_t index, Size3 size) {
    return {index % size[0], index / size[0] % size[1], index / size[0] / size[1]};
}

// A module is bound to its context, so the copy goes through bitcode into a context of its own. It
// takes the host's layout because the JIT refuses a module with another one.
llvm::orc::ThreadSafeModule copyForHost(const llvm::Module &module, const llvm::DataLayout &layout) {
    llvm::SmallVector<char, 0> bitcode;
    llvm::BitcodeWriter writer(bitcode);
    writer.writeModule(module);
    writer.writeStrtab();
    auto context = std::make_unique<llvm::LLVMContext>();
    auto copy =
        llvm::cantFail(llvm::parseBitcodeFile({{bitcode.data(), bitcode.size()}, "native"}, *context));
    copy->setDataLayout(layout);
    return {std::move(copy), std::move(context)};
}

} // namespace

void runNativeThreads(const llvm::Module &shader, Size3 groups, Size3 groupSize) {
    static const bool failed = llvm::InitializeNativeTarget() || llvm::InitializeNativeTargetAsmPrinter();
    if (failed)
        throw std::runtime_error("LLVM can't compile for this machine");
    auto jit = llvm::cantFail(llvm::orc::LLJITBuilder().create());
    llvm::orc::MangleAndInterner mangle(jit->getExecutionSession(), jit->getDataLayout());
    const auto symbol = [](auto *function) { return llvm::JITEvaluatedSymbol::fromPointer(function); };
    llvm::cantFail(jit->getMainJITDylib().define(
        llvm::orc::absoluteSymbols({{mangle("dx.op.threadIdInGroup.i32"), symbol(answerThreadId)},
                                    {mangle("dx.op.groupId.i32"), symbol(answerGroupId)},
                                    {mangle("dx.op.barrier"), symbol(waitForGroup)}})));
    llvm::cantFail(jit->addIRModule(copyForHost(shader, jit->getDataLayout())));
    auto *main =
        llvm::jitTargetAddressToFunction<void (*)()>(llvm::cantFail(jit->lookup("main")).getAddress());

    const uint32_t threads = groupSize[0] * groupSize[1] * groupSize[2];
    for (uint32_t group = 0; group < groups[0] * groups[1] * groups[2]; ++group) {
        std::barrier barrier(threads);
        // Declared behind the barrier, so the threads are joined before the barrier goes and
        // before the next group starts.
        std::vector<std::jthread> running;
        for (uint32_t thread = 0; thread < threads; ++thread)
            running.emplace_back([&, thread] {
                threadInGroup = at(thread, groupSize);
                runningGroup = at(group, groups);
                groupBarrier = &barrier;
                main();
            });
    }
}
