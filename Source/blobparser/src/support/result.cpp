/*
 * Builds the text of the library's exceptions as they are thrown: the place of the failure and the
 * name of its code. With the fail_ helpers that place is their caller, whose location they pass
 * on.
 */
#include "support/result.h"

#include <string>

namespace bp {
namespace {

const char *name_of(__bp_result_t code) {
    switch (code) {
    case BP_RESULT_ERROR_INVALID_ARGUMENT:
        return "BP_RESULT_ERROR_INVALID_ARGUMENT";
    case BP_RESULT_ERROR_UNSUPPORTED_BLOB_KIND:
        return "BP_RESULT_ERROR_UNSUPPORTED_BLOB_KIND";
    case BP_RESULT_ERROR_WRONG_INPUT_FORMAT:
        return "BP_RESULT_ERROR_WRONG_INPUT_FORMAT";
    case BP_RESULT_ERROR_UNSUPPORTED_FEATURE:
        return "BP_RESULT_ERROR_UNSUPPORTED_FEATURE";
    case BP_RESULT_ERROR_INTERNAL:
        return "BP_RESULT_ERROR_INTERNAL";
    case BP_RESULT_ERROR_LONG_NODE_NAME:
        return "BP_RESULT_ERROR_LONG_NODE_NAME";
    default:
        return "result";
    }
}

std::string describe(__bp_result_t code, const std::source_location &at) {
    return std::string("\n    File: ") + at.file_name() + "\n    Function: " + at.function_name() +
           "\n    Line: " + std::to_string(at.line()) + "\n    Error: " + name_of(code) + "\n";
}

} // namespace

// describe gets the parameter `code`, which hides the member: the base class is built first, when
// the member has no value yet.
exception::exception(__bp_result_t code, std::source_location at)
    : std::runtime_error(describe(code, at)), code(code) {}

} // namespace bp
