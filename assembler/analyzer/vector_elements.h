// How much of a vector register an element is, from the second generation on.
#pragma once

#include "assembler/tables/forms.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

// The bytes of the element that an operand names, such as V3.2, by the forms of its mnemonic; 0 if they don't
// tell.
uint8_t operandElementBytes(std::span<const tables::InstructionForm> forms, size_t operand,
                            int32_t vectorBytes);

// Those of the elements into which the mnemonic divides whole registers: 2 for VAU.ADD.I16.
int32_t elementBytes(std::string_view mnemonic);
