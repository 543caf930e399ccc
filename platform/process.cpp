/*
 * Answers questions about the process and its machine through system calls and /proc, and changes
 * how signals are handled. The two hold classes save the calling thread's state when made and
 * restore it when destroyed, so both have to happen on the same thread. The debugger sink and the
 * dialog handler serve the whole process, each behind a lock of its own.
 */
#include "platform/process.h"

#include <cpuid.h>
#include <csignal>
#include <cstring>
#include <fstream>
#include <mutex>
#include <unistd.h>

namespace platform {

std::string programName() {
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/self/exe", ignored).filename().string();
}

uint32_t processId() {
    return static_cast<uint32_t>(getpid());
}

std::array<uint32_t, 4> processorLeaf(uint32_t leaf) {
    std::array<uint32_t, 4> words{};
    // The subleaf is always 0. For a leaf that the processor lacks, the zeros stay.
    __get_cpuid_count(leaf, 0, &words[0], &words[1], &words[2], &words[3]);
    return words;
}

std::filesystem::path temporaryFolder() {
    std::error_code failed;
    std::filesystem::path folder = std::filesystem::temp_directory_path(failed);
    return failed ? std::filesystem::path("/tmp") : folder;
}

std::tm localTime() {
    std::time_t now = std::time(nullptr);
    std::tm time{};
    localtime_r(&now, &time);
    return time;
}

void setCrashText(const char *text) {
    // Static, because a signal handler can't capture anything.
    static const char *lastWords;
    static char stack[1 << 14]; // the crash may have come from a full one
    lastWords = text;
    const stack_t handlerStack{stack, 0, sizeof stack};
    // This stack is for the calling thread alone, while the handlers set below are for the whole
    // process.
    sigaltstack(&handlerStack, nullptr);
    struct sigaction action {};
    action.sa_flags = SA_ONSTACK;
    action.sa_handler = [](int) {
        // A signal handler may call write and _exit, but not printf or exit.
        const ssize_t written = write(STDERR_FILENO, lastWords, std::strlen(lastWords));
        _exit(written == -1 ? 2 : 1);
    };
    for (int signal : {SIGSEGV, SIGBUS, SIGFPE})
        sigaction(signal, &action, nullptr);
}

namespace {

sigset_t only(int signal) {
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, signal);
    return set;
}

} // namespace

PipeSignalHold::PipeSignalHold() {
    // A SIGPIPE that was pending before is the host's, and the destructor has to leave it there.
    sigset_t pending;
    sigpending(&pending);
    wasPending_ = sigismember(&pending, SIGPIPE) == 1;
    const sigset_t pipe = only(SIGPIPE);
    sigset_t before;
    pthread_sigmask(SIG_BLOCK, &pipe, &before);
    wasBlocked_ = sigismember(&before, SIGPIPE) == 1;
}

PipeSignalHold::~PipeSignalHold() {
    const sigset_t pipe = only(SIGPIPE);
    constexpr timespec noTime{};
    // Takes away the signal that a failed write left, without waiting for one. This has to come
    // before unblocking, which would deliver it.
    if (!wasPending_)
        sigtimedwait(&pipe, nullptr, &noTime);
    if (!wasBlocked_)
        pthread_sigmask(SIG_UNBLOCK, &pipe, nullptr);
}

CancellationHold::CancellationHold() {
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_);
}

CancellationHold::~CancellationHold() {
    pthread_setcancelstate(before_, nullptr);
}

bool hasColours(std::FILE *stream) {
    return isatty(fileno(stream)) == 1;
}

bool isDebuggerAttached() {
    std::ifstream status("/proc/self/status");
    constexpr std::string_view field = "TracerPid:";
    // The field holds the tracer's process ID, or 0 without one: 120 has a digit from 1 to 9, 0
    // has none.
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(field))
            return line.find_first_of("123456789", field.size()) != std::string::npos;
    return false;
}

void breakIntoDebugger() {
    if (!isDebuggerAttached())
        return;
    // A tracer that is no debugger hands the signal back, which would end the process. And a blocked signal
    // would stop it only later, somewhere else.
    static std::mutex lock;
    // Without the lock a second thread could save SIG_IGN as the host's handler and later put that
    // back for good.
    std::lock_guard guard(lock);
    struct sigaction ignoring {};
    ignoring.sa_handler = SIG_IGN;
    struct sigaction hosts {};
    sigaction(SIGTRAP, &ignoring, &hosts);
    const sigset_t trap = only(SIGTRAP);
    sigset_t hostsMask;
    pthread_sigmask(SIG_UNBLOCK, &trap, &hostsMask);
    std::raise(SIGTRAP);
    // raise returns only after the signal was delivered, so the host's mask and handler can return
    // now.
    pthread_sigmask(SIG_SETMASK, &hostsMask, nullptr);
    sigaction(SIGTRAP, &hosts, nullptr);
}

namespace {
std::mutex sinkLock;
std::function<void(std::string_view)> debuggerSink;

std::mutex dialogLock;
std::function<DialogAnswer(const std::string &, const std::string &)> dialogHandler;
} // namespace

// The sink runs under the lock, so it mustn't call this function or setDebuggerSink itself.
void writeToDebugger(std::string_view text) {
    std::lock_guard guard(sinkLock);
    if (debuggerSink)
        debuggerSink(text);
}

void setDebuggerSink(std::function<void(std::string_view)> sink) {
    std::lock_guard guard(sinkLock);
    debuggerSink = std::move(sink);
}

// The lock is held until the answer comes, so a second thread's dialog waits for the first.
DialogAnswer showDialog(const std::string &caption, const std::string &text) {
    std::lock_guard guard(dialogLock);
    return dialogHandler ? dialogHandler(caption, text) : DialogAnswer::none;
}

void setDialogHandler(std::function<DialogAnswer(const std::string &, const std::string &)> handler) {
    std::lock_guard guard(dialogLock);
    dialogHandler = std::move(handler);
}

} // namespace platform
