// What may share a bundle, whose instructions all run in the same cycle.
#pragma once

#include "assembler/code/parsed_instruction.h"
#include "assembler/messages/log_context.h"

#include <span>

// Before the instructions are encoded. Whatever it reports, the bundle is written all the same. Returns the
// instruction, if any, that rearranges vector operands of another one.
const ParsedInstruction *checkBundleCombination(Log::LogContext &log,
                                                std::span<const ParsedInstruction> bundle);

// After that: whether the other instruction reads a vector register at all.
void checkSwizzleVectorInput(Log::LogContext &log, std::span<const ParsedInstruction> bundle,
                             const ParsedInstruction &swizzle);

// The instruction's unit has one already.
void reportUnitUsedMore(Log::LogContext &log, const ParsedInstruction &instruction);
