/*
 * Tells which action a directive's word stands for, through a table built at compile time. Several
 * spellings share one value, so the code that acts on it can't tell them apart, and an unlisted
 * word gives None. The conditional directives are singled out because they must be heeded even
 * where lines are skipped.
 */
#include "assembler/preprocessor/preprocessor_directives.h"

#include "assembler/text/name_table.h"

namespace {

using enum PreprocessorDirective;

// 41 is the number of rows and changes with them.
constexpr NameTable<PreprocessorDirective, 41> directives({
    {".else", Else},
    {".elseif", ElseIf},
    {".end", End},
    {".endif", EndIf},
    {".endr", EndRepeat},
    {".equ", Set},
    {".equiv", Set}, // .set refuses a name that is defined already, and this is all that sets it apart
    {".exitm", ExitMacro},
    {".ifnes", IfOtherStrings},
    {".include", Include},
    {".irp", Irp},
    {".line", Ignored},
    {".ln", Ignored},
    {".macro", Macro},
    {".purgem", PurgeMacro},
    {".endm", EndMacro},
    {".print", Print},
    {".rept", Repeat},
    {".repeat", Repeat},
    {".set", Set},
    {".unset", Unset},
    {".unsetall", UnsetAll},
    {".hidden", Ignored}, // objects are linked statically, where every visibility means the same
    {".if", If},
    {".ifdef", IfDefined},
    {".ifc", IfSameStrings},
    {".ifeq", IfEqual},
    {".ifeqs", IfSameStrings},
    {".ifge", IfGreaterOrEqual},
    {".ifgt", IfGreater},
    {".ifle", IfLessOrEqual},
    {".iflt", IfLess},
    {".ifnc", IfOtherStrings},
    {".ifndef", IfNotDefined},
    {".ifnotdef", IfNotDefined},
    {".ifne", If},
    {".region", Ignored},
    {".endregion", Ignored},
    {".global", Global},
    {".globl", Global},
    {".local", Local},
});

} // namespace

// The word has to come with its point and without operands, as directiveWord cuts it.
PreprocessorDirective preprocessorDirectiveIndex(std::string_view word) {
    const auto *found = directives.find(word);
    return found ? found->value : None;
}

// A new conditional directive belongs here as well as in the table, or processLine would drop it
// in a branch left out and lose count of the levels.
bool isConditionalDirective(PreprocessorDirective directive) {
    switch (directive) {
    case Else:
    case ElseIf:
    case EndIf:
    case If:
    case IfEqual:
    case IfGreaterOrEqual:
    case IfGreater:
    case IfLessOrEqual:
    case IfLess:
    case IfDefined:
    case IfNotDefined:
    case IfSameStrings:
    case IfOtherStrings:
        return true;
    default:
        return false;
    }
}
