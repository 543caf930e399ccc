// A folder for the files of one test, gone with it. No other run of the tests has the same.
#pragma once

#include "platform/process.h"

#include <filesystem>
#include <string>

class TestFolder {
public:
    TestFolder()
        : path(platform::temporaryFolder() / ("assembler_tests." + std::to_string(platform::processId()))) {
        std::filesystem::create_directories(path);
    }
    ~TestFolder() { std::filesystem::remove_all(path); }
    TestFolder(const TestFolder &) = delete;
    TestFolder &operator=(const TestFolder &) = delete;

    const std::filesystem::path path;
};
