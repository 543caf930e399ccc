// The directives that are carried out before parsing.
#pragma once

#include <cstdint>
#include <string_view>

enum class PreprocessorDirective : uint8_t {
    Else,
    ElseIf,
    End,
    EndIf,
    EndRepeat,
    Set,
    ExitMacro,
    Include,
    Irp,
    Macro,
    PurgeMacro,
    EndMacro,
    Print,
    Repeat,
    Unset,
    UnsetAll,
    If,
    IfEqual,
    IfGreaterOrEqual,
    IfGreater,
    IfLessOrEqual,
    IfLess,
    IfDefined,
    IfNotDefined,
    IfSameStrings,
    IfOtherStrings,
    Global,
    Local,
    Ignored, // accepted for the sake of other tools' output
    None,    // not a directive of the preprocessor
};

// The directive of exactly that name.
PreprocessorDirective preprocessorDirectiveIndex(std::string_view word);
bool isConditionalDirective(PreprocessorDirective directive);
// The word of a line that begins with a point: what stands before its first blank.
inline std::string_view directiveWord(std::string_view line) {
    return line.substr(0, line.find(' '));
}
