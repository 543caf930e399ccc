// Settings that come from environment variables of the same names. They are read once, while the library
// loads.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace PlexJit {

struct Knobs {
    bool KNOB_ENABLE_ASSERT_DIALOGS = true;
    bool KNOB_DUMP_SHADER_IR = false;
    uint32_t KNOB_MAX_SPILL_OPT_COST = 10;
    std::string KNOB_JIT_CACHE_DIR;
};

extern Knobs GlobalKnobs;

void InitGlobalKnobs(Knobs &knobs);

// A text that isn't understood leaves the value as it is: so do the words true, yes and off.
void ParseKnobBool(const char *text, bool &value);
uint32_t ParseKnobNumber(const char *text, uint32_t defaultValue);
std::string ReadKnobString(const char *name, std::string defaultText);
// Replaces ${NAME} everywhere, then %NAME%, by the variable's value; references in a value count too.
void ExpandKnobEnvVars(std::string &text);

// Creates the folder and its parents. 0 if it did; an error code if it couldn't or the folder was there.
uint32_t CreateDirectoryPath(const std::filesystem::path &path);

} // namespace PlexJit
