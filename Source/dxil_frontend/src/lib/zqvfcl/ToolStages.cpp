// The pipeline's stages that outside tools do: compiler, assembler and linker.

#include "zqvfcl/ToolPipeline.h"

#include "zqvfcl/LinkerScripts.h"
#include "zqvfcl/ToolArguments.h"
#include "zqvfcl/ToolDll.h"

#include <iostream>
#include <memory>

#include <llvm/Support/MemoryBuffer.h>

namespace {

using FileBuffer = std::unique_ptr<llvm::MemoryBuffer>;

// These go to the linker as the group; the two below are plain inputs that follow the shader's own
// object.
constexpr const char *groupArchives[] = {"kvlibcrt_mini.a", "kvlibc_lite.a", "kvlibc_lite_ext.a", "kvlibm.a",
                                         "kvlibcrt.a"};
constexpr const char *inputArchives[] = {"kvlibcxx.a", "kvlibVecUtils.a"};

// The pointers lead into the strings of the arguments, which must stay unchanged until the tool
// returns. No null pointer is added at the end: the tools are given the count.
std::vector<const char *> asArgv(const std::vector<std::string> &arguments) {
    std::vector<const char *> argv;
    for (const std::string &argument : arguments)
        argv.push_back(argument.c_str());
    return argv;
}

// Serves the compiler and the assembler, which share one entry type. The linker has another, as it
// takes many inputs and a script.
bool runTool(Tool &tool, const std::vector<std::string> &arguments, llvm::StringRef input,
             StageOutput &output) {
    ToolSession session(tool);
    if (!session)
        return false;
    std::vector<const char *> argv = asArgv(arguments);
    char *bytes = nullptr;
    size_t size = 0;
    // Asked for so that the tool doesn't print it.
    char *log = nullptr;
    size_t logSize = 0;
    if (session.call<ToolEntry>(static_cast<int>(argv.size()), argv.data(), input.data(), input.size(),
                                &bytes, &size, &log, &logSize) != 0)
        return false;
    // Copied while the session lives, because its destructor has the library release these bytes.
    // They are appended, so the caller has to bring an empty output.
    output.append(bytes, bytes + size);
    return true;
}

// Takes an open session instead of a tool, so that a stage can find out whether the linker loads
// before it reads archives.
bool runLinker(ToolSession &session, const std::vector<std::string> &arguments,
               const std::vector<MemoryChunk> &inputs, const std::vector<MemoryChunk> &group,
               const std::string &script, StageOutput &output) {
    std::vector<const char *> argv = asArgv(arguments);
    // The record owns nothing and points into the caller's lists and script. An empty group has to
    // be given as null, which data() of an empty vector doesn't promise.
    const LinkInput input{inputs.data(), inputs.size(),  group.empty() ? nullptr : group.data(),
                          group.size(),  script.c_str(), script.size()};
    LinkOutput linked{};
    if (session.call<LinkEntry>(static_cast<int>(argv.size()), argv.data(), &input, &linked) != 0) {
        std::cerr << "Error returned from orvaLLD" << std::endl;
        return false;
    }
    output.append(linked.data, linked.data + linked.size);
    return true;
}

bool LoadFileBuffer(const std::string &path, FileBuffer &buffer) {
    // The flags ask for binary contents without an added zero, and mark the file as volatile,
    // which makes LLVM read it into memory instead of mapping it.
    llvm::ErrorOr<FileBuffer> file = llvm::MemoryBuffer::getFile(path, false, false, true);
    if (!file)
        return false;
    buffer = std::move(*file);
    return true;
}

// Reads the runtime archives of those names, and adds each to the chunks. The files keep the bytes.
bool loadArchives(llvm::ArrayRef<const char *> names, std::vector<FileBuffer> &files,
                  std::vector<MemoryChunk> &chunks) {
    const std::filesystem::path folder = GetCompilerModuleDir() / "QDX_DEPEND/lib";
    for (const char *name : names) {
        // When the vector grows, it moves the owning pointers but not the buffers, so chunks added
        // earlier stay valid. After a failure the lists are left partly filled, and the callers
        // give up.
        FileBuffer &file = files.emplace_back();
        if (!LoadFileBuffer((folder / name).string(), file))
            return false;
        chunks.push_back({file->getBufferStart(), file->getBufferSize()});
    }
    return true;
}

} // namespace

bool RunOrvaCompileStage(PipelineStage &stage, StageOutput &output) {
    return runTool(orvaCompileTool, OrvaCompileArguments(stage.arch), stage.input, output);
}

bool RunOrvaAsmStage(PipelineStage &stage, StageOutput &output) {
    return runTool(orvaAsmTool, OrvaAsmArguments(stage.arch), stage.input, output);
}

bool RunFirstLinkStage(PipelineStage &stage, StageOutput &output) {
    ToolSession session(orvaLLDTool);
    if (!session)
        return false;
    // Holds the bytes of both sets of archives. The chunks merely point to them, so it has to live
    // until the linker has returned.
    std::vector<FileBuffer> files;
    std::vector<MemoryChunk> group;
    if (!loadArchives(groupArchives, files, group)) {
        std::cerr << "Failed to load grouped libs" << std::endl;
        return false;
    }
    // The shader's object comes first, and the two archives are added behind it: three inputs,
    // beside a group of five.
    std::vector<MemoryChunk> inputs = {{stage.input.data(), stage.input.size()}};
    if (!loadArchives(inputArchives, files, inputs)) {
        std::cerr << "Failed to load ungrouped objects" << std::endl;
        return false;
    }
    return runLinker(session, FirstLinkArguments(), inputs, group, FirstLinkerScript(), output);
}

bool RunSecondLinkStage(PipelineStage &stage, StageOutput &output, const std::string &entryName) {
    ToolSession session(orvaLLDTool);
    if (!session)
        return false;
    // The archives went in with the first link, so the group is empty here. The temporary lists
    // last until the call is over, which is as long as the linker needs them.
    return runLinker(session, SecondLinkArguments(entryName), {{stage.input.data(), stage.input.size()}}, {},
                     FillSecondLinkerScript(stage.platform.productFamily), output);
}
