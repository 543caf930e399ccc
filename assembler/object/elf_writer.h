#pragma once

#include "assembler/chips/platform.h"
#include "assembler/driver/options.h"
#include "assembler/object/object_file.h"

#include <string>
#include <string_view>

// Completes the object and returns the bytes of its ELF32 file; what is wrong with it is reported. An object
// is written once: its sections, symbols and relocations are rearranged on the way.
std::string writeElfObject(Log::LogContext &log, ObjectFile &object, std::string_view sourceName,
                           const AsmPlatform &platform, const AsmOptions &options);
