// The file that a dump writes.
#pragma once

#include "tensorblob.h"

#include <cstdarg>
#include <cstdio>
#include <utility>

namespace bp {

// Lines end in a single line feed on every system.
class text_file_t {
public:
    explicit text_file_t(const char *name) : file_(name ? std::fopen(name, "wb") : nullptr) {}
    text_file_t(const text_file_t &) = delete;
    text_file_t &operator=(const text_file_t &) = delete;
    ~text_file_t() { close(); }

    explicit operator bool() const { return file_ != nullptr; }

    [[gnu::format(printf, 2, 3)]] void print(const char *format, ...) {
        va_list arguments;
        va_start(arguments, format);
        std::vfprintf(file_, format, arguments);
        va_end(arguments);
    }

    // Fails unless everything was written.
    __bp_result_t close() {
        if (!file_)
            return BP_RESULT_ERROR_INVALID_ARGUMENT;
        const bool failed = std::ferror(file_);
        const bool closed = std::fclose(std::exchange(file_, nullptr)) == 0;
        return closed && !failed ? BP_RESULT_SUCCESS : BP_RESULT_ERROR_INVALID_ARGUMENT;
    }

private:
    std::FILE *file_;
};

} // namespace bp
