// Assembles sources of growing size with orvaAsm and with the system's own assembler, in turn and on one
// core, and prints lines a second, and for each line the peak memory of both and the size of our text. Both
// get the same number of instruction lines. The last rows show the analyzer beside a run without it.
#include "platform/library.h"

#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

namespace {

// Registers are numbers from "first" on; %1 and %2 stand for two of them, %3 for a small number.
struct Language {
    // Written once, as the first line of the source.
    const char *codeSection;
    // Taken in turn: line number index uses pattern index % 8.
    std::array<const char *, 8> instructions;
    int firstRegister;
    int registerCount;
};

// The eight patterns match those of x86 one by one: a load, an addition of a number, two vector
// additions, a comparison, a store, a subtraction and a constant. Change one language only
// together with the other, or the rows no longer compare like with like.
constexpr Language vexla = {".code .text\n",
                            {"LSU0.LD.32 I%1, I%2\n", "IAU.ADD I%1, I%2, %3\n", "SAU.ADD.F32 I%1, I%2, I%1\n",
                             "VAU.ADD.I16 V%1, V%2, V%1\n", "CMU.CMII.I32 I%1, I%2\n",
                             "LSU1.ST.32 I%1, I%2\n", "IAU.SUB I%1, I%2, I%1\n", "LSU0.LDIL I%1, %3\n"},
                            0,
                            31};
// Conditions under which each second line overwrites the result of the first in the same cycle.
constexpr Language predicates = {
    ".code .text\n",
    {"PEU.PC1I EQ || VAU.MUL.F32 V1, V2, V3\n", "PEU.PC1I NEQ || VAU.ADD.I32 V1, V2, V3\n",
     "PEU.PC1I EQ || VAU.MUL.F32 V4, V2, V3 || LSU0.LDO.32 I%1, I%2, 4\n",
     "PEU.PC1I NEQ || VAU.ADD.I32 V4, V2, V3 || LSU1.LDO.32 I%1, I%2, 8\n",
     "PEU.PC1I EQ || VAU.MUL.F32 V1, V2, V3\n", "PEU.PC1I NEQ || VAU.ADD.I32 V1, V2, V3\n",
     "PEU.PC1I EQ || VAU.MUL.F32 V4, V2, V3 || IAU.ADD I%1, I%2, %3\n",
     "PEU.PC1I NEQ || VAU.ADD.I32 V4, V2, V3 || IAU.SUB I%1, I%2, %3\n"},
    0,
    31};
// Registers 8 to 15, because only these have numbers for names in both forms used here, as in %r8
// and %r8d.
constexpr Language x86 = {".text\n",
                          {"movl (%r%2), %r%1d\n", "addl $%3, %r%1d\n", "addss %xmm%2, %xmm%1\n",
                           "paddw %xmm%2, %xmm%1\n", "cmpl %r%2d, %r%1d\n", "movl %r%1d, (%r%2)\n",
                           "subl %r%2d, %r%1d\n", "movl $%3, %r%1d\n"},
                          8,
                          8};

// A zero in the last two fields means that the source gets no symbols or no sections of its own.
struct Case {
    const char *name;
    int lines;
    int linesPerSymbol;
    int linesPerSection;
};

// 1,000,000 lines with a symbol every 10 make 100,000 symbols, and 600,000 lines with a section
// every 10 make 60,000 sections. main takes the third entry by its index for the analyzer's rows,
// so new cases belong behind it.
constexpr Case cases[] = {
    {"instructions", 10'000, 0, 0},    {"instructions", 100'000, 0, 0},
    {"instructions", 1'000'000, 0, 0}, {"100,000 symbols", 1'000'000, 10, 0},
    {"6,000 sections", 60'000, 0, 10}, {"60,000 sections", 600'000, 0, 10},
};

// Index 40 takes pattern 0. With 31 registers from 0 on the operands are 40 % 31 = 9 and 13 % 31 =
// 13, which gives "LSU0.LD.32 I9, I13"; with the 8 registers of x86 they are 0 and 5, moved up by
// 8, which gives "movl (%r13), %r8d".
void writeInstruction(std::FILE *file, const Language &language, int index) {
    const int operands[] = {index % language.registerCount, index / 3 % language.registerCount, index % 31};
    for (const char *at = language.instructions[index % 8]; *at != '\0'; ++at) {
        // Only a percent sign before 1, 2 or 3 stands for an operand. Those of x86's own register
        // names, as in %xmm, are copied like other characters.
        if (*at == '%' && at[1] >= '1' && at[1] <= '3') {
            // Steps onto the digit, so that the loop goes on behind it. The first two operands are
            // registers and start at firstRegister; the third is a plain number.
            const int operand = *++at - '1';
            std::fprintf(file, "%d", operands[operand] + (operand < 2 ? language.firstRegister : 0));
        } else {
            std::fputc(*at, file);
        }
    }
}

void writeSource(const std::string &path, const Language &language, const Case &source) {
    std::FILE *file = std::fopen(path.c_str(), "w");
    std::fputs(language.codeSection, file);
    for (int index = 0; index != source.lines; ++index) {
        // The index in the name makes each section a new one: .text.0, .text.10 and so on. The
        // symbols below work the same way.
        if (source.linesPerSection != 0 && index % source.linesPerSection == 0)
            std::fprintf(file, ".section .text.%d, \"ax\", @progbits\n", index);
        if (source.linesPerSymbol != 0 && index % source.linesPerSymbol == 0)
            std::fprintf(file, "symbol%d:\n", index);
        writeInstruction(file, language, index);
    }
    std::fclose(file);
}

struct Cost {
    double seconds; // of processor time
    double bytes;   // at the peak
};

// Takes a copy of the command, since execvp needs a null pointer at the end of the list.
Cost run(std::vector<const char *> command) {
    command.push_back(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        execvp(command[0], const_cast<char *const *>(command.data()));
        // Reached only if execvp fails. _exit leaves alone the output buffers copied from the
        // parent, which exit would write a second time. The parent sees a status other than 0 and
        // stops the benchmark.
        _exit(127);
    }
    int status = 0;
    rusage usage{};
    // wait4 reports the use of this one child; getrusage would lump together all children so far.
    wait4(child, &status, 0, &usage);
    if (status != 0) {
        std::fprintf(stderr, "%s failed\n", command[0]);
        std::exit(1);
    }
    const auto seconds = [](const timeval &time) { return time.tv_sec + time.tv_usec * 1e-6; };
    // User and system time together, so waiting for the disk doesn't count. Linux gives ru_maxrss
    // in units of 1024 bytes.
    return {seconds(usage.ru_utime) + seconds(usage.ru_stime), usage.ru_maxrss * 1024.0};
}

// The best of several runs, in turn, so that other work on the machine hits both.
std::pair<Cost, Cost> compare(const std::vector<const char *> &one, const std::vector<const char *> &other) {
    const auto better = [](const Cost &left, const Cost &right) {
        // Time and memory are minimized apart and may come from different runs.
        return Cost{std::min(left.seconds, right.seconds), std::min(left.bytes, right.bytes)};
    };
    // Nine runs of each command with those below. Braces evaluate from left to right, which keeps
    // the two commands taking turns.
    std::pair<Cost, Cost> best = {run(one), run(other)};
    for (int repetition = 0; repetition != 8; ++repetition)
        best = {better(best.first, run(one)), better(best.second, run(other))};
    return best;
}

void printRow(const char *name, int lines, const std::pair<Cost, Cost> &costs, uintmax_t textSize) {
    const auto [our, their] = costs;
    // The ratio is above 1 if the first command is the faster one: 0.5 s against 2 s prints 4.0,
    // and 1,000,000 lines in 0.5 s print 2000000/s.
    std::printf("%-24s %9d %10.0f/s %10.0f/s %6.1f %6.0f %6.0f %6.0f\n", name, lines, lines / our.seconds,
                lines / their.seconds, their.seconds / our.seconds, our.bytes / lines, their.bytes / lines,
                static_cast<double>(textSize) / lines);
}

} // namespace

int main() {
    cpu_set_t cores;
    CPU_ZERO(&cores);
    CPU_SET(0, &cores);
    // Comes before the first fork, because children inherit the core they may run on.
    sched_setaffinity(0, sizeof cores, &cores);

    // The process number keeps benchmarks that run at the same time out of each other's files.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("beside_as" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string tool = platform::ownFolder() / "orvaAsm";
    // The commands below hold pointers into these strings, so the strings must stay unchanged as
    // long as the commands are used.
    const std::string ours = folder / "ours.s", theirs = folder / "theirs.s", object = folder / "object.o";
    std::printf("%-24s %9s %12s %12s %6s %20s\n", "source", "lines", "orvaAsm", "as", "times",
                "bytes a line, text");
    const std::vector<const char *> quick = {tool.c_str(), "--cv", "6540xx",      "-a",
                                             ours.c_str(), "-o",   object.c_str()};
    for (const Case &source : cases) {
        writeSource(ours, vexla, source);
        writeSource(theirs, x86, source);
        printRow(source.name, source.lines,
                 compare(quick, {"as", "--64", theirs.c_str(), "-o", object.c_str()}),
                 std::filesystem::file_size(ours));
    }
    // The same as quick but for "-a", so the last rows show what leaving out that option costs.
    const std::vector<const char *> thorough = {tool.c_str(), "--cv", "6540xx",
                                                ours.c_str(), "-o",   object.c_str()};
    const Case &plain = cases[2];
    // The loop has left the source with 60,000 sections in this file. In these rows both commands
    // read the same file, and the columns meant for the system's assembler show the quick run.
    writeSource(ours, vexla, plain);
    printRow("with the analyzer", plain.lines, compare(thorough, quick), std::filesystem::file_size(ours));
    writeSource(ours, predicates, plain);
    printRow("the analyzer, predicates", plain.lines, compare(thorough, quick),
             std::filesystem::file_size(ours));
    std::filesystem::remove_all(folder);
}
