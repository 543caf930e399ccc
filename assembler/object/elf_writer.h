// The last step of a run: the object as an ELF32 relocatable file.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/object/object_file.h"
#include "assembler/options.h"

#include <cstdint>
#include <string_view>
#include <vector>

// The bytes of an object's file, in pieces that follow one another; none if there is no object.
using ObjectBytes = std::vector<std::vector<uint8_t>>;

// Turns the object into an ELF32 file; what is wrong with it is reported. The object is used up.
ObjectBytes writeElfObject(Log::LogContext &log, ObjectFile &object, std::string_view sourceName,
                           const AsmPlatform &platform, const AsmOptions &options);
