// Operands that are neither registers nor plain numbers: names with a fixed number each, and short patterns
// of letters in brackets, such as [DDEE]. Case matters in float constants alone.
#pragma once

#include "assembler/chips/special_registers.h"
#include "assembler/tables/forms.h"

#include <cstdint>
#include <optional>
#include <string_view>

// S_ACC0 and S_ACC1, V_ACC0 and V_ACC1: the names of one file without their number.
std::optional<uint32_t> parseAccumulator(std::string_view text, std::string_view file);
std::optional<uint32_t> parseFloatConstant(std::string_view text);
std::optional<uint32_t> parseMemoryWindow(std::string_view text);
std::optional<uint32_t> parsePeuCondition(std::string_view text);
std::optional<uint32_t> parseTrfRegister(std::string_view text, RegisterNameTable names);
// A set of issue slots, such as [VI].
std::optional<uint32_t> parseSlotsLiteral(std::string_view text);
// A pattern of the kinds Combine to Lanes2. Its first letter gives the most significant bits.
std::optional<uint32_t> parseLanePattern(std::string_view text, tables::FieldKind kind);

// Whether the name, exactly as written, is taken and so can't be that of a symbol.
bool isReservedOperandName(std::string_view name, RegisterNameTable specialRegisters);
