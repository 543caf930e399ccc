// What the command line of one run asks for. Every folder may read it, only the driver writes it.
#pragma once

#include "assembler/chips/platform.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct SymbolDefinition {
    std::string name;
    std::string value;
};

struct AsmOptions {
    std::vector<std::string> outputFiles;
    std::vector<std::string> inputFiles;
    bool listing = false; // code lines are listed from the first line on
    bool noAnalyzer = false;
    bool optimizeLabels = false; // align labels to 128 bits
    const ChipVersion *chipVersion = nullptr;
    bool printVersion = false;
    bool keepOutput = false;     // write the object although errors were reported
    bool noSlotAllPromo = false; // don't align labels by widening a bundle to the general layout
    bool noSPrefixing = false;   // section names as written, without "S."
    uint32_t codeAlignment = 16; // in bytes: what a branch fetches in a cycle. No switch changes it
    bool noCompressedNOPs = false;
    bool noFinalSlotCompression = false;
    bool debugInfo = false; // line information for the assembly source itself
    bool werrorAsm = false;
    bool werrorAnalyzer = false;
    std::vector<SymbolDefinition> definitions;
    int32_t relocBase = 200; // added to the type numbers of relocations
    bool armTarget = false;
    ElfMachine elfMachine = ElfMachine::Sparc;
    std::optional<int32_t> forceDelaySlots; // 0 to MaximumDelaySlots
    std::optional<int32_t> forceLoadDelay;
    std::vector<std::string> includePaths = {"."};
    bool suggest = false;      // accepted, without effect
    bool singleOutput = false; // "-o", which can name one file only
};
