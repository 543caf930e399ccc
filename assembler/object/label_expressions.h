// Differences and sums of labels in data, which can be told only when the whole source has been read.
#pragma once

#include "assembler/object/object_file.h"

#include <string_view>

// References to expressions of labels, which were recorded before their labels were known: a difference of
// two becomes a number in the section's data, one with a number a reference to the label alone. Then reports
// every ".L" label that is still undefined. The source's name is that of references without a file.
void resolveLocalSymbols(Log::LogContext &log, ObjectFile &object, std::string_view sourceName);
