// Where the dumps of whole shaders go.

#include "dxil_common/DumpDirectories.h"
#include "platform/process.h"

#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

// The folders are chosen once in a process, so all tests share a temporary folder.
struct DumpDirectories : testing::Test {
    static void SetUpTestSuite() {
        // Has to run before the first getter, as the folders chosen then stay. mkdtemp writes the
        // final name over the X's, so it needs a string it may change.
        std::string name = (platform::temporaryFolder() / "dumps-XXXXXX").string();
        temporary = mkdtemp(name.data());
        setenv("TMPDIR", temporary.c_str(), 1);
    }
    static void TearDownTestSuite() { fs::remove_all(temporary); }

    static inline fs::path temporary;
    const std::string process = platform::programName() + "_" + std::to_string(platform::processId());
};

TEST_F(DumpDirectories, AppearOnlyWhenDumpingIsEnabled) {
    // Must be the first test to ask: once the folder is made, even false returns it.
    EXPECT_EQ(GetProcessDumpDir(false), fs::path());
    EXPECT_TRUE(fs::is_empty(temporary));
    const fs::path made = GetProcessDumpDir(true);
    EXPECT_EQ(made, temporary / "VPU" / process);
    EXPECT_TRUE(fs::is_directory(made));
    EXPECT_EQ(GetProcessDumpDir(false), made);
}

TEST_F(DumpDirectories, AvoidFoldersThatAreTaken) {
    // Each try appends to the last name: with the plain name and _1 taken, _1_2 is next, not _2.
    fs::create_directories(temporary / "VPU" / process);
    fs::create_directory(temporary / "VPU" / (process + "_1"));
    EXPECT_EQ(CreateProcessDumpDir(), temporary / "VPU" / (process + "_1_2"));
    // A file of the name is taken as it is.
    std::ofstream(temporary / "VPU" / (process + "_1_2_3"));
    EXPECT_EQ(CreateProcessDumpDir(), temporary / "VPU" / (process + "_1_2_3"));
    EXPECT_TRUE(fs::is_regular_file(temporary / "VPU" / (process + "_1_2_3")));
}

TEST_F(DumpDirectories, FallBackToTheTemporaryFolder) {
    const fs::path vpu = GetVpuTempDir();
    // With the parent gone, the process folder can't be made.
    fs::remove_all(vpu);
    testing::internal::CaptureStderr();
    EXPECT_EQ(CreateProcessDumpDir(), temporary);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Couldn't create directory: \"" + (vpu / process).string() + "\"\nFalling back to: \"" +
                  temporary.string() + "\"\n");
    // Braces, as parentheses would declare a variable named vpu. The empty file left there keeps a
    // folder of that name from being made.
    std::ofstream{vpu};
    EXPECT_EQ(CreateVpuTempDir(), temporary);
}

} // namespace
