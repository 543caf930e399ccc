// The directives that the parser carries out.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

enum class Directive : uint8_t {
    Abort,
    Alias,
    Align,
    Ascii,
    AsciiZ,
    Block128,
    Block64,
    Break,
    Byte,
    CfiDefCfaOffset,
    CfiEndproc,
    CfiOffset,
    CfiSections,
    CfiStartproc,
    Code,
    CodeSizeReset,
    Data,
    Debug,
    EndBlock,
    Error,
    File,
    Fill,
    Float16,
    Float32,
    Global,
    Incbin,
    Label,
    Lalign,
    Linkonce,
    List,
    Loc,
    Local,
    LongLong,
    NoBits,
    NoList,
    NoWarn,
    NoWarnEnd,
    Print,
    Salign,
    Section,
    Short,
    Size,
    Type,
    Version,
    Weak,
    Word,
};

// Nothing if there is no directive of exactly that name.
std::optional<Directive> findParserDirective(std::string_view word);
