// The results of this library, and the exception that carries them to an entry point.
#pragma once

#include <cstdint>
#include <exception>
#include <string>

namespace TORVEN {

constexpr int32_t S_OK = 0;
constexpr int32_t E_FAIL = static_cast<int32_t>(0x80004005);
constexpr int32_t E_OUTOFMEMORY = static_cast<int32_t>(0x8007000E);
constexpr int32_t E_INVALIDARG = static_cast<int32_t>(0x80070057);
constexpr int32_t DXGI_ERROR_NOT_FOUND = static_cast<int32_t>(0x887A0002);
constexpr int32_t DXGI_ERROR_MORE_DATA = static_cast<int32_t>(0x887A0003);
constexpr int32_t E_NOT_SUPPORTED = static_cast<int32_t>(0x887A0004);

// Carries a result from the place of failure to the entry point, which returns it. Where the function and
// line are fixed texts, they are what this failure has always been known by, and don't follow the source.
class Exception : public std::exception {
public:
    Exception(int32_t result, const std::string &file, const std::string &function, int line,
              const std::string &error)
        : result_(result), text_("    File: " + file + "\n    Function: " + function +
                                 "\n    Line: " + std::to_string(line) + "\n    Error: " + error + "\n") {}

    int32_t result() const { return result_; }
    const char *what() const noexcept override { return text_.c_str(); }

private:
    int32_t result_;
    std::string text_;
};

} // namespace TORVEN
