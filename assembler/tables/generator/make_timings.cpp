// timings/*.txt: what an instruction uses, cycle by cycle.
#include "assembler/tables/generator/make_tables.h"

#include "assembler/tables/generator/arrays.h"
#include "assembler/tables/generator/data_file.h"
#include "assembler/tables/generator/registry.h"

#include <algorithm>
#include <map>
#include <set>

namespace {

constexpr std::string_view kindNames[] = {"O", "R", "W", "RW", "WL", "WH"}; // from UseKind::Occupy on

// The family picks the numbering of the resources: Reader::readTable uses it as an index into the
// families of the registry.
struct TableName {
    std::string_view name;
    tables::ResourceFamily family;
};

// In the order of TimingTableId.
constexpr TableName tableNames[] = {
    {"KT7xxx", tables::ResourceFamily::First},    {"KT7x8x", tables::ResourceFamily::Second},
    {"CV6470xx", tables::ResourceFamily::Third},  {"CV8120xx", tables::ResourceFamily::Fourth},
    {"CV9240xx", tables::ResourceFamily::Fourth},
};

// A range of resource ids, or an operand in the form that readUse builds for "opd". kind is the
// number of a UseKind. toCycle is at least fromCycle, and both are 0 if the text has no "@".
struct Use {
    int first;
    int last;
    int kind;
    int fromCycle;
    int toCycle;
    auto operator<=>(const Use &) const = default;
};

struct Entry {
    std::string mnemonic;
    std::string format;
    uint64_t flags;
    std::vector<Use> uses;
    auto operator<=>(const Entry &) const = default;
};

// "W opd:15@6-7", "O IRFrp4", "R CCR.CMU0..CCR.CMU3@1"
Use readUse(const DataLine &line, const Family &family, const std::string &text) {
    // min turns a failed search into the end of the text, here and below, so a missing part needs
    // no case of its own.
    size_t blank = std::min(text.find(' '), text.size());
    auto kind = std::ranges::find(kindNames, text.substr(0, blank));
    if (kind == std::end(kindNames))
        throw BadLine(line, "\"" + text + "\" begins with no kind of use");
    size_t at = std::min(text.find('@'), text.size());
    std::string target = text.substr(blank, at - blank);
    target.erase(0, target.find_first_not_of(' '));

    Use use = {};
    // The position counts from 0 but the first name belongs to kind 1, so "O" gives 1 and "W"
    // gives 3.
    use.kind = kind - std::begin(kindNames) + 1;
    if (at < text.size()) {
        // "6-7" gives 6 and 7; "6" alone is a single part, both front and back, and gives 6 and 6.
        std::vector<std::string> cycles = split(text.substr(at + 1), '-');
        use.fromCycle = number(line, cycles[0]);
        use.toCycle = number(line, cycles.back());
        if (cycles.size() > 2 || use.toCycle < use.fromCycle)
            throw BadLine(line, "\"" + text + "\" ends before it begins");
    }
    if (target.starts_with("opd")) {
        size_t colon = target.find(':');
        if (colon == std::string::npos || (colon > 3 && target[3] != '+'))
            throw BadLine(line, "\"" + target + "\" isn't opd:N or opd+K:N");
        // "opd:15" becomes first -1 and last 15, "opd+2:15" becomes first -3 and last 15. Counting
        // down from -1 keeps even "opd+0" negative.
        use.first = colon > 3 ? -1 - int(number(line, target.substr(4, colon - 4))) : -1;
        use.last = number(line, target.substr(colon + 1));
        return use;
    }
    // "A..B" becomes the ids of A and B, and a single name a range of one. The ids are those of
    // this family, so the use suits only tables of the same family.
    size_t dots = std::min(target.find(".."), target.size());
    auto id = [&](const std::string &name) {
        auto found = family.ids.find(name);
        if (found == family.ids.end())
            throw BadLine(line, "these chips have no resource \"" + name + "\"");
        return found->second;
    };
    use.first = id(target.substr(0, dots));
    use.last = dots < target.size() ? id(target.substr(dots + 2)) : use.first;
    return use;
}

std::vector<Use> readUses(const DataLine &line, const Family &family, const std::string &text) {
    std::vector<Use> uses;
    // split removes the blanks around the parts, which readUse needs, as it expects the kind at
    // the very start. An empty part, as from a trailing comma, is refused there.
    for (const std::string &use : split(text, ','))
        uses.push_back(readUse(line, family, use));
    return uses;
}

// What stands behind the first `count` words.
std::string textBehind(const DataLine &line, size_t count) {
    // Each search starts behind the word before, so a word that occurs twice is found at its own
    // place. With count 3, "A - 0 W opd:15@6" gives " W opd:15@6".
    size_t place = 0;
    for (size_t i = 0; i < count; ++i)
        place = line.text.find(line.words[i], place) + line.words[i].size();
    return line.text.substr(place);
}

// Reads timing files line by line. A "table" line sets the tables, and so the family, that the
// next lines belong to; "uses" lines name lists; other lines become entries of the current tables.
// That context ends with the file, while entries_ goes on growing over the files.
class Reader {
public:
    explicit Reader(const std::vector<Family> &families)
        : families_(families), entries_(std::size(tableNames)) {}

    void read(const std::string &file) {
        tables_.clear();
        lists_.clear();
        for (const DataLine &line : readDataFile(file)) {
            if (line.words[0] == "table")
                readTable(line);
            else if (tables_.empty())
                throw BadLine(line, "stands in no table");
            else if (line.words[0] == "uses")
                readList(line);
            else
                readEntry(line);
        }
    }

    // For each table, in the order in which they were read.
    std::vector<std::vector<Entry>> &entries() { return entries_; }

private:
    void readTable(const DataLine &line) {
        tables_.clear();
        // The lists hold ids of the family before, so they can't be carried over to the next
        // tables.
        lists_.clear();
        for (size_t i = 1; i < line.words.size(); ++i) {
            auto name = std::ranges::find(tableNames, line.words[i], &TableName::name);
            if (name == std::end(tableNames))
                throw BadLine(line, "unknown table " + line.words[i]);
            const Family *family = &families_[static_cast<size_t>(name->family)];
            // Uses are resolved to ids once for all tables of the line. CV8120xx and CV9240xx
            // share a family and may stand together; KT7xxx and KT7x8x may not.
            if (!tables_.empty() && family != family_)
                throw BadLine(line, "the tables number their resources differently");
            family_ = family;
            tables_.push_back(name - std::begin(tableNames));
        }
        if (tables_.empty())
            throw BadLine(line, "expected: table NAME...");
    }

    void readList(const DataLine &line) {
        if (line.words.size() < 4 || line.words[2] != "=")
            throw BadLine(line, "expected: uses NAME = USE, ...");
        if (!lists_.emplace(line.words[1], readUses(line, *family_, textBehind(line, 3))).second)
            throw BadLine(line, "the list " + line.words[1] + " stands twice");
    }

    void readEntry(const DataLine &line) {
        if (line.words.size() < 4)
            throw BadLine(line, "expected: MNEMONIC FORMAT FLAGS USES");
        Entry entry = {
            line.words[0], line.words[1] == "-" ? "" : line.words[1], number(line, line.words[2]), {}};
        // A use written out has a blank between kind and target, so it brings the line to at least
        // five words; a single fourth word must be the name of a list.
        if (line.words.size() > 4) {
            entry.uses = readUses(line, *family_, textBehind(line, 3));
        } else {
            auto list = lists_.find(line.words[3]);
            if (list == lists_.end())
                throw BadLine(line, "no list " + line.words[3] + " above");
            entry.uses = list->second;
        }
        for (size_t table : tables_)
            entries_[table].push_back(entry);
    }

    const std::vector<Family> &families_;
    std::vector<std::vector<Entry>> entries_;
    const Family *family_ = nullptr;                // of the tables that the next lines belong to
    std::vector<size_t> tables_;                    // and their positions
    std::map<std::string, std::vector<Use>> lists_; // by name
};

void writeEntries(std::ostream &out, const std::vector<Entry> &entries) {
    std::set<std::string> sortedMnemonics;
    for (const Entry &entry : entries)
        sortedMnemonics.insert(entry.mnemonic);
    std::vector<std::string> mnemonics(sortedMnemonics.begin(), sortedMnemonics.end());
    Numbering<std::string> formats;
    Numbering<uint64_t> flags;
    Numbering<Use> uses;
    ListPool lists;
    out << "constexpr PackedEntry packedEntries[] = {\n";
    // formats, flags, uses and lists fill while the entries are printed, so their own arrays come
    // after this loop. An entry holds positions: mnemonic, start and length in useLists, format,
    // flags.
    for (const Entry &entry : entries) {
        std::vector<uint32_t> list;
        for (const Use &use : entry.uses)
            list.push_back(uses(use));
        out << "{" << std::ranges::lower_bound(mnemonics, entry.mnemonic) - mnemonics.begin() << ","
            << lists.add(list) << "," << list.size() << "," << formats(entry.format) << ","
            << flags(entry.flags) << "},\n";
    }
    out << "};\n";
    writeTexts(out, "mnemonic", mnemonics);
    writeTexts(out, "format", formats.values());
    writeNumbers(out, "useLists", lists.elements());
    out << "constexpr uint64_t flagWords[] = {\n";
    for (uint64_t word : flags.values())
        out << word << ",\n";
    out << "};\nconstexpr ResourceUse uses[] = {\n";
    for (const Use &use : uses.values())
        out << "{" << use.first << "," << use.last << ",UseKind(" << use.kind << ")," << use.fromCycle << ","
            << use.toCycle << "},\n";
    out << "};\n";
}

} // namespace

void makeTimings(const std::string &resourceFile, const std::vector<std::string> &files, std::ostream &out) {
    std::vector<Family> families = readRegistry(resourceFile);
    Reader reader(families);
    for (const std::string &file : files)
        reader.read(file);

    // Shared by the tables, so an entry that stands in several of them is stored once and just its
    // number is repeated.
    Numbering<Entry> numbers;
    std::string sorted, ranges;
    size_t first = 0;
    for (std::vector<Entry> &entries : reader.entries()) {
        // Of two entries with the same mnemonic and format the first one counts, so they keep their order.
        std::ranges::stable_sort(entries, [](const Entry &a, const Entry &b) {
            // Formats are compared by length alone, shorter first: the empty format comes in
            // front, while "AB" and "CD" stay in the order in which they were read.
            return std::pair(std::string_view(a.mnemonic), a.format.size()) <
                   std::pair(std::string_view(b.mnemonic), b.format.size());
        });
        for (const Entry &entry : entries)
            sorted += "AnalyzerEntry(" + std::to_string(numbers(entry)) + "),\n";
        ranges += "{" + std::to_string(first) + "," + std::to_string(entries.size()) + "},\n";
        first += entries.size();
    }
    writeEntries(out, numbers.values());
    out << "constexpr AnalyzerEntry sortedEntries[] = {\n" << sorted << "};\n";
    out << "constexpr EntryTable entryTables[] = {\n" << ranges << "};\n";
}
