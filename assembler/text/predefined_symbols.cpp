/*
 * Compares a name with a fixed list and reports a warning on each match, so asking twice about the
 * same name warns twice.
 */
#include "assembler/text/predefined_symbols.h"

#include <algorithm>
#include <iterator>

bool isDeprecatedPredefinedSymbol(std::string_view name, Log::LogContext &log) {
    static constexpr std::string_view names[] = {
        "__CODE_VERSION__", "__VERSION__",   "__FILE_NAME__",
        "__DATE_TIME__",    "__CODE_SIZE__", "__LINE_NUMBER__",
    };
    // Listed names all begin with "__"; the cheap prefix test spares others the search.
    if (!name.starts_with("__") || std::find(std::begin(names), std::end(names), name) == std::end(names))
        return false;
    log.report(Log::WARN_DEPRECATED_PREDEFINED_SYMBOL(name));
    return true;
}
