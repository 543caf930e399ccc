// Conflicts for every instruction that names part of a vector register.
#include "assembler/tables/forms.h"
#include "assembler/tables/timings.h"
#include "tests/assembler/library.h"

#include <gtest/gtest.h>

#include <cctype>
#include <map>
#include <optional>
#include <set>
#include <sstream>

using namespace tables;
using enum FieldKind;

namespace {

struct Chip {
    const char *name;
    FormTableId forms;
    TimingTableId timings;
    int vectorBytes;
};

constexpr Chip chips[] = {
    {"kt7x8x", FormTableId::KT7x8x, TimingTableId::KT7x8x, 16},
    {"6540xx", FormTableId::CV6470xx, TimingTableId::CV6470xx, 16},
    {"8130xx", FormTableId::CV8120xx, TimingTableId::CV8120xx, 64},
    {"9250xx", FormTableId::CV9240xx, TimingTableId::CV9240xx, 64},
};

// The bytes that an instruction says it writes: 4 for LSU0.LDO.32 and CMU.CP.32.F16.U8S.
std::optional<int> writtenBytes(std::string_view mnemonic) {
    const size_t width = mnemonic.find('.', mnemonic.find('.') + 1) + 1;
    if (width == 0 || !std::isdigit(mnemonic[width]))
        return std::nullopt;
    return std::stoi(std::string(mnemonic.substr(width))) / 8;
}

struct Write {
    std::string instruction; // empty if the form doesn't write a vector element
    std::string format;      // of its operands in the timings
};

Write write(InstructionForm form, int element) {
    std::map<uint32_t, std::pair<std::string, char>> operands;
    for (size_t i = 0; i < form.fieldCount(); ++i) {
        const auto [kind, width, operand] = form.field(i);
        if (kind == VectorPartWrite)
            operands[operand] = {"V1." + std::to_string(element), 'c'};
        else if (kind == VectorPartRead)
            operands[operand] = {"V2.0", 'c'};
        else if (kind == VectorRead)
            operands[operand] = {"V2", 'v'};
        else if (kind == IntegerPartRead)
            operands[operand] = {"I2.0", 'r'};
        else if (kind == IntegerRead || kind == IntegerWrite)
            operands[operand] = {"I2", 'i'};
        else if (Unsigned <= kind && kind <= SignedBy32)
            operands[operand] = {"0", 'm'};
        else if (kind == Window)
            operands[operand] = {"WINDOW_C", 'm'};
    }
    Write result{std::string(form.mnemonic()), ""};
    for (const auto &[number, operand] : operands) {
        result.instruction += (number == 0 ? " " : ", ") + operand.first;
        result.format += operand.second;
    }
    return result.instruction.find(" V1.") != std::string::npos ? result : Write{};
}

// The cycle in which the first operand gets its value, if there are timings for all of them.
std::optional<int> writeCycle(TimingTableId timings, std::string_view mnemonic, std::string_view format) {
    for (AnalyzerEntry entry : findAnalyzerEntries(timings, mnemonic))
        if (entry.format() == format)
            return entry.use(0).fromCycle;
    return std::nullopt;
}

} // namespace

// Each form that writes an element meets writes of single bytes in and around it.
TEST(Analyzer, VectorElementsCoverWhatIsWritten) {
    constexpr int linesPerCase = 4;
    const AssemblerLibrary library;
    for (const Chip &chip : chips) {
        std::string source = ".code .text\n";
        std::vector<std::string> cases;
        std::set<size_t> expected, found;
        for (InstructionForm form : forms(chip.forms)) {
            const int size = writtenBytes(form.mnemonic()).value_or(chip.vectorBytes);
            const int element = chip.vectorBytes / size / 2;
            const auto [instruction, format] = write(form, element);
            const std::optional<int> cycle = writeCycle(chip.timings, form.mnemonic(), format);
            if (instruction.empty() || size == chip.vectorBytes || !cycle)
                continue;
            const int first = element * size, behind = first + size;
            for (int byte : {first - 1, first, behind - 1, behind}) {
                if (byte == chip.vectorBytes)
                    continue;
                if (first <= byte && byte < behind)
                    expected.insert(cases.size());
                const std::string other =
                    (instruction.starts_with("LSU1") ? "LSU0.CP.8 V1." : "LSU1.CP.8 V1.") +
                    std::to_string(byte) + ", V3.0\n";
                cases.push_back(instruction + " and " + other);
                source += instruction + (*cycle == 0 ? " || " + other + "\n\n" : "\n") +
                          (*cycle > 1 ? "NOP " + std::to_string(*cycle - 1) : "") +
                          (*cycle > 0 ? "\n" + other : "") + "NOP 15\n";
            }
        }
        const auto result = library.assemble({"--cv", chip.name}, source);
        std::istringstream log(result.log);
        for (std::string line; std::getline(log, line);)
            if (const size_t place = line.rfind("at line "); place != std::string::npos)
                found.insert((std::stoul(line.substr(place + 8)) - 2) / linesPerCase);
        library.freeResults();

        EXPECT_GT(cases.size(), 400u) << chip.name;
        for (size_t i = 0; i < cases.size(); ++i)
            EXPECT_EQ(found.contains(i), expected.contains(i)) << chip.name << ": " << cases[i];
    }
}
