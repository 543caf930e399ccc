#include "native_threads.h"

#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/ExecutionEngine/Orc/LLJIT.h>
#include <llvm/Support/TargetSelect.h>

#include <barrier>
#include <cstring>
#include <thread>

namespace {

thread_local std::array<uint32_t, 3> threadInGroup;
thread_local std::barrier<> *groupBarrier;

uint32_t answerThreadId(uint32_t, uint32_t component) {
    return threadInGroup[component];
}
void waitForGroup(uint32_t, char *) {
    groupBarrier->arrive_and_wait();
}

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

void runNativeThreads(const llvm::Module &module, std::array<uint32_t, 3> groups,
                      std::array<uint32_t, 3> groupSize) {
    static const bool ready = !llvm::InitializeNativeTarget() && !llvm::InitializeNativeTargetAsmPrinter();
    if (!ready)
        throw std::runtime_error("LLVM can't compile for this machine");
    auto jit = llvm::cantFail(llvm::orc::LLJITBuilder().create());
    llvm::orc::MangleAndInterner mangle(jit->getExecutionSession(), jit->getDataLayout());
    const auto symbol = [](auto *function) { return llvm::JITEvaluatedSymbol::fromPointer(function); };
    llvm::cantFail(jit->getMainJITDylib().define(
        llvm::orc::absoluteSymbols({{mangle("dx.op.threadIdInGroup.i32"), symbol(answerThreadId)},
                                    {mangle("meta.dx.op.barrier"), symbol(waitForGroup)}})));
    llvm::cantFail(jit->addIRModule(copyForHost(module, jit->getDataLayout())));
    const auto address = [&](const char *name) { return llvm::cantFail(jit->lookup(name)).getAddress(); };
    auto *main = llvm::jitTargetAddressToFunction<void (*)(char *)>(address("main"));
    auto *groupId = llvm::jitTargetAddressToPointer<char *>(address("__PAYLOAD_DATA")) + 24;

    const uint32_t threads = groupSize[0] * groupSize[1] * groupSize[2];
    for (uint32_t group = 0; group < groups[0] * groups[1] * groups[2]; ++group) {
        const uint32_t id[] = {group % groups[0], group / groups[0] % groups[1],
                               group / groups[0] / groups[1]};
        std::memcpy(groupId, id, sizeof id);
        std::barrier barrier(threads);
        std::vector<std::jthread> running;
        for (uint32_t thread = 0; thread < threads; ++thread)
            running.emplace_back([&, thread] {
                threadInGroup = {thread % groupSize[0], thread / groupSize[0] % groupSize[1],
                                 thread / groupSize[0] / groupSize[1]};
                groupBarrier = &barrier;
                main(nullptr);
            });
    }
}
