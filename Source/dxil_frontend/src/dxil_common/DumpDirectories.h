// Where the option `shaderDumpEnable` leaves its dumps, below the user's temporary folder: "VPU", and in it
// one folder for each process. The Get functions create theirs at the first call and stay with it. The
// Create functions choose anew each time. Any thread may ask.
#pragma once

#include <filesystem>

std::filesystem::path GetVpuTempDir();
std::filesystem::path CreateVpuTempDir();

// The folder of this process. Empty unless dumping is, or has once been, enabled.
std::filesystem::path GetProcessDumpDir(bool enabled);
// Throws std::filesystem::filesystem_error when the temporary folder can't be searched.
std::filesystem::path CreateProcessDumpDir();
