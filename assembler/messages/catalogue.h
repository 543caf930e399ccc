// Every message of the assembler: log.report(Log::NAME(location, values...)). A name that its texts or
// callers spell in an odd way keeps that spelling: tools match these lines.
#pragma once

#include "assembler/messages/message.h"

namespace Log {

using Text = std::string_view;

// Builds an error without a location. Values lists the types that the format's placeholders take,
// in their order; it can't be deduced from the text, so error<Text>("File <%s> not found") names
// it, while a text without placeholders leaves the pack empty. An entry is called with those
// values, as in ERR_FILE_CANNOT_BE_OPENED(input), and the result goes to log.report.
template <typename... Values>
constexpr Message<Values...> error(std::string_view format) {
    return {{Severity::Error, format}};
}
// The same for a mistake on a source line: the type is LocatedMessage, so a caller gives the
// location before the values. Changing an entry from one builder to the other therefore changes
// all its callers.
template <typename... Values>
constexpr LocatedMessage<Values...> fileError(std::string_view format) {
    return {{Severity::Error, format}};
}
// Takes the number first but stores it behind the text, where the other severities leave the field
// at its default. The number is what lets a switch name the warning.
template <typename... Values>
constexpr Message<Values...> warning(int number, std::string_view format) {
    return {{Severity::Warning, format, number}};
}
template <typename... Values>
constexpr LocatedMessage<Values...> fileWarning(int number, std::string_view format) {
    return {{Severity::Warning, format, number}};
}
template <typename... Values>
constexpr Message<Values...> info(std::string_view format) {
    return {{Severity::Info, format}};
}
template <typename... Values>
constexpr LocatedMessage<Values...> fileInfo(std::string_view format) {
    return {{Severity::Info, format}};
}
template <typename... Values>
constexpr Message<Values...> note(std::string_view format) {
    return {{Severity::Note, format}};
}
template <typename... Values>
constexpr Message<Values...> raw(std::string_view format) {
    return {{Severity::Raw, format}};
}

// Works on a copy and returns it with the same type, so it can wrap a builder within one constant:
// severity, number, text and value types stay, and only the flag changes.
template <typename Message>
constexpr Message hidden(Message message) {
    message.hidden = true;
    return message;
}
// Goes round errors whose value is free text at the end of the line, such as an exception's what()
// in ERR_ANALYZER_ERROR. Like hidden, it changes one flag and leaves the type alone.
template <typename Message>
constexpr Message trimmed(Message message) {
    message.trimmed = true;
    return message;
}

// Warnings. The number is what the warning switches and .nowarn name. A new one goes to the end, with the
// next.
inline constexpr auto WARN_SECTION_ATTRIBUTE = fileWarning(6, "Section attribute already specified");
inline constexpr auto WARN_BIG_INSTRUCTION_AFTER_LABEL =
    hidden(fileWarning<int32_t>(9, "Target instruction might generate a stall (> 128 bits): %d."));
inline constexpr auto WARN_UNALIGNED_LABEL =
    hidden(fileWarning<int32_t>(10, "Unaligned target instruction might generate a stall (> 128 bits): %d."));
inline constexpr auto WARN_DELAYSLOT_CYCLE_INSTR_AVG =
    hidden(fileWarning<int32_t>(12, "Average instruction block might generate a stall (>128 bits): %d."));
// Only a warning, as there is a fallback to go on with, and the text names it.
// ERR_INVALID_LINKONCE_TYPE is the error for the same directive.
inline constexpr auto WARN_UNSUPPORTED_LINKONCE_TYPE =
    fileWarning(15, "Unsupported .linkonce type. Using default value ('discard')");
inline constexpr auto WARN_NOWARN_NO_EFFECT = fileWarning(20, ".NOWARNEND has no effect");
// A warning and no error, so by itself it doesn't hold the object back, unless -Werror=asm counts
// it as an error.
inline constexpr auto WARN_UNSUPPORTED_KALMIRA2_1_INSTR =
    fileWarning<Text>(22, "Instruction %s is not supported on kt7310");
// 26, 27 and 28 cover three directives that need a .cfi_startproc before them; 29 is the opposite
// case, a start that is never closed.
inline constexpr auto WARN_INVALID_CFI_DEF_CFA_OFFSET =
    fileWarning(26, "Invalid .cfi_def_cfa_offset without .cfi_startproc");
inline constexpr auto WARN_INVALID_CFI_ENDPROC =
    fileWarning(27, "Invalid .cfi_endproc without .cfi_startproc");
inline constexpr auto WARN_INVALID_CFI_OFFSET = fileWarning(28, "Invalid .cfi_offset without .cfi_startproc");
// Two entries share number 29 and the text, because the type fixes whether a caller has a location
// to give. One number means that one switch covers both. A change of the text has to be made in
// both.
inline constexpr auto WARN_MISSING_CFI_ENDPROC = warning(29, "Missing .cfi_endproc");
inline constexpr auto WARN_MISSING_CFI_ENDPROC_FILEWARNING = fileWarning(29, "Missing .cfi_endproc");
inline constexpr auto WARN_DEPRECATED_DIRECTIVE = fileWarning<Text>(30, "Deprecated directive %s");
inline constexpr auto WARN_END_IN_INCLUDED_FILE =
    warning<Text, uint32_t>(32, ".END found in included file %s at line %d");
inline constexpr auto WARN_INVALID_LINE_NO = fileWarning(33, "Invalid line number in .loc directive");
inline constexpr auto WARN_INVALID_COLUMN_NO = fileWarning(34, "Invalid line column in .loc directive");
inline constexpr auto WARN_ANALYZER_INVALID_INSTRUCTION =
    fileWarning<Text>(35, "Implementation limitation: instruction %s not configured in analyzer table");
inline constexpr auto WARN_INSTRUCTION_MAY_BE_CONFLICTING =
    hidden(fileWarning<Text, Text>(38, "Instruction %s may be conflicting: %s"));
// Arguments come from no source line, so these are unlocated, unlike WARN_DEPRECATED_DIRECTIVE.
// Number 42 below is the form for arguments that have a replacement: old spelling first, new one
// second.
inline constexpr auto WARN_DEPRECATED_CMD_LINE_ARGUMENT =
    warning<Text>(39, "Deprecated command line argument %s");
inline constexpr auto WARN_SIDE_EFFECTS_AFTER_DELAYSLOTS = hidden(
    fileWarning<uint32_t>(40, "There are side effects after delay slots, remaining latency cycles: %d"));
inline constexpr auto WARN_UNUSED_ALIAS = fileWarning<Text>(41, "Unused \"%s\"");
inline constexpr auto WARN_DEPRECATED_WITH_SUGGESTION_CMD_LINE_ARGUMENT =
    warning<Text, Text>(42, "Deprecated command line argument '%s'. Use '%s' instead.");
// Both values are Text, so the compiler can't tell if a caller swaps them. What has no effect
// comes first, the operation that doesn't exist second.
inline constexpr auto WARN_INVALID_SWIZZLE_COMBO =
    fileWarning<Text, Text>(43, "%s has no effect in pipe. There is no %s operation with VRF input");
inline constexpr auto WARN_TYPE_MISMATCH = fileWarning<Text, Text>(44, "Type mismatch from '%s' to '%s'");
inline constexpr auto WARN_CONVERSION_WITH_POSSIBLE_LOSS_OF_DATA =
    fileWarning<Text, Text>(45, "Conversion from '%s' to '%s', possible loss of data");
// 46 is the highest number in use, so the next new warning takes 47. Gaps such as 7, 8 or 11 stay
// open.
inline constexpr auto WARN_DEPRECATED_PREDEFINED_SYMBOL =
    warning<Text>(46, "Deprecated predefined symbol\"%s\"");

// Command line and run
inline constexpr auto ERR_DUPLICATE_SWITCH_LIST = error("Duplicate -list command line switch");
inline constexpr auto ERR_DUPLICATE_SWITCH_KEEP_OUTPUT = error("Duplicate -keepOutput command line switch");
inline constexpr auto ERR_DUPLICATE_SWITCH_NO_SLOTALL_PROMO =
    error("Duplicate -noSlotAllPromo command line switch");
inline constexpr auto ERR_DUPLICATE_SWITCH_NO_S_PREFIXING =
    error("Duplicate -noSPrefixing command line switch");
inline constexpr auto ERR_DUPLICATE_SWITCH_NO_COMPRESSED_NOP =
    error("Duplicate -noCompressedNOPs command line switch");
inline constexpr auto ERR_DUPLICATE_SWITCH_NO_FINAL_COMPRESSED =
    error("Duplicate -noFinalSlotCompression command line switch");
inline constexpr auto ERR_DUPLICATE_SWITCH_DBG_ASMLINES = error("Duplicate -g command line switch");
inline constexpr auto ERR_SWITCH_L_TWICE = error("-L switch specified twice in the command line");
// The texts of this kind show the expected form and not what was typed, so they take no value.
// ERR_INVALID_COMMAND_LINE_SPECIFIED does quote the argument, because there is no known switch
// whose form could be shown.
inline constexpr auto ERR_INVALID_MAX_WARNINGS =
    error("Invalid value of warning level. Format: -showWarnings:<number>");
inline constexpr auto ERR_INVALID_FORMAT_SWITCH_D =
    error("Invalid symbol specifier. Format: -D<symbolName>[=<symbolValue>]");
inline constexpr auto ERR_INVALID_INCLUDE_PATH = error("Invalid include path specifier. Format: -i:[folder]");
inline constexpr auto ERR_INVALID_OUTPUT_FILE_OR_PATH =
    error("Invalid output file/path specifier. Format: -o:[folder|file]");
inline constexpr auto ERR_INVALID_OUTPUT_WITH_MULTIPLE_FILES =
    error("Cannot specify -o when generating multiple output files");
inline constexpr auto ERR_INVALID_COMMAND_LINE_SPECIFIED =
    error<Text>("Invalid command line specifier: %s. Please see help for available switches.");
inline constexpr auto ERR_INVALID_CHIP_VERSION = error("Invalid chip version specifier.\n");
// warnNumber is one of the numbers above: -nowarn:41 names WARN_UNUSED_ALIAS.
inline constexpr auto ERR_INVALID_NOWARN_PARAMETER =
    error("Invalid -nowarn argument. Format: -nowarn[:{low|warnNumber}].");
inline constexpr auto ERR_INVALID_W_PARAMETER = error("Invalid -W argument. Format: -Wxxxx.");
inline constexpr auto ERR_INVALID_Wno_PARAMETER = error("Invalid -Wno- argument. Format: -Wno-xxxx.");
inline constexpr auto ERR_INVALID_FORCEDELAYSLOTS_PARAMETER =
    error("Invalid -forceDelaySlot switch. Format: -forceDelaySlots:<delaySlots>.");
inline constexpr auto ERR_INVALID_FORCELOADDELAY_PARAMETER =
    error("Invalid -forceLoadDelay switch. Format: -forceLoadDelay:<loadDelay>.");
inline constexpr auto ERR_INVALID_WERROR_SWITCH = error("Invalid -Werror switch");
inline constexpr auto ERR_INVALID_ARCH_SWITCH = error("Invalid --arch switch");
inline constexpr auto ERR_INVALID_RELOCBASE_ARGUMNET = error<Text>("Invalid parameter \"%s\" for -relocBase");
inline constexpr auto ERR_NO_FILE_TO_ASSEMBLE = error("Please specify at least one file to assemble.");
// Three inputs with two outputs end here, and so does a single output in memory mode, where there
// are no inputs. Without any -o the check is passed, as each path then follows from its input.
inline constexpr auto ERR_SWITCH_O =
    error("For each input file, it must be specified an output file using switch -o");
inline constexpr auto ERR_FILE_CANNOT_BE_OPENED = error<Text>("File <%s> does not exist or cannot be opened");
// Also covers a path that OutputFiles protects, such as an input or an included file: there the
// file exists and is left as it is.
inline constexpr auto ERR_FILE_CANNOT_CREATE = error<Text>("Cannot create the <%s> file");
inline constexpr auto ERR_UNDEFINED_IOBUFFER = error("InputBuffer and OutputBuffer must be used together");
inline constexpr auto ERR_InMemoryWithInputFiles =
    error("Defining input/output files when defining a input/out[ut buffer is not supported");
inline constexpr auto ERR_ANALYZER_ERROR = trimmed(error<Text>("Analyzer fail: %s"));
// Passes a finished text as a value instead of as the format, so a percent sign in an exception's
// message isn't taken for a placeholder. ERR_FILEERR_GENERAL_STRING does the same with a location.
inline constexpr auto ERR_GENERAL_STRING = error<Text>("%s");

// Source input
inline constexpr auto ERR_FILE_NOT_FOUND = error<Text>("File <%s> not found");
inline constexpr auto ERR_MULTILINE_COMMENT_UNENDED =
    error("The ending of the multiline comment was not found.");
// The character goes in as a number and comes out as at least two hexadecimal digits: 233 reads
// 0xE9. The next entry does the same for characters that don't print, where 7 reads 0x07 with its
// leading zero.
inline constexpr auto ERR_INVALID_NONASCII =
    fileError<uint32_t>("Non-ascii character found outside of comment/string (code: 0x%02X)");
inline constexpr auto ERR_INVALID_NONPRINT =
    fileError<uint32_t>("Non-print character found outside of comment/string (code: 0x%02X)");

// Object file
inline constexpr auto ERR_DUPLICATE_SYMBOL_DEFINITION = fileError<Text>("Duplicate symbol definition: %s");
inline constexpr auto ERR_UNDEFINED_LOCAL_SYMBOL = error<Text>("Local symbol %s not defined");
// ELF32 keeps the section count in a 16-bit header field, so a source can't open sections without
// end. The count comes first, then the file.
inline constexpr auto ERR_TOO_MANY_SECTIONS =
    error<uint64_t, Text>("Maximum number of sections reached for the ELF32 format. %d found in file %s");

// Preprocessor directives, inclusion and repetition
inline constexpr auto ERR_INVALID_PREPREOCESSOR_DIRECTIVE = fileError("Invalid preprocessor directive");
inline constexpr auto ERR_INVALID_INCLUDE_FILE_NAME =
    fileError("Invalid syntax for .include - missing name file");
inline constexpr auto ERR_INVALID_INCLUDE_QUOTES =
    fileError("Invalid syntax for.include - Quotes not closed.");
// Same text as ERR_FILE_NOT_FOUND, but located, so that a failed inclusion leads back to the line
// that asked for it. If the text changes, both have to.
inline constexpr auto ERR_FILEERR_FILE_NOT_FOUND = fileError<Text>("File <%s> not found");
inline constexpr auto ERR_INVALID_REPEAT_SPECIFIER = fileError("Invalid repeat specifier");
inline constexpr auto ERR_INVALID_SYNTAX_SYMBOL = fileError("Invalid syntax. Please specify a symbol");
inline constexpr auto ERR_INVALID_SYNTAX_VALUE_SYMBOL =
    fileError("Invalid syntax. Please specify value's symbol");
inline constexpr auto ERR_NO_ENDR_FOR_IRP = fileError(".irp must end with .endr");
inline constexpr auto ERR_NO_ENDR_FOR_REPEAT = fileError(".rept / .repeat must end with .endr");
inline constexpr auto ERR_UNEXPECTED_ENDR = fileError("Unexpected .endr directive");

// Conditionals
inline constexpr auto ERR_INVALID_ELSE_SYNTAX = fileError("Invalid .else syntax");
inline constexpr auto ERR_INVALID_ENDIF_SYNTAX = fileError("Invalid .endif syntax");
inline constexpr auto ERR_INVALID_IFC_SYNTAX = fileError("Invalid .ifc/.ifeqs syntax");
inline constexpr auto ERR_INVALID_IFNC_SYNTAX = fileError("Invalid .ifnc/.ifnes syntax");
inline constexpr auto ERR_INVALID_IFDEF_SYNTAX = fileError("Invalid .ifdef syntax. Please specify a symbol");
inline constexpr auto ERR_INVALID_IFNDEF_SYNTAX =
    fileError("Invalid .ifndef/.ifnotdef syntax. Please specify a symbol");
inline constexpr auto ERR_INVALID_STRING = fileError("Strings must be enclosed by double quotes");
inline constexpr auto ERR_INVALID_SYMBOL = fileError("Invalid symbol - starts with a number");
// Four texts keep the wrong orders apart: an .else or an .elseif with no open conditional, a
// second .else, and an .elseif behind the .else. The sequence .if, .else, .elseif is a case for
// ERR_ELSEIF_AFTER_ELSE.
inline constexpr auto ERR_NO_MATCH_ELSE = fileError("No match for .else directive");
inline constexpr auto ERR_NO_MATCH_ELSEIF = fileError("No match for .elseif directive");
inline constexpr auto ERR_DUPLICATED_ELSE = fileError("duplicate .else directive");
inline constexpr auto ERR_ELSEIF_AFTER_ELSE = fileError("\".elseif\" after \".else\"");
inline constexpr auto ERR_TOO_MANY_ENDIF = fileError("Too many .endif s");
// An open conditional shows only at the end of the file, where no line is to blame, so this entry
// names just the file. ERR_UNTERMINATED_CONDITIONAL points to the line where it began. Both have
// the severity of an error.
inline constexpr auto ERR_EOF_INSIDE_CONDITIONAL =
    error<Text>("End of file inside conditional. in file <%s>");
inline constexpr auto ERR_UNTERMINATED_CONDITIONAL =
    fileError("Here is the start of the unterminated conditional");

// Macros
inline constexpr auto ERR_EOF_INSIDE_MACRO = fileError("EOF inside a macro definition");
inline constexpr auto ERR_NO_NESTED_MACRO = fileError("Nested macros not allowed");
inline constexpr auto ERR_MACRO_NAME_EMPTY = fileError("Macro name is empty");
inline constexpr auto ERR_DUPLICATE_MACRO_NAME = fileError<Text>("Duplicate or invalid msacro name(%s)");
inline constexpr auto ERR_INVALID_MACRO_NAME = fileError<Text>("Invalid macro name(%s)");
inline constexpr auto ERR_INVALID_PURGEM_SYNTAX = fileError("Invalid .purgem syntax");
inline constexpr auto ERR_MACRO_NOT_DEFINED = fileError<Text>("Macro %s not defined");
inline constexpr auto ERR_UNEXPECTED_ENDM = fileError("Unexpected .endm directive");
inline constexpr auto ERR_UNEXPECTED_EXITM = fileError("Unexpected .exitm directive");
// The number is how many the macro expects, not how many were given: 3 and "copy" read "You must
// provide 3 parameters for the macro <copy>".
inline constexpr auto ERR_PARAMETERS_MACRO =
    fileError<uint64_t, Text>("You must provide %d parameters for the macro <%s>");

// Symbols and labels
inline constexpr auto ERR_SYMBOL_NOT_DEFINED = fileError<Text>("Symbol %s not defined");
inline constexpr auto ERR_ALREADY_DEFINED_SYMBOL = fileError<Text>("%s already defined as symbol");
inline constexpr auto ERR_ALREADY_DEFINED_LABEL = fileError<Text>("%s already defined as label");
inline constexpr auto ERR_ALREADY_DEFINED_MACRO = fileError<Text>("%s already defined as macro");
inline constexpr auto ERR_CANNOT_BE_KEYWORD = fileError<Text>("%s can't be a keyword");
inline constexpr auto ERR_CANNOT_BE_REGISTER_NAME = fileError<Text>("%s can't be a register name");
// The first value is the symbol, the second the declaration that clashes with hiding: "x" and
// "weak" read "Confusing symbol declaration x as both weak and auto-hidden".
inline constexpr auto ERR_ILLEGAL_USE_HIDDEN_LABEL =
    fileError<Text, Text>("Confusing symbol declaration %s as both %s and auto-hidden");

// Expression evaluator
inline constexpr auto ERR_MANY_OPEN_PARANTHESIS = trimmed(fileError<Text>("Too many open parentheses %s"));
inline constexpr auto ERR_MANY_CLOSE_PARANTHESIS = trimmed(fileError<Text>("Too many close parentheses %s"));
inline constexpr auto ERR_MANY_OPERANDS = trimmed(fileError<Text>("Too many operands %s"));
inline constexpr auto ERR_MANY_OPERATORS = trimmed(fileError<Text>("Too many operators %s"));
inline constexpr auto ERR_INVALID_OPERATOR = trimmed(fileError<Text>("Invalid operator %s"));
inline constexpr auto ERR_DIVISION_BY_ZERO = trimmed(fileError<Text>("Division by zero %s"));
inline constexpr auto ERR_EMPTY_EXPRESSION = trimmed(fileError<Text>("Empty expression %s"));
inline constexpr auto ERR_EVALUATOR = trimmed(fileError<Text>("Evaluator error %s"));

// Sections and blocks
inline constexpr auto ERR_INVALID_SECTION_NAME = fileError("Invalid section name");
inline constexpr auto ERR_INVALID_SECTION_FLAGS = fileError("Invalid section flags");
inline constexpr auto ERR_INVALID_SECTION_TYPE = fileError("Invalid section type");
inline constexpr auto ERR_INVALID_DBG_SECTION_NAME = fileError("Invalid debug section name");
inline constexpr auto ERR_BSS_OUTSIDE_DATA_SECTION = fileError(".bss may exist only inside a .data section");
inline constexpr auto ERR_INVALID_BSS_OR_NOLOAD_SYNTAX = fileError("Invalid .bss/.noload syntax");
inline constexpr auto ERR_128_OUTSIDE_CODE_SECTION = fileError(".128 found outside a .code section");
inline constexpr auto ERR_64_OUTSIDE_CODE_SECTION = fileError(".64 found outside a .code section");
inline constexpr auto ERR_ENDB_OUTSIDE_CODE_SECTION = fileError(".endb found outside a .code section");
inline constexpr auto ERR_128_BIT_BLOCK = fileError("Already in a 128 Bit Block");
inline constexpr auto ERR_64_BIT_BLOCK = fileError("Already in a 64 Bit Block");
inline constexpr auto ERR_NO_START_FOR_128_OR_64_BLOCK =
    fileError("No previous start of 128 or 64 bit block");
// The two directives are counted against each other: in .list, .nolist, .nolist the last one has
// no .list left.
inline constexpr auto ERR_NOLIST_EXCEEDED_NUMBER_LIST = fileError(".nolist exceeded the number of .list");
inline constexpr auto ERR_INVALID_LINKONCE_TYPE = fileError("Invalid .linkonce type specificator");

// Alignment
inline constexpr auto ERR_ALIGN_SPECIFIER = fileError("Invalid .align specifier");
inline constexpr auto ERR_ALIGN_SPECIFICATOR = fileError("Invalid .align specificator");
inline constexpr auto ERR_NOT_POWER_OF_TWO = fileError<Text>("Symbol %s is not a power of two");
inline constexpr auto ERR_INVALID_LALIGN = fileError(".lalign is valid for .code sections only");
inline constexpr auto ERR_ALIGNMENT = fileError("Invalid alignment specificator (should be none)");
inline constexpr auto ERR_INVALID_SALIGN_SPECIFICATOR = fileError("Invalid .salign specificator");

// Data, strings and expressions
inline constexpr auto ERR_INVALID_EXPRESSION = fileError("Invalid expression");
inline constexpr auto ERR_EXPRESSION_NOT_DEFINED = fileError<Text>("%s expression not defined");
inline constexpr auto ERR_SYMBOL_ARITHMETICS = fileError<Text>("Invalid symbol arithmetics +\"%s\"");
inline constexpr auto ERR_INVALID_ESCAPE_SEQUENCE = fileError("Invalid escape sequence");
// The parameters of .fill, repeat, size and value, have an entry each, so the message points to
// the wrong one without a placeholder.
inline constexpr auto ERR_INVALID_FILL_PARAM_REPEAT =
    fileError("Invalid .fill syntax. Invalid repeat parameter");
inline constexpr auto ERR_INVALID_FILL_PARAM_SIZE = fileError("Invalid .fill syntax. Invalid size parameter");
inline constexpr auto ERR_INVALID_FILL_PARAM_VALUE =
    fileError("Invalid .fill syntax. Invalid value parameter");
inline constexpr auto ERR_INVALID_INCBIN_SYNTAX = fileError("Invalid syntax for .incbin - missing name file");
inline constexpr auto ERR_INVALID_NAME_INCBIN = fileError(".incbin object name not defined");

// Symbols, types and sizes
inline constexpr auto ERR_INVALID_SYNTAX = fileError("Invalid syntax");
inline constexpr auto ERR_INVALID_TYPE_ATTRIB = fileError<Text>("Invalid type attribute '%s'");
// A size has to be a plain distance, such as an end label minus its start label, because an
// address alone is known only after linking.
inline constexpr auto ERR_INVALID_EXPRESSION_SIZE =
    fileError("Invalid expression. Should be a difference between labels/addresses");
// Labels in two sections have no fixed distance before the linker has placed both, so their
// difference can't be worked out here.
inline constexpr auto ERR_SYMBOLS_FROM_DIFFERENT_SECTIONS =
    fileError<Text>("Symbols from expression %s are defined in different sections");
inline constexpr auto ERR_INVALID_WEAK_SYMBOL = fileError<Text>("Invalid weak symbol name%s");
inline constexpr auto ERR_INVALID_ALIAS_ARGS = fileError("Invalid .alias arguments");
inline constexpr auto ERR_INVALID_VERSION_SPECIFIER =
    fileError("Invalid version specifier(Correct format M.m.b[.r])");

// Debug line and call-frame information
inline constexpr auto ERR_INVALID_FILE_SYNTAX = fileError("Invalid syntax for .file - missing name file");
inline constexpr auto ERR_DUPLICTED_FILE_INDEX = fileError<int32_t>("file number %d already allocated");
inline constexpr auto ERR_UNASSIGNED_FILE_INDEX = fileError<int32_t>("unassigned file number %d");
inline constexpr auto ERR_INVALID_FILE_NO = fileError("Invalid file number for .file - out of range");
inline constexpr auto ERR_UNKNOWN_LOC_SUBDIRECTIVE = fileError("Unknown .loc subdirective");
inline constexpr auto ERR_INVALID_VALUE_LOC_ISA =
    fileError("Value must be an unsigned integer for (.loc) isa argument");
inline constexpr auto ERR_INVALID_OFFSET = fileError("Invalid offset specifier");
inline constexpr auto ERR_INVALID_REGISTER_NAME = fileError("Invalid register name");

// Other directives
inline constexpr auto ERR_UNKNOWN_PREPROCESSOR_DIRECTIVE =
    fileError<Text>("Unknown preprocessor directive \"%s\"");
inline constexpr auto ERR_STRICT_C_STYLE_COMMENTS = fileError("Non C-Style comment used");
inline constexpr auto ERR_FILEERR_GENERAL_STRING = fileError<Text>("%s");

// Code lines and pipes
inline constexpr auto ERR_CODE_LINE_OUTSIDE_CODE_SECTION = fileError("Code lines inside a non .code section");
inline constexpr auto ERR_LABEL_OUTSIDE_SECTION = fileError("Label defined outside of a section");
inline constexpr auto ERR_DOUBLE_PIPE = fileError("Double pipe found");
// The sign joins the operations of a bundle, so a line that ends with it still owes one.
inline constexpr auto ERR_LINE_ENDED_INCORRECT = fileError("Line ended with <||> sequence");
inline constexpr auto ERR_INVALID_CONTINUED_PIPE = fileError<Text>("Invalid continued pipe after %s");
inline constexpr auto ERR_INVALID_NOP_SYNTAX = fileError("Invalid NOP syntax");
inline constexpr auto ERR_NOP_IN_PIPE = fileError("Invalid NOP in pipe");
inline constexpr auto ERR_INVALID_OPERATION = fileError<Text>("Invalid operation \"%s\"");
inline constexpr auto ERR_INVALID_OPCODE = fileError("Invalid opcode");
inline constexpr auto ERR_NO_HEADER = fileError("Could not retrieve header");
// Eight entries, one per unit, say that a unit can do one operation in a pipe. The unit's name is
// part of the text, so there is no value to pass. LSU0 and LSU1 count as two units: one operation
// on each is no clash, two on LSU0 are.
inline constexpr auto ERR_BRU_UNIT_USED_MORE = fileError("BRU unit is used more than once in the same pipe");
inline constexpr auto ERR_CMU_UNIT_USED_MORE = fileError("CMU unit is used more than once in the same pipe");
inline constexpr auto ERR_IAU_UNIT_USED_MORE = fileError("IAU unit is used more than once in the same pipe");
inline constexpr auto ERR_LSU0_UNIT_USED_MORE =
    fileError("LSU0 unit is used more than once in the same pipe");
inline constexpr auto ERR_LSU1_UNIT_USED_MORE =
    fileError("LSU1 unit is used more than once in the same pipe");
inline constexpr auto ERR_PEU_UNIT_USED_MORE = fileError("PEU unit is used more than once in the same pipe");
inline constexpr auto ERR_SAU_UNIT_USED_MORE = fileError("SAU unit is used more than once in the same pipe");
inline constexpr auto ERR_VAU_UNIT_USED_MORE = fileError("VAU unit is used more than once in the same pipe");

// Registers and vector elements
inline constexpr auto ERR_REGISTERNAME =
    fileError<Text, Text>("Invalid register name: %s(expected format: %s)");
// Four values: what kind of number is wrong, the number as written, the whole register and the
// highest value allowed. "index", "40", "r40" and 31 read "Invalid index value '40' in r40 (max
// value: 31)".
inline constexpr auto ERR_REGISTERNAME_VALUE =
    fileError<Text, Text, Text, uint32_t>("Invalid %s value '%s' in %s (max value: %u)");
inline constexpr auto ERR_UNEXPECTED_IRF = fileError("Unexpected IRF element");
inline constexpr auto ERR_INVALID_IRF_HALF =
    fileError<Text>("Invalid IRF half specified(correct: .{H|L}): %s");
inline constexpr auto ERR_INVALID_VECTOR_HALF_DESCRIPTOR =
    fileError<Text>("Invalid vector half descriptor: %s");
inline constexpr auto ERR_NO_VECTOR_ELEMENT = fileError<Text>("No vector element descriptor: %s");

// Operands and parameters
inline constexpr auto ERR_FILEERR_INVALID_NUMBER = fileError<Text>("Invalid number <%s>");
// The lower bound goes in without its sign, as the text has the minus and the type is unsigned.
// For a signed byte the values are 128, 127 and the operand: "Invalid operand(exceeds(-128)- 127):
// 200".
inline constexpr auto ERR_INVALID_SIGNED_OPERAND =
    fileError<uint32_t, uint32_t, Text>("Invalid operand(exceeds(-%d)- %d): %s");
inline constexpr auto ERR_INVALID_UNSIGNED_OPERAND =
    fileError<uint32_t, Text>("Invalid operand(exceeds %d): %s");
// The range is written into the text, both ends included: 1 and 32 belong to it, 0 and 33 don't.
// If the accepted range changes, the text has to follow.
inline constexpr auto ERR_INVALID_INC_OP =
    fileError<Text>("Invalid inc operand(should belong to [1;32]): %s");
inline constexpr auto ERR_NOT_STRICTLY_POSITIVE = fileError("Immediate value should be non-zero");
// Exactly four letters, each E or D: [EDDE] fits, [EDE] and [EDXE] don't.
inline constexpr auto ERR_INVALID_CMB_PARAMETER =
    fileError<Text>("Invalid cmb parameter(correct format: [XXXX], X = [E|D]): %s");
// The length may be 1, 2, 4 or 8, so [P] and [PNPN] fit and [PNP] doesn't.
inline constexpr auto ERR_INVALID_VSIGN_PARAMETER =
    fileError<Text>("Invalid VSIGN parameter(correct format: [X|XX|XXXX|XXXXXXXX], X = [P|N]): %s");
// Same lengths as VSIGN, but with the four signs U, V, Z and 1: [UZ] fits, [U0] doesn't.
inline constexpr auto ERR_INVALID_SWZ_OPERATION_PARAMETER = fileError<Text>(
    "Invalid SWZ operation parameter(correct format: [X|XX|XXXX|XXXXXXXX], X = [U|V|Z|1]): %s");
// Four digits from 0 to 3, and the format doesn't rule out repeats: [3210] and [0000] fit, [0124]
// doesn't. ISWZ8 differs in wanting eight digits from the same range.
inline constexpr auto ERR_INVALID_SWZ_PARAMETER =
    fileError<Text>("Invalid SWZ parameter(correct format: [XXXX], X = [0|1|2|3]): %s");
inline constexpr auto ERR_INVALID_ISWZ8_PARAMETER =
    fileError<Text>("Invalid ISWZ8 parameter(correct format: [XXXXXXXX], X = [0|1|2|3]): %s");
inline constexpr auto ERR_INVALID_TRF_PARAMETER = fileError<Text>("Invalid TRF parameter: %s");
inline constexpr auto ERR_INVALID_MEMORY_SEGMENT_PARAMETER =
    fileError<Text>("Invalid memory segment parameter: %s");
inline constexpr auto ERR_INVALID_PEU_MASK = fileError<Text>("Invalid PEU Mask parameter : %s");
inline constexpr auto ERR_INVALID_SLOTS_LITERAL_PARAMETER =
    fileError<Text>("Incorrect input of slots literal parameter: %s.");
inline constexpr auto ERR_INVALID_FLOATING_POINT_MAPPING =
    fileError<Text>("Invalid floating point mapping parameter: %s");
inline constexpr auto ERR_INVALID_INPUT_PARAMETER = fileError<Text>("Invalid input parameter %s");
inline constexpr auto ERR_OPERATION_NO_PARAMETER = fileError("This operation accepts no parameter");
// Gives the expected number only, not the one found. ERR_OPERATION_NO_PARAMETER stands for the
// case where none is expected.
inline constexpr auto ERR_INCORRECT_NUMBER_PARAMETERS =
    fileError<uint64_t>("Incorrect number of parameters(expected %d)");

// Conflicts and analysis
inline constexpr auto ERR_INSTRUCTION_IS_CONFLICTING =
    fileError<Text, Text>("Instruction %s is conflicting: %s.");
inline constexpr auto ERR_WRONG_INSTRUCTION_FORMAT =
    fileError<Text, Text>("The %s doesn't match the \"%s\" format from the instruction table ");
inline constexpr auto ERR_INVALID_REGISTER_PARAM =
    fileError<Text, Text>("Invalid register parameter %s from the %s instruction");

// Progress and results
inline constexpr auto INFO_FILE_ASSEMBLED_WITH =
    info<Text, uint32_t, uint32_t>("File <%s> assembled with %d error(s), %d warning(s)");
inline constexpr auto INFO_FILE_ASSEMBLED_WITH_WARNINGS_ONLY =
    info<Text, uint32_t>("File <%s> assembled successfully with %d warning(s)");
// A function because the two texts take different values, and LogMessage is a type that both
// results convert to. "a.asm", 0 and 2 give "File <a.asm> assembled successfully with 2
// warning(s)"; from 1 error on, the other text gives both counts. assembleFile calls it only if
// one of the counts isn't 0, so a file without either stays silent.
inline LogMessage INFO_FILE_ASSEMBLED(Text file, uint32_t errors, uint32_t warnings) {
    if (errors != 0)
        return INFO_FILE_ASSEMBLED_WITH(file, errors, warnings);
    return INFO_FILE_ASSEMBLED_WITH_WARNINGS_ONLY(file, warnings);
}
inline constexpr auto INFO_ASSEMBLED_FILES_WITH_ERRORS =
    info<uint64_t, uint32_t, uint32_t>("Assembled %d files with %d errors and %d warnings.");
// These two belong to -Werror=asm and -Werror=analyzer. analyze reports each before it moves the
// warnings over to the errors, and only if there are any.
inline constexpr auto INFO_ASSEMBLY_TREAT_WARNINGS_AS_ERRORS = info("Assembly warnings treated as errors.");
inline constexpr auto INFO_ANALYSER_TREAT_WARNINGS_AS_ERRORS = info("Analyser warnings treated as errors.");
// Info and no error: when the source asks for an abort, run.cpp still finishes and keeps the
// object, so the abort by itself must not raise the error count.
inline constexpr auto INFO_ASSEMBLY_ABORT = fileInfo("Aborting assembly");
// A listed code line: its address, "|| " if it continues a bundle, its text
inline constexpr auto INFO_OTHER = info<uint32_t, Text, Text>("%08X: %s%s");
inline constexpr auto NOTE_SYMBOL = note<Text, Text>("Symbol <%s> = <%s>");
inline constexpr auto RAW_ORVAASM_VERSION = raw<Text, Text>("Orvalis Assembler (orvaAsm) v%s Build %s");
// The address is padded to eight digits: 0x1A0 and "FF" read "000001A0: 0xFF", followed by a line
// feed.
inline constexpr auto RAW_ADDRESS_ENTRY = raw<uint32_t, Text>("%08X: 0x%s\n");

// One message whose literals the compiler joins, so a line ends only where \n stands; the entries
// for -D and for standard input run over two literals. The whole text is a format without values,
// so a percent sign in it could be read as a placeholder. A switch that is added has to be entered
// here by hand.
inline constexpr auto NOTE_HELP_LINE = note(
    "Usage: orvaAsm [<options>] <inputFile> [-o <outputFile>]\n"
    "options:\n"
    "  -h, --help                      : Display this information\n"
    "  --version                       : Display version string and exit\n"
    "  --cv <chipVersion>              : Select chip version {kt7xxx} (replace x-es by actual chip number)\n"
    "  -o <outFileName>                : Place the output into <file>\n"
    "  -i <includePath>                : Specify the include path\n"
    "  -D <symbolName>[:<symbolValue>] : Define a preprocessor symbol on the command line; this symbol is "
    "visible for all the assembled files\n"
    "  -L                              : Optimize labels' address (align to 128 bits)\n"
    "  -a                              : Disable the code analyzer\n"
    "  -Wall                           : Show all warnings\n"
    "  -W<warning>                     : Show specific  warning\n"
    "  -Wno-<warning>                  : Disable specific  warning\n"
    "  -Werror=asm                     : Treat warnings as error for assembler\n"
    "  -Werror=analyzer                : Treat warnings as error for analyzer\n"
    "  --noSPrefixing                  : No \"S.\" prefixing for vexla sections\n"
    "  --noCompressedNOPs              : No NOP compression in delay slots (kt7xxx only)\n"
    "  --noFinalSlotCompression        : No NOP compression in the final delay slot (kt7xxx only)\n"
    "  --noSlotAllPromo                : Disable the SLOT_ALL promotion for labels alignment (kt7xxx only)\n"
    "  -g                              : Enable debug information for hand written assembly\n"
    "  --arch <targetMachine>          : Create ELF object file for a specific target machine (sparc, arm)\n"
    "  If <inputFile> is -, then standard input will be used. If no -o argument is provided, then the result "
    "will be placed in a file named -.o");

} // namespace Log
