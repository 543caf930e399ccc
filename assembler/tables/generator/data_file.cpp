/*
 * Reads text files into numbered lines of words and offers split and number to take the words
 * apart, with exceptions for what can't be read.
 */
#include "assembler/tables/generator/data_file.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <sstream>

std::vector<DataLine> readDataFile(const std::string &path) {
    std::ifstream in(path);
    if (!in)
        throw std::runtime_error(path + ": cannot be read");
    std::vector<DataLine> lines;
    std::string text;
    // Skipped lines are counted too, so that messages name the right line.
    for (int number = 1; std::getline(in, text); ++number) {
        std::istringstream parts(text);
        std::vector<std::string> words;
        for (std::string word; parts >> word;)
            words.push_back(word);
        if (!words.empty() && words[0][0] != '#')
            lines.push_back({path, number, text, words});
    }
    return lines;
}

std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    while (true) {
        size_t end = text.find(separator);
        std::string_view part = text.substr(0, end);
        // A part of nothing but blanks becomes empty: min limits the failed search to the size,
        // and npos + 1 below wraps to 0.
        part.remove_prefix(std::min(part.find_first_not_of(' '), part.size()));
        parts.emplace_back(part.substr(0, part.find_last_not_of(' ') + 1));
        if (end == std::string_view::npos)
            return parts;
        text.remove_prefix(end + 1);
    }
}

uint64_t number(const DataLine &line, std::string_view text) {
    bool hexadecimal = text.starts_with("0x");
    std::string_view digits = text.substr(hexadecimal ? 2 : 0);
    uint64_t value = 0;
    auto [end, error] =
        std::from_chars(digits.data(), digits.data() + digits.size(), value, hexadecimal ? 16 : 10);
    // from_chars stops at the first character that is no digit, so "12x" shows only in end. A
    // sign, a lone "0x" and a value beyond 64 bits are refused too.
    if (digits.empty() || error != std::errc() || end != digits.data() + digits.size())
        throw BadLine(line, "\"" + std::string(text) + "\" is no number");
    return value;
}
