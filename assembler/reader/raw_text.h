// The bytes of a source, a stretch of whole lines at a time.
#pragma once

#include "platform/file.h"
#include "platform/memory.h"

#include <cstddef>
#include <string_view>

class RawText {
public:
    static constexpr size_t LongestLine = 256 << 20;

    // Text in memory, which has to stay there.
    explicit RawText(std::string_view text) : text_(text) {}
    // A file, which has to be open.
    explicit RawText(platform::InputFile file) : file_(std::move(file)) {}

    // The next lines, good until the next call. Empty at the end, and where the text can't be read on. Only
    // the last line of all may have no end.
    std::string_view readLines();
    // Why the text ended before its time, if it did.
    bool hasFailed() const { return file_.isOpen() && file_.hasFailed(); }
    bool hasEndlessLine() const { return filled_ >= LongestLine; }

private:
    std::string_view text_; // without a file
    platform::InputFile file_;
    platform::Buffer buffer_;
    size_t size_ = 0;   // of the buffer
    size_t filled_ = 0; // part of it, and what of that has been handed out
    size_t taken_ = 0;
};
