// What the compiler can be built to do otherwise. Nothing parses a command line for it: every option keeps
// its default for the life of the process, except where a test sets one, and `enableSpreel`.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

namespace PlexJit {

struct CompilerOptions {
    // Linking and the outside compiler.
    bool simCompile = false;                      // load addresses of the simulator
    std::string orvaBisectLimit;                  // -opt-bisect-limit
    bool disableOrvaCompileUnroll = false;        // leaves -funroll-loops and -unroll-allow-partial out
    bool disableOrvaCompileStashRetrieve = false; // leaves -vexla-stash-retrieve out
    bool mstackOverflowInstrumentation = false;   // i18 == -3 on overflow
    bool mstackUsageInstrumentation = false;
    std::vector<std::string> orvaCompileExtra;
    std::string optLevel = "-O3";
    bool disableVerify = false;

    // Lowering and kernel shaping.
    bool addDebugInfo = false;
    bool alignToByte = false; // needs compileX86
    bool disableDispatchLoop = false;
    bool disableHoistAllocas = false;
    bool forceNoCache = false;                  // sets bit 30 of payload addresses
    std::vector<uint32_t> forceThreadGroupDims; // used when it holds exactly three
    bool gpuOobBehavior = true;                 // reads out of bounds give 0, writes are ignored
    bool inlineContFns = true;
    uint32_t shaderStackSize = 8192;
    bool testDivLoopTransform = false;
    bool useSplitBarriers = false;
    bool disableFuseContinuations = false;
    bool shaderDumpEnable = false;
    bool compileX86 = false;

    // The whole-function vectoriser. The first width it can't use clears this for the rest of the process, in
    // the middle of some compile: read it once at a compile's start, and from then on that compile's own
    // copy.
    std::atomic<bool> enableSpreel = true;
    bool noinlineSpreelIntrins = false;
    bool spreelEarlyInliner = false;
    bool printSpreelAnalysis = false;
    std::vector<std::string> forceSpreelGlobsInline;
    std::vector<std::string> forceSpreelGlobsNoinline;
};

extern CompilerOptions compilerOptions;

} // namespace PlexJit
