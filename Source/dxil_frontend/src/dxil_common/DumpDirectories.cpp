/*
 * Chooses and creates the dump folders, and falls back to the temporary folder itself where one
 * can't be made. The Get functions keep the first answer in a SharedFolder and leave the choice to
 * the Create functions. Locks are taken in one order, processDumpDir before vpuTempDir, because
 * choosing a process folder asks for the VPU one; the reverse order elsewhere could deadlock.
 */
#include "dxil_common/DumpDirectories.h"

#include "platform/process.h"

#include <iostream>
#include <mutex>
#include <string>

namespace fs = std::filesystem;

namespace {

// A folder that is made once. Asking holds the lock while it creates.
struct SharedFolder {
    // Recursive because each Get function calls its Create function, which takes the same lock
    // again.
    std::recursive_mutex lock;
    fs::path path;
};

SharedFolder vpuTempDir;
SharedFolder processDumpDir;

std::string processFolderName() {
    std::string program = platform::programName();
    if (program.empty())
        program = "unknownprocess";
    return program + "_" + std::to_string(static_cast<int32_t>(platform::processId()));
}

} // namespace

fs::path CreateVpuTempDir() {
    std::lock_guard guard(vpuTempDir.lock);
    const fs::path temporary = platform::temporaryFolder();
    const fs::path folder = temporary / "VPU";
    std::error_code failed;
    if (!fs::is_directory(folder, failed))
        fs::create_directory(folder, failed);
    // Looks again instead of relying on the creation's result, so a folder that another process
    // made in between counts too.
    return fs::is_directory(folder, failed) ? folder : temporary;
}

fs::path GetVpuTempDir() {
    std::lock_guard guard(vpuTempDir.lock);
    if (vpuTempDir.path.empty())
        vpuTempDir.path = CreateVpuTempDir();
    return vpuTempDir.path;
}

fs::path CreateProcessDumpDir() {
    std::lock_guard guard(processDumpDir.lock);
    std::string name = processFolderName();
    for (unsigned tried = 1;; ++tried) {
        const fs::path folder = GetVpuTempDir() / name;
        const fs::file_status status = fs::status(folder);
        if (fs::is_directory(status)) {
            // The suffixes pile up: after app_7 come app_7_1 and then app_7_1_2.
            name += "_" + std::to_string(tried);
            continue;
        }
        std::error_code failed;
        if (!fs::exists(status) && !fs::create_directory(folder, failed) && failed) {
            const fs::path temporary = platform::temporaryFolder();
            std::cerr << "Couldn't create directory: " << folder << "\nFalling back to: " << temporary
                      << std::endl;
            return temporary;
        }
        return folder;
    }
}

fs::path GetProcessDumpDir(bool enabled) {
    std::lock_guard guard(processDumpDir.lock);
    if (enabled && processDumpDir.path.empty())
        processDumpDir.path = CreateProcessDumpDir();
    return processDumpDir.path;
}
