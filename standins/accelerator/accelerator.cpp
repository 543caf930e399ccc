/*
 * Runs compiled kernels one call at a time on the host thread, through a table of 32-bit addresses
 * in an image. Each core starts in startCore, which puts the writable data back to its first bytes
 * and then fills in the payload, so the order of the two matters. run makes one call for each core
 * and checks the flag that the kernel leaves behind. runThreads loops over groups and threads
 * itself and writes their identifiers before the calls.
 */
#include "standins/accelerator/accelerator.h"

#include <cstring>
#include <stdexcept>

namespace accelerator {

namespace {

// The first component runs fastest. With groups {4, 2, 3} a row is 4 and a plane 8, so index 13
// becomes {1, 1, 1}. An empty row or plane gives zeros, which avoids a division by zero.
Size3 groupAt(uint32_t index, Size3 groups) {
    const uint32_t row = groups[0], plane = groups[0] * groups[1];
    if (plane == 0)
        return {};
    return {index % row, index % plane / row, index / plane};
}

void setGroup(const Image &image, Size3 group) {
    if (image.groupId)
        std::memcpy(pointerTo<void>(image.groupId), group.data(), sizeof group);
}

// Kernels keep 32-bit pointers to their locals, so they can't run on the thread's own stack.
void callOnStack(uint64_t function, uint64_t stackEnd) {
    // The old stack pointer waits in rbx, which the called function must preserve. The operands
    // are outputs too, since the call may change their registers.
    uint64_t argument = 0;
    asm volatile("movq %%rsp, %%rbx\n\t"
                 "movq %[stack], %%rsp\n\t"
                 "call *%[function]\n\t"
                 "movq %%rbx, %%rsp"
                 : "+D"(argument), [function] "+a"(function), [stack] "+d"(stackEnd)
                 :
                 : "rbx", "rcx", "rsi", "r8", "r9", "r10", "r11", "xmm0", "xmm1", "xmm2", "xmm3", "xmm4",
                   "xmm5", "xmm6", "xmm7", "xmm8", "xmm9", "xmm10", "xmm11", "xmm12", "xmm13", "xmm14",
                   "xmm15", "memory", "cc");
}

} // namespace

void Accelerator::startCore(const Image &image, const Dispatch &dispatch, uint32_t core) {
    // This also resets the flag behind the group identifier, so that a core can't pass for
    // complete because of the one before.
    for (const Image::Data &data : image.data)
        std::memcpy(data.place, data.initial.data(), data.initial.size());
    if (!image.payload)
        return;
    const PayloadHead head = {dispatch.cores, dispatch.groups, addressOf(heap_.data())};
    const std::string &root = dispatch.root.bytes();
    // The table must end before the group identifier. With the payload at 1000 and the identifier
    // at 1040, the head's 24 bytes leave 16 for it.
    if (image.payload + sizeof head + root.size() > image.groupId)
        throw std::runtime_error("the root table is larger than the kernel's");
    std::memcpy(pointerTo<void>(image.payload), &head, sizeof head);
    std::memcpy(pointerTo<void>(image.payload + sizeof head), root.data(), root.size());
    setGroup(image, groupAt(core, dispatch.groups));
}

void Accelerator::call(const Image &image) {
    // The stack grows downwards from its end, a page boundary, which gives the alignment that a
    // call needs.
    callOnStack(image.entry, addressOf(stack_.data() + stack_.size()));
}

void Accelerator::run(const Image &kernel, const Dispatch &dispatch) {
    if (kernel.threadId)
        throw std::runtime_error("the kernel asks for its thread, and it shall run all of them");
    for (uint32_t core = 0; core < dispatch.cores; ++core) {
        startCore(kernel, dispatch, core);
        call(kernel);
        // The flag is the word right behind the identifier's 12 bytes.
        if (kernel.groupId && *pointerTo<uint32_t>(kernel.groupId + sizeof(Size3)) != 1)
            throw std::runtime_error("core " + std::to_string(core) +
                                     " returned before the kernel was complete");
    }
}

void Accelerator::runThreads(const Image &function, const Dispatch &dispatch, Size3 groupSize) {
    const uint32_t groups = dispatch.groups[0] * dispatch.groups[1] * dispatch.groups[2];
    const uint32_t threads = groupSize[0] * groupSize[1] * groupSize[2];
    for (uint32_t core = 0; core < dispatch.cores; ++core) {
        startCore(function, dispatch, core);
        // Of 8 groups on 3 cores, core 1 takes 1, 4 and 7. A core beyond the last group makes no
        // call.
        for (uint32_t group = core; group < groups; group += dispatch.cores) {
            setGroup(function, groupAt(group, dispatch.groups));
            for (uint32_t thread = 0; thread < threads; ++thread) {
                if (function.threadId) {
                    const Size3 id = groupAt(thread, groupSize);
                    std::memcpy(pointerTo<void>(function.threadId), id.data(), sizeof id);
                }
                call(function);
            }
        }
    }
}

} // namespace accelerator
