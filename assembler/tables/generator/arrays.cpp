/*
 * Prints numbers and texts as constexpr arrays and packs lists into one shared pool, whose
 * elements the callers print after the last add.
 */
#include "assembler/tables/generator/arrays.h"

#include <algorithm>

size_t ListPool::add(const std::vector<uint32_t> &list) {
    auto [place, isNew] = places_.try_emplace(list, 0);
    if (isNew) {
        // A match may cross the borders of lists added earlier: after {1,2} and {3,4}, the list
        // {2,3} begins at 1 and adds nothing. An empty list begins at 0.
        auto found = std::search(elements_.begin(), elements_.end(), list.begin(), list.end());
        place->second = found - elements_.begin();
        if (found == elements_.end())
            elements_.insert(elements_.end(), list.begin(), list.end());
    }
    return place->second;
}

void writeNumbers(std::ostream &out, const std::string &name, const std::vector<uint32_t> &values) {
    uint32_t largest = values.empty() ? 0 : *std::ranges::max_element(values);
    const char *type = largest <= 0xff ? "uint8_t" : largest <= 0xffff ? "uint16_t" : "uint32_t";
    out << "constexpr " << type << " " << name << "[] = {";
    for (size_t i = 0; i < values.size(); ++i)
        out << (i % 20 ? "" : "\n") << values[i] << ",";
    out << "\n};\n";
}

void writeTexts(std::ostream &out, const std::string &name, const std::vector<std::string> &texts) {
    // "ab" and "c" give the starts 0, 2, 3, so text i ends where text i + 1 begins.
    std::vector<uint32_t> starts = {0};
    out << "constexpr char " << name << "Texts[] =";
    for (const std::string &text : texts) {
        out << "\n\"" << text << "\"";
        starts.push_back(starts.back() + text.size());
    }
    out << ";\n";
    writeNumbers(out, name + "Starts", starts);
}
