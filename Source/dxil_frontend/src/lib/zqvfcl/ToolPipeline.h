// From the bitcode of one shader to the ELF image of its kernel: seven stages, each of which reads in memory
// what the one before it wrote. Three work on the module inside this library, four call the outside tools.
#pragma once

#include "zqvfcl64.h"

#include <string>

#include <llvm/ADT/SmallVector.h>
#include <llvm/ADT/StringRef.h>

using StageOutput = llvm::SmallVector<char, 1024>;

struct PipelineStage {
    std::string dumpBase; // names the module in dumps
    VPU_PLATFORM_DESC platform;
    std::string arch; // the platform's name among the tools
    bool spreel;      // whether this compile vectorises
    llvm::StringRef input;
    uint64_t dumpNumber = 0; // stands in the names of the dumps; the same for every compile
};

struct PipelineOutput {
    StageOutput image;
    uint32_t dynDataSize;
    uint32_t dynTextOffset;
    uint32_t dynDataOffset;
    uint32_t stackSize;
};

// False if the shader can't be compiled. May throw std::exception for the same reason.
bool RunToolPipeline(const VPU_PLATFORM_DESC &platform, const std::string &dumpBase, llvm::StringRef input,
                     RootSignatureOut *rootSignature, PipelineOutput &out);

// The stages in their order. Each returns false, or throws std::exception, if it fails; then its output is
// void.
bool RunPrepareStage(PipelineStage &stage, StageOutput &output);
bool RunSpreelStage(PipelineStage &stage, StageOutput &output);
// Gives the name of the kernel's entry function.
bool RunLowerStage(PipelineStage &stage, StageOutput &output, RootSignatureOut *rootSignature,
                   std::string &entryName);
bool RunOrvaCompileStage(PipelineStage &stage, StageOutput &output);
bool RunOrvaAsmStage(PipelineStage &stage, StageOutput &output);
bool RunFirstLinkStage(PipelineStage &stage, StageOutput &output);
bool RunSecondLinkStage(PipelineStage &stage, StageOutput &output, const std::string &entryName);
