#include "assembler/source/raw_text.h"

#include "assembler/text/paths.h"

#include <algorithm>
#include <iostream>
#include <stdexcept>

namespace {

constexpr size_t PieceSize = 124 * 1024; // with its slack this fits a buffer of 128 KiB
constexpr size_t LongestLine = 1 << 30;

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

bool RawText::openFile(const std::string &name) {
    if (name == "-") {
        readAll(*std::cin.rdbuf());
        return true;
    }
    path_ = resolvePath(name);
    file_.open(path_, std::ios::binary);
    if (!file_.is_open())
        return false;
    std::error_code error;
    size_ = std::filesystem::file_size(path_, error);
    if (error || size_ == 0) {
        // A pipe or a device can be read only once.
        readAll(*file_.rdbuf());
        file_.close();
    } else {
        writeTime_ = std::filesystem::last_write_time(path_);
    }
    return true;
}

void RawText::readAll(std::streambuf &stream) {
    size_t size = 0;
    do {
        buffer_.resize(size + PieceSize);
        size += stream.sgetn(buffer_.data() + size, PieceSize);
    } while (size == buffer_.size());
    buffer_.resize(size);
    open(buffer_);
}

std::string_view RawText::read(uint64_t offset, size_t size) {
    size = std::min<uint64_t>(size, size_ - offset);
    if (!file_.is_open())
        return text_.substr(offset, size);
    if (buffer_.size() < size)
        buffer_.resize(size);
    file_.seekg(static_cast<std::streamoff>(offset));
    file_.read(buffer_.data(), static_cast<std::streamsize>(size));
    if (!file_ || std::filesystem::last_write_time(path_) != writeTime_)
        throw std::runtime_error("File <" + path_.string() + "> changed while it was read");
    return {buffer_.data(), size};
}

std::string_view RawText::readLines(uint64_t offset) {
    for (size_t size = PieceSize;; size *= 2) {
        std::string_view text = read(offset, size);
        if (offset + text.size() == size_)
            return text;
        if (size_t whole = wholeLines(text))
            return text.substr(0, whole);
        if (size > LongestLine)
            throw std::length_error("A source line is longer than 1 GiB");
    }
}
