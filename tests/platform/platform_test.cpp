// What the libraries rely on from the operating system.
#include "platform/error_stream.h"
#include "platform/library.h"
#include "platform/process.h"
#include "platform/stack.h"

#include <csignal>
#include <gtest/gtest.h>
#include <iostream>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

TEST(Library, KnowsItsOwnFolderAndNotTheProgram) {
    platform::Library probe(PROBE);
    ASSERT_TRUE(probe) << probe.error();
    auto *folder = probe.entry<const char *()>("folderOfProbe");
    ASSERT_TRUE(folder);
    EXPECT_EQ(std::filesystem::path(folder()), std::filesystem::path(PROBE).parent_path());
    EXPECT_EQ(platform::ownFolder(), std::filesystem::read_symlink("/proc/self/exe").parent_path());
    EXPECT_FALSE(probe.entry<void()>("noSuchEntry"));
}

TEST(Library, SaysWhyItCannotBeLoaded) {
    platform::Library missing("/no/such/library.so");
    EXPECT_FALSE(missing);
    EXPECT_NE(missing.error().find("/no/such/library.so"), std::string::npos);
    EXPECT_FALSE(missing.entry<void()>("anything"));
}

TEST(Process, TellsAboutItself) {
    EXPECT_EQ(platform::programName(), "platform_tests");
    EXPECT_EQ(platform::processId(), static_cast<uint32_t>(getpid()));
    EXPECT_TRUE(std::filesystem::is_directory(platform::temporaryFolder()));
    std::FILE *file = std::tmpfile();
    EXPECT_FALSE(platform::hasColours(file));
    std::fclose(file);
}

// Its frame stays on the stack until the deeper ones are gone.
size_t useStack(size_t left) {
    volatile char frame[1 << 10] = {};
    return left <= sizeof frame ? frame[0] : useStack(left - sizeof frame) + frame[1];
}

TEST(Stack, IsAsLargeAsAskedForAndPassesExceptionsOn) {
    size_t rest = 1;
    platform::callOnStack(size_t{64} << 20, [&] { rest = useStack(size_t{32} << 20); });
    EXPECT_EQ(rest, 0u);
    EXPECT_THROW(platform::callOnStack(1 << 20, [] { throw std::out_of_range("far"); }), std::out_of_range);
    EXPECT_THROW(platform::callOnStack(size_t{1} << 60, [] { FAIL(); }), std::bad_alloc);
}

TEST(ErrorStream, IsCapturedForAWhile) {
    testing::internal::CaptureStderr();
    {
        const platform::ErrorStreamCapture capture;
        std::fputs("one ", stderr);
        EXPECT_EQ(capture.text(), "one ");
        std::cerr << "two";
        EXPECT_EQ(capture.text(), "one two");
    }
    std::fputs("three", stderr);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "three");
}

TEST(Process, DebuggerTextReachesTheSink) {
    std::string seen;
    platform::setDebuggerSink([&](std::string_view text) { seen += text; });
    platform::writeToDebugger("a line\n");
    platform::setDebuggerSink({});
    platform::writeToDebugger("lost");
    EXPECT_EQ(seen, "a line\n");
}

// Tools that trace system calls hand every signal on.
TEST(Process, StopsForATracerAndOutlivesIt) {
    const pid_t child = fork();
    if (child == 0) {
        platform::breakIntoDebugger(); // nobody is there yet
        struct sigaction own {};
        own.sa_flags = SA_SIGINFO;
        own.sa_sigaction = [](int, siginfo_t *, void *) { _exit(1); };
        sigaction(SIGTRAP, &own, nullptr);
        sigset_t all;
        sigfillset(&all);
        sigprocmask(SIG_SETMASK, &all, nullptr);
        ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        platform::breakIntoDebugger();
        struct sigaction after {};
        sigaction(SIGTRAP, nullptr, &after);
        _exit(after.sa_sigaction == own.sa_sigaction && after.sa_flags & SA_SIGINFO ? 42 : 2);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFSTOPPED(status) && WSTOPSIG(status) == SIGTRAP) << status;
    ptrace(PTRACE_CONT, child, nullptr, SIGTRAP);
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 42) << status;
}

} // namespace
