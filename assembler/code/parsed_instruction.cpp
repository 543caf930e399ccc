#include "assembler/code/parsed_instruction.h"

Operands::Operands(std::string_view text) {
    if (text.empty())
        return;
    auto isSeparator = [](char character) { return character == ' ' || character == ','; };
    for (size_t begin = 0;;) {
        size_t end = begin;
        while (end < text.size() && !isSeparator(text[end]))
            ++end;
        if (count_ < Capacity)
            texts_[count_] = text.substr(begin, end - begin);
        ++count_;
        if (end == text.size())
            return;
        begin = end;
        while (begin < text.size() && isSeparator(text[begin]))
            ++begin;
    }
}
