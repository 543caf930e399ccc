#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace platform {

// Runs a program, without a shell, and waits for its end. Its exit code, or -1 if it can't be started or was
// killed.
int runProgram(const std::filesystem::path &program, const std::vector<std::string> &arguments);

} // namespace platform
