#pragma once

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
std::filesystem::path temporaryFolder();
// The date and time of the place where the machine stands.
std::tm localTime();

// Whether text written to the stream may hold colour sequences.
bool hasColours(std::FILE *stream);

bool isDebuggerAttached();
// Stops in the debugger. Call it only if one is attached.
void breakIntoDebugger();

// Text for an attached debugger. Where the system has no such channel it goes to the sink alone.
void writeToDebugger(std::string_view text);
// Receives everything written to the debugger from now on; an empty function ends that.
void setDebuggerSink(std::function<void(std::string_view)> sink);

} // namespace platform
