/*
 * Hands out a text in memory all at once, or a stream in stretches cut behind a line end, where
 * the unfinished rest moves to the buffer's front at the next call and is completed there.
 */
#include "assembler/source/raw_text.h"

#include "assembler/text/paths.h"

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <utility>

namespace {

constexpr size_t BufferSize = 128 * 1024;
constexpr size_t LongestLine = 1 << 30;

// The part of the text that ends with a whole line. A carriage return at the very end may have its line feed
// still to come.
size_t wholeLines(std::string_view text) {
    size_t lineFeed = text.rfind('\n');
    if (lineFeed != std::string_view::npos)
        return lineFeed + 1;
    // The last byte is left out of the search: "a\rb\r" is cut behind the first carriage return,
    // after 2 bytes.
    size_t carriageReturn = text.substr(0, text.size() - 1).rfind('\r');
    return carriageReturn == std::string_view::npos ? 0 : carriageReturn + 1;
}

} // namespace

bool RawText::openFile(const std::string &name) {
    if (name == "-") {
        stream_ = std::cin.rdbuf();
        return true;
    }
    file_.open(resolvePath(name), std::ios::binary);
    stream_ = file_.rdbuf();
    return file_.is_open();
}

std::string_view RawText::readLines() {
    if (stream_ == nullptr)
        return std::exchange(text_, {});
    std::copy(buffer_.begin() + taken_, buffer_.begin() + filled_, buffer_.begin());
    filled_ -= taken_;
    do {
        // A full buffer without a cut holds one unfinished line, so it doubles. On the first call
        // both sizes are zero, which makes it 128 KiB.
        if (filled_ == buffer_.size())
            buffer_.resize(std::max(BufferSize, 2 * filled_));
        if (filled_ > LongestLine)
            throw std::length_error("A source line is longer than 1 GiB");
        filled_ += stream_->sgetn(buffer_.data() + filled_, buffer_.size() - filled_);
        // A buffer that isn't full means that the stream has ended, so the last line goes out even
        // without an end.
        taken_ = filled_ < buffer_.size() ? filled_ : wholeLines({buffer_.data(), filled_});
    } while (taken_ == 0 && filled_ != 0);
    return {buffer_.data(), taken_};
}
