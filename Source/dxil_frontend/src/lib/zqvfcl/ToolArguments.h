// What the tool libraries are told: their command lines and, for the linker, the records of its inputs and
// its output.
#pragma once

#include "zqvfcl64.h"

#include <string>
#include <vector>

struct MemoryChunk {
    const char *data;
    uint64_t size;
};

struct LinkInput {
    const MemoryChunk *inputs; // linked as they are
    uint64_t numInputs;
    const MemoryChunk *group; // archives that are searched together; null if there are none
    uint64_t numGroup;
    const char *script; // ends in a zero that scriptSize doesn't count
    uint64_t scriptSize;
};

struct LinkOutput {
    const char *data;
    uint64_t size;
};

static_assert(sizeof(MemoryChunk) == 16 && sizeof(LinkInput) == 48 && sizeof(LinkOutput) == 16);

// The architecture that the tools know the device by. An unsupported device is reported and gives an empty
// name.
std::string OrvaToolsArch(const VPU_PLATFORM_DESC &platform);

std::vector<std::string> OrvaCompileArguments(const std::string &arch);
std::vector<std::string> OrvaAsmArguments(const std::string &arch);
std::vector<std::string> FirstLinkArguments();
std::vector<std::string> SecondLinkArguments(const std::string &entryName);
