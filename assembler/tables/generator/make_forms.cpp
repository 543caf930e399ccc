// forms/*.txt: how instructions are encoded.
#include "assembler/tables/generator/make_tables.h"

#include "assembler/tables/forms.h"
#include "assembler/tables/functional_units.h"
#include "assembler/tables/generator/arrays.h"
#include "assembler/tables/generator/data_file.h"
#include "assembler/text/operands.h"

#include <algorithm>
#include <map>
#include <set>
#include <span>

using tables::FieldKind;

namespace {

struct Kind {
    std::string_view notation;
    FieldKind kind;
    std::string_view name;
};

#define KIND(notation, name)                                                                                 \
    { notation, FieldKind::name, #name }
// readField searches this table by notation and FormArrays::write by kind. The latter doesn't
// check for a miss, which holds because fields get their kind from a row of this table. A new
// FieldKind needs a row here before data files can use it.
constexpr Kind kinds[] = {
    KIND("D", Constant),
    KIND("X", Zeros),
    KIND("BS", BranchSize),
    KIND("0x", Unsigned),
    KIND("0xi", UnsignedLessOne),
    KIND("0xl", UnsignedLog2),
    KIND("0xp", UnsignedPositive),
    KIND("0X", Signed),
    KIND("0X2", SignedBy2),
    KIND("0X4", SignedBy4),
    KIND("0X8", SignedBy8),
    KIND("0X16", SignedBy16),
    KIND("0X32", SignedBy32),
    KIND("IR", IntegerRead),
    KIND("IW", IntegerWrite),
    KIND("IRR", IntegerPartRead),
    KIND("IRW", IntegerPartWrite),
    KIND("VR", VectorRead),
    KIND("VW", VectorWrite),
    KIND("VRR", VectorPartRead),
    KIND("VRW", VectorPartWrite),
    KIND("IE", IntegerElement),
    KIND("IH", IntegerHalf),
    KIND("IHL", IntegerHalfOneHot),
    KIND("VE", VectorElement),
    KIND("VEI", VectorElementIsZero),
    KIND("VH", VectorHalf),
    KIND("As", ScalarAccumulator),
    KIND("Av", VectorAccumulator),
    KIND("E", Window),
    KIND("F", FloatConstant),
    KIND("P", Condition),
    KIND("T", SpecialRegister),
    KIND("S", Slots),
    KIND("C", Combine),
    KIND("M", SwizzleOrConstant),
    KIND("N1", Signs1),
    KIND("N2", Signs2),
    KIND("N4", Signs4),
    KIND("N8", Signs8),
    KIND("O2", LaneOperations2),
    KIND("O4", LaneOperations4),
    KIND("U", Octal4),
    KIND("Z", Octal8),
    KIND("W", Lanes4),
    KIND("W2", Lanes2),
};
#undef KIND

// In the order of FormTableId.
constexpr std::string_view tableNames[] = {
    "Kalmira2", "KT7x8x", "CV6130xx", "CV6130xx_nn", "CV6470xx", "CV6470xx_nn", "CV8120xx", "CV9240xx",
};

// In bits: the widest slot of a bundle, the byte of layout and size code, and the zeros with which a few
// forms begin, which need no room in the slot.
constexpr uint64_t widestForm = 44;
constexpr uint64_t mostOperands = Operands::Capacity;

// For a Constant, value holds the bits; for the other kinds it is an index below mostOperands. The
// ordering lets Numbering use a field as a map key, so equal fields are stored once.
struct Field {
    FieldKind kind;
    uint64_t value;
    uint64_t width;
    auto operator<=>(const Field &) const = default;
};

struct Form {
    std::string mnemonic;
    std::vector<Field> fields;
    auto operator<=>(const Form &) const = default;
};

using Group = std::vector<Form>;

// Groups by name, with a record of those that no table has asked for yet. makeForms refuses
// leftovers at the end, so a forgotten group doesn't vanish silently.
struct Groups {
    std::map<std::string, Group> groups;
    std::set<std::string> unused;

    void add(const DataLine &line, const std::string &name, const Group &group) {
        if (!groups.emplace(name, group).second)
            throw BadLine(line, "group " + name + " stands twice");
        unused.insert(name);
    }
    const Group &use(const DataLine &line, const std::string &name) {
        auto found = groups.find(name);
        if (found == groups.end())
            throw BadLine(line, "no group " + name);
        unused.erase(name);
        return found->second;
    }
};

// Reads one field, such as "D:5:3" for the constant 5 in 3 bits or "IR:0:6" for operand 0 in 6
// bits.
Field readField(const DataLine &line, const std::string &text) {
    std::vector<std::string> parts = split(text, ':');
    if (parts.size() != 3)
        throw BadLine(line, "\"" + text + "\" isn't kind:value:width");
    const Kind *kind = std::ranges::find(kinds, parts[0], &Kind::notation);
    if (kind == std::end(kinds))
        throw BadLine(line, "unknown kind \"" + parts[0] + "\"");
    Field field = {kind->kind, number(line, parts[1]), number(line, parts[2])};
    // Must come before the shift below, which is undefined for a width of 64 or more.
    if (field.width > widestForm)
        throw BadLine(line, "\"" + text + "\" is too wide");
    // 5 >> 3 is 0, so 5 fits into 3 bits; 8 >> 3 is 1, so 8 is refused.
    if (field.kind == FieldKind::Constant && field.value >> field.width)
        throw BadLine(line, "constant " + parts[1] + " needs more than " + parts[2] + " bits");
    if (field.kind != FieldKind::Constant && field.value >= mostOperands)
        throw BadLine(line, "no operand " + parts[1]);
    return field;
}

Form readForm(const DataLine &line) {
    Form form = {line.words[0], {}};
    auto isOfUnit = [&](std::string_view unit) { return form.mnemonic.starts_with(unit); };
    if (form.mnemonic != "NOP" && std::ranges::none_of(functionalUnitNames, isOfUnit))
        throw BadLine(line, form.mnemonic + " begins with no unit");
    uint64_t width = 0;
    for (size_t i = 1; i < line.words.size(); ++i) {
        form.fields.push_back(readField(line, line.words[i]));
        width += form.fields.back().width;
    }
    // twin relies on this when it takes the last field.
    if (form.fields.empty())
        throw BadLine(line, form.mnemonic + " has no fields");
    if (width > widestForm)
        throw BadLine(line, form.mnemonic + " has " + std::to_string(width) + " bits");
    return form;
}

// The second load-store unit understands the same forms, with its own unit code in the closing constant.
Group twin(const DataLine &line, Group group) {
    // group is a copy, so the caller's forms for the first unit stay as they are.
    for (Form &form : group) {
        Field &unitCode = form.fields.back();
        if (!form.mnemonic.starts_with("LSU0.") || unitCode.kind != FieldKind::Constant)
            throw BadLine(line, form.mnemonic + " can't have a twin");
        // The check above guarantees that index 3 is the digit, so "LSU0.X" becomes "LSU1.X".
        form.mnemonic[3] = '1';
        // A closing constant of 2 becomes 9 in the twin. That fits into 4 bits, while in 3 bits 9
        // >> 3 leaves 1 and the group is refused.
        unitCode.value += 7;
        if (unitCode.value >> unitCode.width)
            throw BadLine(line, "the twin's constant doesn't fit");
    }
    return group;
}

bool hasVectorRegisterField(const Form &form) {
    return std::ranges::any_of(form.fields, [](const Field &field) {
        return field.kind == FieldKind::VectorRead || field.kind == FieldKind::VectorWrite ||
               field.kind == FieldKind::VectorPartRead || field.kind == FieldKind::VectorPartWrite;
    });
}

// The two tests complement each other: the first drops VAU forms whatever their fields are, the
// second drops forms of other units that read or write a vector register, whole or in part.
void removeVectorUnitForms(Group &forms) {
    std::erase_if(forms, [](const Form &form) {
        return form.mnemonic.starts_with("VAU") || hasVectorRegisterField(form);
    });
}

// Consecutive lines from a heading up to the next.
struct Section {
    // Both members point into the caller's vector of lines, which must outlive the section and
    // stay unchanged.
    const DataLine *head;
    std::span<const DataLine> lines;
};

std::vector<Section> sections(const std::vector<DataLine> &lines) {
    auto isHead = [](const DataLine &line) { return line.words[0] == "group" || line.words[0] == "table"; };
    std::vector<Section> result;
    for (size_t i = 0; i < lines.size();) {
        if (!isHead(lines[i]))
            throw BadLine(lines[i], "stands in no group or table");
        size_t end = i + 1;
        while (end < lines.size() && !isHead(lines[end]))
            ++end;
        // With headings at 0 and 3, the first section gets the two lines from 1 on. A heading
        // directly followed by another gets an empty span.
        result.push_back({&lines[i], std::span(lines).subspan(i + 1, end - i - 1)});
        i = end;
    }
    return result;
}

void readGroup(const Section &section, Groups &groups) {
    const DataLine &head = *section.head;
    bool hasTwin = head.words.size() == 3 && head.words[2] == "twin";
    if (head.words.size() != 2 && !hasTwin)
        throw BadLine(head, "expected: group NAME [twin]");
    const std::string &name = head.words[1];
    Group group;
    for (const DataLine &line : section.lines)
        group.push_back(readForm(line));
    if (group.empty())
        throw BadLine(head, "group " + name + " is empty");
    groups.add(head, name, group);
    // The twin of "lsu0_x" is stored as "lsu1_x". It is a group of its own, so some table must use
    // it too.
    if (hasTwin) {
        if (!name.starts_with("lsu0"))
            throw BadLine(head, "only a group of lsu0 has a twin");
        groups.add(head, "lsu1" + name.substr(4), twin(head, group));
    }
}

struct Table {
    // The order counts: formsOf lays the groups end to end, and of the forms of one mnemonic those
    // from an earlier group are tried first.
    std::vector<std::string> groups;
    bool lessVectors = false;
};

// "table NAME" lists groups. "table NAME like OTHER" has lines "GROUP for GROUP", and "less vectors" behind
// it leaves out what needs the vector unit.
Table readTable(const Section &section, const std::map<std::string, Table> &tables) {
    const std::vector<std::string> &words = section.head->words;
    Table table;
    if (words.size() == 2) {
        for (const DataLine &line : section.lines)
            table.groups.insert(table.groups.end(), line.words.begin(), line.words.end());
        return table;
    }
    table.lessVectors = words.size() == 6 && words[4] == "less" && words[5] == "vectors";
    // words[2] exists, because makeForms refuses headings with fewer than two words and those with
    // two were handled above.
    if (words[2] != "like" || (words.size() != 4 && !table.lessVectors))
        throw BadLine(*section.head, "expected: table NAME [like OTHER [less vectors]]");
    // makeForms adds the tables one by one, so a base has to stand earlier in the files, in the
    // order in which they are given.
    auto base = tables.find(words[3]);
    if (base == tables.end())
        throw BadLine(*section.head, "no table " + words[3] + " above");
    // The groups come with the replacements that the base made, but lessVectors isn't inherited: a
    // table like one with "less vectors" must say so itself.
    table.groups = base->second.groups;
    for (const DataLine &line : section.lines) {
        if (line.words.size() != 3 || line.words[1] != "for")
            throw BadLine(line, "expected: GROUP for GROUP");
        // The new group takes the position of the old one, so a, b, c with "d for b" gives a, d,
        // c. The next line sees that result and could replace d.
        auto place = std::ranges::find(table.groups, line.words[2]);
        if (place == table.groups.end())
            throw BadLine(line, words[3] + " has no group " + line.words[2]);
        *place = line.words[0];
    }
    return table;
}

Group formsOf(const Table &table, const DataLine &head, Groups &groups) {
    Group forms;
    for (const std::string &group : table.groups)
        std::ranges::copy(groups.use(head, group), std::back_inserter(forms));
    if (table.lessVectors)
        removeVectorUnitForms(forms);
    // Forms of one mnemonic are tried in the order of the groups.
    std::ranges::stable_sort(forms, {}, &Form::mnemonic);
    return forms;
}

// Collects the distinct forms of the tables, then prints them. number must have been called for
// the forms before write, which prints what has been numbered so far. The mnemonics must come
// sorted, which the std::set sees to, because write finds their positions by binary search.
class FormArrays {
public:
    explicit FormArrays(const std::set<std::string> &mnemonics)
        : mnemonics_(mnemonics.begin(), mnemonics.end()) {}

    size_t number(const Form &form) { return forms_(form); }

    void write(std::ostream &out) {
        writeTexts(out, "mnemonic", mnemonics_);
        Numbering<Field> fields;
        ListPool lists;
        out << "constexpr PackedForm packedForms[] = {\n";
        for (const Form &form : forms_.values()) {
            // A form is stored as the start of its field numbers in the pool, the position of its
            // mnemonic and the field count. If the pool holds 1, 4, 0, 7, a form with the fields
            // 4, 0, 7 gets start 1 and count 3.
            std::vector<uint32_t> list;
            for (const Field &field : form.fields)
                list.push_back(fields(field));
            size_t mnemonic = std::ranges::lower_bound(mnemonics_, form.mnemonic) - mnemonics_.begin();
            out << "{" << lists.add(list) << "," << mnemonic << "," << list.size() << "},\n";
        }
        out << "};\n";
        writeNumbers(out, "fieldLists", lists.elements());
        out << "constexpr EncodingField fields[] = {\n";
        for (const Field &field : fields.values()) {
            std::string_view kind = std::ranges::find(kinds, field.kind, &Kind::kind)->name;
            out << "{FieldKind::" << kind << "," << field.width << "," << field.value << "},\n";
        }
        out << "};\n";
    }

private:
    std::vector<std::string> mnemonics_;
    Numbering<Form> forms_;
};

void writeTables(std::ostream &out, const std::map<std::string, Group> &formsOfTables) {
    std::set<std::string> mnemonics;
    for (const auto &[name, forms] : formsOfTables)
        for (const Form &form : forms)
            mnemonics.insert(form.mnemonic);
    FormArrays arrays(mnemonics);
    // These wait in strings: they are printed behind the packed forms, which can't be printed
    // before the loop below has numbered them.
    std::string sorted, ranges;
    size_t first = 0;
    // Going by tableNames puts the ranges in the order of FormTableId; the map would sort them by
    // name.
    for (std::string_view name : tableNames) {
        auto table = formsOfTables.find(std::string(name));
        if (table == formsOfTables.end())
            throw std::runtime_error("there is no table " + std::string(name));
        for (const Form &form : table->second)
            sorted += "InstructionForm(" + std::to_string(arrays.number(form)) + "),\n";
        // A range is a start and a count: tables of 3 and 5 forms give {0,3} and {3,5}.
        ranges += "{" + std::to_string(first) + "," + std::to_string(table->second.size()) + "},\n";
        first += table->second.size();
    }
    arrays.write(out);
    out << "constexpr InstructionForm sortedForms[] = {\n" << sorted << "};\n";
    out << "constexpr FormTable formTables[] = {\n" << ranges << "};\n";
}

} // namespace

void makeForms(const std::vector<std::string> &files, std::ostream &out) {
    std::vector<std::vector<DataLine>> texts;
    std::vector<Section> tableSections;
    Groups groups;
    for (const std::string &file : files)
        texts.push_back(readDataFile(file));
    for (const std::vector<DataLine> &lines : texts)
        for (const Section &section : sections(lines)) {
            if (section.head->words.size() < 2)
                throw BadLine(*section.head, "has no name");
            // Tables wait until the groups of all files are read, so a table may name a group that
            // stands below it or in another file.
            if (section.head->words[0] == "table")
                tableSections.push_back(section);
            else
                readGroup(section, groups);
        }

    std::map<std::string, Table> tables;
    std::map<std::string, Group> formsOfTables;
    for (const Section &section : tableSections) {
        const std::string &name = section.head->words[1];
        if (std::ranges::find(tableNames, name) == std::end(tableNames))
            throw BadLine(*section.head, "unknown table " + name);
        if (tables.contains(name))
            throw BadLine(*section.head, "table " + name + " stands twice");
        // The right side of the assignment is evaluated first, so the name isn't in tables yet
        // while readTable searches there, and a table can't be like itself.
        const Table &table = tables[name] = readTable(section, tables);
        formsOfTables[name] = formsOf(table, *section.head, groups);
    }
    if (!groups.unused.empty())
        throw std::runtime_error("no table uses the group " + *groups.unused.begin());
    writeTables(out, formsOfTables);
}
