// How a failure travels within the library.
#pragma once

#include "tensorblob.h"

#include <source_location>
#include <stdexcept>

namespace bp {

// A failure on its way to the export that was called. Only the code leaves the library.
class exception : public std::runtime_error {
public:
    explicit exception(__bp_result_t code, std::source_location at = std::source_location::current());

    const __bp_result_t code;
};

// The ways in which a blob or a build fails.
[[noreturn]] inline void fail_format(std::source_location at = std::source_location::current()) {
    throw exception(BP_RESULT_ERROR_WRONG_INPUT_FORMAT, at);
}
[[noreturn]] inline void fail_unsupported(std::source_location at = std::source_location::current()) {
    throw exception(BP_RESULT_ERROR_UNSUPPORTED_FEATURE, at);
}
[[noreturn]] inline void fail_internal(std::source_location at = std::source_location::current()) {
    throw exception(BP_RESULT_ERROR_INTERNAL, at);
}

} // namespace bp
