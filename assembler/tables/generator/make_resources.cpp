// resources.txt: what the analyzer follows.
#include "assembler/tables/generator/make_tables.h"

#include "assembler/tables/generator/arrays.h"
#include "assembler/tables/generator/registry.h"

#include <algorithm>
#include <set>

void makeResources(const std::string &file, std::ostream &out) {
    std::vector<Family> families = readRegistry(file);
    // Names of resources and of ranges go into one sorted set, so that a name that occurs in
    // several places is stored once.
    std::set<std::string> names;
    for (const Family &family : families) {
        for (const Family::Name &name : family.names)
            names.insert(name.name);
        for (const Family::Range &range : family.specials)
            names.insert(range.name);
    }
    std::vector<std::string> texts(names.begin(), names.end());
    // Binary search works because texts comes sorted out of the set, and it finds the exact text
    // because the set took in the names asked for below.
    auto textNumber = [&](const std::string &text) {
        return std::ranges::lower_bound(texts, text) - texts.begin();
    };

    writeTexts(out, "resource", texts);
    out << "constexpr PackedName resourceNames[] = {\n";
    for (const Family &family : families)
        for (const Family::Name &name : family.names)
            out << "{" << textNumber(name.name) << ",ResourceKind(" << int(name.kind) << ")},\n";
    out << "};\nconstexpr PackedRange trfRanges[] = {\n";
    for (const Family &family : families)
        for (const Family::Range &range : family.specials)
            out << "{" << textNumber(range.name) << "," << range.firstId << "," << range.lastId << "},\n";
    out << "};\nconstexpr Family families[] = {\n";
    // The records of the families lie end to end in resourceNames and trfRanges, so this loop must
    // visit the families in the same order as those above. Families with 3 and 2 names get
    // firstName 0 and 3.
    size_t firstName = 0;
    size_t firstRange = 0;
    for (const Family &family : families) {
        out << "{" << firstName << "," << family.names.size() << "," << firstRange << ","
            << family.specials.size() << "},\n";
        firstName += family.names.size();
        firstRange += family.specials.size();
    }
    out << "};\n";
}
