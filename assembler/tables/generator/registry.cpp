/*
 * Reads the resources of the chip families from a text file and numbers them within each family.
 * The first word of a line chooses what happens: "family" opens the next family, and the other
 * words fill the one opened last through readNames or readSpecials. Both let expand unfold words
 * that stand for a run of names. Special registers are resolved to ids at once, so the resources
 * behind them have to be listed on earlier lines. An unknown word or a resource listed twice
 * throws BadLine.
 */
#include "assembler/tables/generator/registry.h"

#include "assembler/tables/generator/data_file.h"

#include <algorithm>

namespace {

constexpr std::string_view familyNames[] = {"First", "Second", "Third", "Fourth"};

// "I0..31" stands for I0 to I31, "V_ACC10..13" for V_ACC10 to V_ACC13, "V0..31/4" for V0, V0.1, V0.2, V0.3,
// V1 and so on.
std::vector<std::string> expand(const DataLine &line, const std::string &word) {
    size_t dots = word.find("..");
    if (dots == std::string::npos)
        return {word};
    size_t digits = word.find_last_not_of("0123456789", dots - 1) + 1;
    size_t slash = std::min(word.find('/'), word.size());
    std::string stem = word.substr(0, digits);
    int first = number(line, word.substr(digits, dots - digits));
    int last = number(line, word.substr(dots + 2, slash - dots - 2));
    int parts = slash < word.size() ? number(line, word.substr(slash + 1)) : 1;
    // std::to_string writes no leading zeros, so one moves into the stem: "V_ACC00..03" gets the
    // stem "V_ACC0" and the numbers 0 to 3. The single 0 of "I0..31" is the number itself and
    // stays out.
    if (word[digits] == '0' && dots - digits > 1) // V_ACC00..03
        stem += '0';
    std::vector<std::string> names;
    // Counts down if the first number is the larger one. The end is tested after the push, so
    // "I5..5" still yields I5.
    for (int n = first;; n += first < last ? 1 : -1) {
        std::string name = stem + std::to_string(n);
        names.push_back(name);
        for (int part = 1; part < parts; ++part)
            names.push_back(name + "." + std::to_string(part));
        if (n == last)
            return names;
    }
}

int idOf(const DataLine &line, const Family &family, const std::string &name) {
    auto found = family.ids.find(name);
    if (found == family.ids.end())
        throw BadLine(line, "no resource " + name);
    return found->second;
}

void readNames(const DataLine &line, tables::ResourceKind kind, Family &family) {
    for (size_t i = 1; i < line.words.size(); ++i)
        for (const std::string &name : expand(line, line.words[i])) {
            // The id is the position that the name takes in names just below, so both have to grow
            // together. One map serves all kinds: a unit and a register can't share a name.
            if (!family.ids.emplace(name, family.names.size()).second)
                throw BadLine(line, name + " stands twice");
            family.names.push_back({name, kind});
        }
}

void readSpecials(const DataLine &line, Family &family) {
    for (size_t i = 1; i < line.words.size(); ++i) {
        std::vector<std::string> parts = split(line.words[i], '=');
        if (parts[0] == "--") {
            // Only the name tells this gap from a register behind which resource 0 stands.
            family.specials.push_back({parts[0], 0, 0});
        } else if (parts.size() == 2) {
            size_t dots = std::min(parts[1].find(".."), parts[1].size());
            int first = idOf(line, family, parts[1].substr(0, dots));
            int last = dots < parts[1].size() ? idOf(line, family, parts[1].substr(dots + 2)) : first;
            family.specials.push_back({parts[0], first, last});
        } else {
            for (const std::string &name : expand(line, parts[0])) {
                int id = idOf(line, family, name);
                family.specials.push_back({name, id, id});
            }
        }
    }
}

} // namespace

std::vector<Family> readRegistry(const std::string &file) {
    std::vector<Family> families;
    for (const DataLine &line : readDataFile(file)) {
        const std::string &what = line.words[0];
        if (what == "family") {
            // The count has to be tested first, since the last test uses it as an index.
            if (families.size() == std::size(familyNames) || line.words.size() != 2 ||
                line.words[1] != familyNames[families.size()])
                throw BadLine(line, "not the family that comes next");
            families.emplace_back();
            continue;
        }
        if (families.empty())
            throw BadLine(line, "stands in no family");
        if (what == "unit")
            readNames(line, tables::ResourceKind::Unit, families.back());
        else if (what == "register")
            readNames(line, tables::ResourceKind::Register, families.back());
        else if (what == "memory")
            readNames(line, tables::ResourceKind::Memory, families.back());
        else if (what == "special")
            readSpecials(line, families.back());
        else
            throw BadLine(line, "unknown word \"" + what + "\"");
    }
    // The order was checked line by line, so the count alone shows that none is missing.
    if (families.size() != std::size(familyNames))
        throw std::runtime_error(file + ": a family is missing");
    return families;
}
