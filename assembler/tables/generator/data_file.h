// The text files that the tables are made from: lines of words, with comments on lines that begin with '#'.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

struct DataLine {
    std::string file;
    int number;
    std::string text;
    std::vector<std::string> words;
};

struct BadLine : std::runtime_error {
    BadLine(const DataLine &line, const std::string &reason)
        : std::runtime_error(line.file + ":" + std::to_string(line.number) + ": " + reason) {}
};

std::vector<DataLine> readDataFile(const std::string &path);

// Parts between the separators, without the blanks around them.
std::vector<std::string> split(std::string_view text, char separator);

// Decimal, or hexadecimal with "0x"; anything else is refused.
uint64_t number(const DataLine &line, std::string_view text);
