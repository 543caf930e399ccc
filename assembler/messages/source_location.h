// Where a message points to.
#pragma once

#include <cstdint>
#include <string_view>

struct SourceLocation {
    std::string_view file;
    uint32_t line = 0;
};
