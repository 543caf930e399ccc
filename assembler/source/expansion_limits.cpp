/*
 * Decides whether an include, a macro call or generated text may go ahead, against fixed depths
 * and a running total of bytes, and reports only the first refusal for a source line.
 */
#include "assembler/source/expansion_limits.h"

bool ExpansionLimits::allowInclude(uint32_t depth, const SourceLocation &location) {
    if (isRefused(location))
        return false;
    return depth <= MaxIncludeDepth || refuse(location, "Files are included more than 200 deep");
}

bool ExpansionLimits::allowMacro(uint32_t depth, const SourceLocation &location) {
    if (isRefused(location))
        return false;
    return depth <= MaxMacroDepth || refuse(location, "Macro calls are nested more than 100000 deep");
}

bool ExpansionLimits::allowBytes(uint64_t bytes, const SourceLocation &location) {
    // Comparing with what is left, instead of adding first, keeps a huge request from overflowing
    // the sum. A refused one uses nothing up.
    if (bytes > bytesLeft())
        return refuse(location, "Repeats, macros and symbols make more than 256 MiB of source");
    generatedBytes_ += bytes;
    return true;
}

bool ExpansionLimits::refuse(const SourceLocation &location, std::string_view reason) {
    if (refused_.emplace(location.file, location.line).second)
        log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, reason));
    return false;
}
