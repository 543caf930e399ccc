// The debug sections of an object: call frames from .cfi directives, line numbers from .loc directives or,
// with -g, from the lines of the assembly source itself.
#pragma once

#include "assembler/object/object_file.h"

#include <string_view>

void writeDebugFrame(ObjectFile &object);
void writeDebugLine(ObjectFile &object, std::string_view sourceName, bool ofAssemblySource);
