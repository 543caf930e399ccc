// The bytes of a source, a stretch of whole lines at a time.
#pragma once

#include <cstddef>
#include <fstream>
#include <streambuf>
#include <string>
#include <string_view>

class RawText {
public:
    // Text in memory, which has to stay there.
    void open(std::string_view text) { text_ = text; }
    // A file; "-" is the standard input. False if it can't be opened.
    bool openFile(const std::string &name);

    // The next lines, good until the next call; empty at the end. Only the last line of all may have no end.
    std::string_view readLines();

private:
    std::string_view text_; // without a file
    std::ifstream file_;
    std::streambuf *stream_ = nullptr;
    std::string buffer_;
    size_t filled_ = 0; // part of the buffer, and what of that has been handed out
    size_t taken_ = 0;
};
