// One run of the assembler: from the options through every file to its object.
#pragma once

#include "assembler/messages/log_context.h"

#include <cstdint>
#include <span>

// The arguments are those behind the program's name. What the other parameters and the result mean stands in
// include/orva_asm.h.
int32_t runAssembler(Log::LogContext &log, std::span<const char *const> arguments, const char *inText,
                     uint32_t inLen, const char **outData, uint64_t *outSize);
