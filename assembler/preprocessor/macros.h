// Macros: templates of lines, filled in with the arguments of a call.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/text/source_line.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

class Preprocessor;

struct MacroParameter {
    std::string_view name;
    std::string_view defaultValue;
};

// A piece of a body line.
struct MacroBodyLineEl {
    enum Kind : uint8_t { Text, Parameter, ExpansionCount };

    Kind kind = Text;
    uint32_t parameter = 0;
    std::string_view text;
};

using MacroBodyLine = std::vector<MacroBodyLineEl>;

struct MacroDefinition {
    std::vector<MacroParameter> parameters;
    std::vector<MacroBodyLine> body;
    uint64_t partCount = 0; // parameters and elements of body lines, which every call goes through
};

class MacroProcessor {
public:
    MacroProcessor(Log::LogContext &log, Preprocessor &preprocessor)
        : log_(log), preprocessor_(preprocessor) {}

    bool hasDefinitions() const { return !definitions_.empty(); }
    bool isMacroName(std::string_view text) const { return definitions_.contains(text); }
    bool isMacroCall(const SourceLine &line) const;

    // These take the directive or the call, which has left the source already.
    void defineMacro(const SourceLine &line);
    void purgeMacro(const SourceLine &line);
    void expandCall(const SourceLine &line);

private:
    // The first parameter of each name.
    using ParameterIndex = std::unordered_map<std::string_view, uint32_t>;

    // Takes the lines up to .endm; nothing if they are no body.
    std::optional<std::vector<std::string_view>> takeBody(const SourceLine &line);
    bool checkName(std::string_view name, const SourceLine &line);
    static std::vector<MacroParameter> parseParameters(std::string_view text);
    static MacroBodyLine compileBodyLine(std::string_view text, const ParameterIndex &parameters);
    std::optional<std::vector<std::string_view>> parseArguments(const MacroDefinition &macro,
                                                                const SourceLine &line);
    void insertExpansion(const MacroDefinition &macro, const std::vector<std::string_view> &arguments,
                         const SourceLine &line);

    Log::LogContext &log_;
    Preprocessor &preprocessor_;
    uint32_t expansionCount_ = 0;
    std::unordered_map<std::string_view, MacroDefinition> definitions_;
};
