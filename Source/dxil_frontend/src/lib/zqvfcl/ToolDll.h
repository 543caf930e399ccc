// The outside tool libraries. Each is loaded for the length of one pipeline stage and called through two
// entries: one that works, and one that releases everything the library has returned.
#pragma once

#include "platform/library.h"

#include <cstddef>
#include <filesystem>
#include <mutex>
#include <string>

struct LinkInput;
struct LinkOutput;

// 0 is success. Output and log belong to the library until its release entry is called; with a log pointer
// given, the tool prints nothing.
using ToolEntry = int(int argc, const char **argv, const char *input, size_t inputLength, char **output,
                      size_t *outputSize, char **log, size_t *logSize);
using LinkEntry = int(int argc, const char **argv, const LinkInput *input, LinkOutput *output);
// True is success.
using SpreelEntry = bool(const char *input, size_t inputLength, char **output, size_t *outputLength);
using ReleaseEntry = void();

struct Tool {
    const char *name;
    const char *folder; // below the compiler's own
    const char *entryName;
    const char *releaseName;
    // Held from loading the library to unloading it: its release entry frees what it returned to anybody.
    std::mutex lock;
};

extern Tool orvaCompileTool;
extern Tool orvaAsmTool;
extern Tool orvaLLDTool;
extern Tool spreelTool;

// One library of a tool, loaded or not.
struct ToolDll {
    std::filesystem::path fullPath;
    const char *entryName;
    const char *releaseName;
    platform::Library module;
    ReleaseEntry *release = nullptr;

    template <typename Entry>
    Entry *entry() const {
        return module.entry<Entry>(entryName);
    }
};

// The folder that holds the compiler's own library.
const std::filesystem::path &GetCompilerModuleDir();
std::string MakeToolDllName(const std::string &toolName);

// Loads the library and finds both entries. If it can't, it says so on the standard error stream, and nothing
// stays loaded.
bool LoadToolDll(ToolDll &dll);
// Whether the library is gone from the process: somebody else may hold it too.
bool UnloadToolDll(ToolDll &dll);

// A tool that one stage has to itself. Whatever becomes of the stage, the tool's results are released and its
// library is unloaded at the end.
class ToolSession {
public:
    explicit ToolSession(Tool &tool);
    ToolSession(const ToolSession &) = delete;
    ToolSession &operator=(const ToolSession &) = delete;
    ~ToolSession();

    explicit operator bool() const { return isLoaded_; }

    template <typename Entry, typename... Arguments>
    auto call(Arguments... arguments) {
        wasCalled_ = true;
        return dll_.entry<Entry>()(arguments...);
    }

private:
    std::lock_guard<std::mutex> guard_;
    ToolDll dll_;
    bool isLoaded_;
    bool wasCalled_ = false;
};
