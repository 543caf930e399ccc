// This process and what is around it: the machine, signals, the debugger, the user.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace platform {

// The running program's file name, without its folder.
std::string programName();
uint32_t processId();
// What the processor's identification instruction gives for a leaf, in the order a, b, c, d; zeros without
// it.
std::array<uint32_t, 4> processorLeaf(uint32_t leaf);
std::filesystem::path temporaryFolder();
// The date and time of the place where the machine stands.
std::tm localTime();

// From now on a crash, such as an access to memory that isn't there, writes this text to the standard error
// stream and ends the process with code 1. The text has to stay in place.
void setCrashText(const char *text);

// While it lives, this thread's writes to a pipe that nobody reads only fail, and no signal ends the process.
class PipeSignalHold {
public:
    PipeSignalHold();
    PipeSignalHold(const PipeSignalHold &) = delete;
    PipeSignalHold &operator=(const PipeSignalHold &) = delete;
    ~PipeSignalHold();

private:
    bool wasBlocked_;
    bool wasPending_;
};

// While it lives, nobody cancels this thread: a request waits. C++ code that catches everything would end the
// process for one.
class CancellationHold {
public:
    CancellationHold();
    CancellationHold(const CancellationHold &) = delete;
    CancellationHold &operator=(const CancellationHold &) = delete;
    ~CancellationHold();

private:
    int before_;
};

// Whether text written to the stream may hold colour sequences.
bool hasColours(std::FILE *stream);

bool isDebuggerAttached();
// Stops in the debugger, if one is attached.
void breakIntoDebugger();

// Text for an attached debugger. Where the system has no such channel it goes to the sink alone.
void writeToDebugger(std::string_view text);
// Receives everything written to the debugger from now on; an empty function ends that.
void setDebuggerSink(std::function<void(std::string_view)> sink);

enum class DialogAnswer { none, cancel, tryAgain, proceed };
// Asks the user and waits for the answer. Where the system has no dialogs only the handler can answer.
DialogAnswer showDialog(const std::string &caption, const std::string &text);
void setDialogHandler(
    std::function<DialogAnswer(const std::string &caption, const std::string &text)> handler);

} // namespace platform
