// The bytes of a source, any part of them as often as it is needed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <streambuf>
#include <string>
#include <string_view>

class RawText {
public:
    // Text in memory, which has to stay there.
    void open(std::string_view text) {
        text_ = text;
        size_ = text.size();
    }
    // A file; "-" is the standard input. False if it can't be opened.
    bool openFile(const std::string &name);

    uint64_t size() const { return size_; }
    // Both are good until the next call, and throw if the file isn't what it was when it was opened.
    std::string_view read(uint64_t offset, size_t size);
    // Some whole lines from there on; everything up to the end if there is none.
    std::string_view readLines(uint64_t offset);

private:
    void readAll(std::streambuf &stream);

    std::string_view text_; // without a file
    uint64_t size_ = 0;
    std::string buffer_;
    std::ifstream file_;
    std::filesystem::path path_;
    std::filesystem::file_time_type writeTime_;
};
