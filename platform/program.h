// Other programs.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace platform {

// Runs a program, without a shell, and waits for its end. False if it can't be started or fails. In a host
// that ignores SIGCHLD, or waits for every child itself, nobody can tell a failure from a success: then it's
// true, and the caller has to look at what the program was to make. What it writes to its standard error
// stream goes to a new file.
bool runProgram(const std::filesystem::path &program, const std::vector<std::string> &arguments,
                const std::filesystem::path &errors);

} // namespace platform
