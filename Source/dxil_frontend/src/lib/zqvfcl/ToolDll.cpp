/*
 * Loads an outside tool's library for one stage and takes it down again. A ToolSession locks the
 * tool, puts the path together and resolves both entries; its destructor goes the other way,
 * releasing the results before it unloads the library.
 */
#include "zqvfcl/ToolDll.h"

#include <iostream>

Tool orvaCompileTool{"orvaCompile", "QDX_DEPEND/bin", "main", "freeResults", {}};
Tool orvaAsmTool{"orvaAsm", "QDX_DEPEND/bin", "process", "freeResults", {}};
Tool orvaLLDTool{"orvaLLD", "QDX_DEPEND/bin", "process", "freeResults", {}};
Tool spreelTool{"vexladxilspreel", "", "runDxilSpreelPass", "releaseDxilSpreelBuffer", {}};

const std::filesystem::path &GetCompilerModuleDir() {
    return platform::ownFolder();
}

std::string MakeToolDllName(const std::string &toolName) {
    return toolName + "64" + platform::libraryExtension;
}

bool LoadToolDll(ToolDll &dll) {
    dll.module = platform::Library(dll.fullPath);
    if (!dll.module) {
        std::cerr << "Failed to load DLL: " << dll.fullPath.string() << std::endl;
        return false;
    }
    // Only the presence of the entries is tested here, so any function type will do; the working
    // entry gets its real type at the call.
    for (const char *name : {dll.entryName, dll.releaseName})
        if (!dll.module.entry<void()>(name)) {
            std::cerr << "Failed to load DLL entrypoint: " << name << std::endl;
            dll.module = {};
            return false;
        }
    dll.release = dll.module.entry<ReleaseEntry>(dll.releaseName);
    return true;
}

bool UnloadToolDll(ToolDll &dll) {
    dll.release = nullptr;
    dll.module = {};
    return !platform::isLoaded(dll.fullPath);
}

// The members are initialised in the order of their declaration, so the lock is held before the
// library is loaded.
ToolSession::ToolSession(Tool &tool)
    : guard_(tool.lock), dll_{GetCompilerModuleDir() / tool.folder / MakeToolDllName(tool.name),
                              tool.entryName,
                              tool.releaseName,
                              {}},
      isLoaded_(LoadToolDll(dll_)) {}

ToolSession::~ToolSession() {
    if (!isLoaded_)
        return;
    // A call that failed counts too, since the flag is set before the tool runs. The release entry
    // lies in the library, so it has to run before the unloading; the lock, as the first member,
    // goes last.
    if (wasCalled_)
        dll_.release();
    UnloadToolDll(dll_);
}
