// The debug sections of an object: call frames from .cfi directives, line numbers from .loc directives or,
// with -g, from the lines of the assembly source itself.
#pragma once

#include "assembler/object/object_file.h"

#include <string_view>

void addDebugFrame(ObjectFile &object);
void addDebugLines(ObjectFile &object, std::string_view sourceName, bool ofAssemblySource);
