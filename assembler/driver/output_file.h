// Where an object goes in file mode, and how it gets there.
#pragma once

#include "assembler/driver/options.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/elf_writer.h"

#include <string>
#include <string_view>

// The object's path for an input and its "-o" value, which may be a file, a folder or empty.
std::string outputPathFor(std::string_view input, std::string_view output);

// Both leave a file alone that is one of the run's inputs.
void writeObjectFile(Log::LogContext &log, const std::string &path, const ObjectBytes &object,
                     const AsmOptions &options);
void deleteObjectFile(const std::string &path, const AsmOptions &options);
