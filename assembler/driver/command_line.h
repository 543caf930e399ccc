// The options of the command line.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/options.h"

#include <span>

// Reads the arguments behind the program's name into the options and the log's warning switches. False if one
// of them is wrong, which is reported, or if there is none.
bool parseCommandLine(Log::LogContext &log, std::span<const char *const> arguments, AsmOptions &options);

// False if the options contradict each other.
bool checkCommandLine(Log::LogContext &log, const AsmOptions &options);
