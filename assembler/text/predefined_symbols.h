// The names that the assembler itself gives a meaning. No label, symbol or macro can have one of them.
#pragma once

#include "assembler/messages/log_context.h"

#include <string_view>

// Whether the name is one of them. Every use draws a warning.
bool isDeprecatedPredefinedSymbol(std::string_view name, Log::LogContext &log);
