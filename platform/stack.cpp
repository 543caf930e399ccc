#include "platform/stack.h"

#include "platform/memory.h"

#include <exception>
#include <new>
#include <sys/mman.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

// Debuggers find the caller by way of the frame pointer.
asm(R"(
    .text
    .type callFromStackEnd, @function
callFromStackEnd:
    .cfi_startproc
    push %rbp
    .cfi_def_cfa_offset 16
    .cfi_offset %rbp, -16
    mov %rsp, %rbp
    .cfi_def_cfa_register %rbp
    mov %rdx, %rsp
    call *%rsi
    leave
    .cfi_def_cfa %rsp, 8
    ret
    .cfi_endproc
    .size callFromStackEnd, . - callFromStackEnd
)");

// The end has to be a multiple of 16.
extern "C" __attribute__((visibility("hidden"))) void callFromStackEnd(void *argument,
                                                                       void (*function)(void *), void *end);

namespace platform {

namespace {

// Pages of which the first can't be touched: a stack that is too small ends the process rather than running
// into other memory.
class Stack {
public:
    explicit Stack(size_t size) : size_(size / pageSize() * pageSize() + 2 * pageSize()) {
        pages_ = mmap(nullptr, size_, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
        if (pages_ == MAP_FAILED)
            throw std::bad_alloc();
        mprotect(pages_, pageSize(), PROT_NONE);
    }
    Stack(const Stack &) = delete;
    Stack &operator=(const Stack &) = delete;
    ~Stack() { munmap(pages_, size_); }

    char *begin() const { return static_cast<char *>(pages_) + pageSize(); }
    char *end() const { return static_cast<char *>(pages_) + size_; }

private:
    size_t size_;
    void *pages_;
};

struct Call {
    const std::function<void()> &function;
    const Stack &stack;
    std::exception_ptr error;
};

// No exception gets past the change of stacks.
void run(Call &call) {
    try {
        call.function();
    } catch (...) {
        call.error = std::current_exception();
    }
}

#ifdef __SANITIZE_ADDRESS__
// The sanitizer has to know which stack the thread is on.
void start(void *call) {
    const void *callerStack;
    size_t callerStackSize;
    __sanitizer_finish_switch_fiber(nullptr, &callerStack, &callerStackSize);
    run(*static_cast<Call *>(call));
    __sanitizer_start_switch_fiber(nullptr, callerStack, callerStackSize);
}
void changeStacks(Call &call) {
    void *state;
    __sanitizer_start_switch_fiber(&state, call.stack.begin(), call.stack.end() - call.stack.begin());
    callFromStackEnd(&call, start, call.stack.end());
    __sanitizer_finish_switch_fiber(state, nullptr, nullptr);
}
#else
void start(void *call) {
    run(*static_cast<Call *>(call));
}
void changeStacks(Call &call) {
    callFromStackEnd(&call, start, call.stack.end());
}
#endif

} // namespace

void callOnStack(size_t size, const std::function<void()> &function) {
    const Stack stack(size);
    Call call{function, stack, nullptr};
    changeStacks(call);
    if (call.error)
        std::rethrow_exception(call.error);
}

} // namespace platform
