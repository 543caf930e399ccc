#include "assembler/reader/raw_text.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t SmallestBuffer = 128 * 1024;

// The part of the text that ends with a whole line. A carriage return at the very end may have its line feed
// still to come.
size_t wholeLines(std::string_view text) {
    size_t lineFeed = text.rfind('\n');
    if (lineFeed != std::string_view::npos)
        return lineFeed + 1;
    size_t carriageReturn = text.substr(0, text.size() - 1).rfind('\r');
    return carriageReturn == std::string_view::npos ? 0 : carriageReturn + 1;
}

} // namespace

std::string_view RawText::readLines() {
    if (!file_.isOpen())
        return std::exchange(text_, {});
    std::copy(buffer_.get() + taken_, buffer_.get() + filled_, buffer_.get());
    filled_ -= taken_;
    do {
        if (filled_ == size_) {
            if (hasEndlessLine())
                return {};
            size_ = std::max(SmallestBuffer, 2 * size_);
            platform::Buffer larger = platform::allocateBuffer(size_);
            std::copy(buffer_.get(), buffer_.get() + filled_, larger.get());
            buffer_ = std::move(larger);
        }
        filled_ += file_.read(buffer_.get() + filled_, size_ - filled_);
        taken_ = filled_ < size_ ? filled_ : wholeLines({buffer_.get(), filled_});
    } while (taken_ == 0 && filled_ != 0);
    return {buffer_.get(), hasFailed() ? 0 : taken_};
}
