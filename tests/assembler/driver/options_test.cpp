// What each option changes in the code or in what is said about it, with the timings of the chip behind it.
#include "Source/common/elf32.h"
#include "tests/assembler/library.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

// The bytes of the object's first section.
std::string codeOf(const std::string &object) {
    ElfHeader header;
    ElfSectionHeader section;
    std::memcpy(&header, object.data(), sizeof header);
    // Skips one header: section 0 of an ELF file is the null section, so the first real one has
    // index 1. The bytes are copied because a place within a string needn't be aligned for the
    // struct.
    std::memcpy(&section, object.data() + header.sectionHeaderOffset + sizeof section, sizeof section);
    std::string text;
    for (const char byte : object.substr(section.fileOffset, section.size)) {
        char digits[4];
        // Where char is signed, a byte such as 0xBF would print as FFFFFFBF without the cast. The
        // four characters hold two digits, the blank and the closing zero.
        std::snprintf(digits, sizeof digits, "%02X ", static_cast<unsigned char>(byte));
        text += digits;
    }
    return text;
}

// Without what all lines have in common.
std::string shorten(std::string log) {
    for (const std::string_view part : {"orvaAsm: ", " in file <>"})
        for (size_t found; (found = log.find(part)) != std::string::npos;)
            log.erase(found, part.size());
    return log;
}

TEST(Options, ChangeTheCode) {
    // NOP 6 becomes the single byte 50 by default, six bytes 07 with --noCompressedNOPs and 40 07
    // with --noFinalSlotCompression. The third byte of the jump changes along with it, to 01, 06
    // and 02, while NOP 3 is 20 in all three.
    constexpr std::string_view jump = "BRU.JMP I3\nNOP 6\nNOP 3";
    // What NOP SYNC becomes depends on the load before it: 50 by default, or 20 when a delay of 3
    // is forced, the same byte that NOP 3 gets. With -a it leaves no byte at all.
    constexpr std::string_view load = "LSU0.LD.32 I1, I2\nNOP SYNC";
    // On kt7x5x the three bytes of the jump grow to sixteen with -L, unless --noSlotAllPromo holds
    // that back.
    constexpr std::string_view label = "BRU.JMP I3\nx:";
    const struct {
        // The array behind each list lives as long as cases, because the list is initialized right
        // in its declaration. A list filled from a temporary elsewhere would dangle.
        std::initializer_list<const char *> options;
        std::string_view source;
        std::string_view code;
    } cases[] = {
        {{"--cv", "6540xx"}, jump, "47 19 01 50 20 "},
        {{"--cv", "6540xx", "--noCompressedNOPs"}, jump, "47 19 06 07 07 07 07 07 07 20 "},
        {{"--cv", "kt7310", "--noFinalSlotCompression"}, jump, "47 19 02 40 07 20 "},
        {{"--cv", "6540xx", "--forceDelaySlots", "2"}, "BRU.JMP I3\nNOP\nNOP\nNOP", "47 19 02 07 07 07 "},
        {{"--cv", "6540xx"}, load, "82 1D 04 01 50 "},
        {{"--cv", "6540xx", "--forceLoadDelay", "3"}, load, "82 1D 04 01 20 "},
        {{"--cv", "6540xx", "-a"}, load, "82 1D 04 01 "},
        {{"--cv", "kt7x5x"}, label, "47 19 00 "},
        {{"--cv", "kt7x5x", "-L"}, label, "BF 00 10 19 00 00 00 00 00 00 00 00 00 00 00 00 "},
        {{"--cv", "kt7x5x", "-L", "--noSlotAllPromo"}, label, "47 19 00 "},
        {{"--cv", "kt7310", "-L"}, label, "47 19 00 "}, // as if --noSlotAllPromo were given
    };
    const AssemblerLibrary library;
    for (const auto &[options, source, code] : cases) {
        const auto result = library.assemble(options, std::string(".code\n").append(source));
        // The last option tells the cases apart in a failure message.
        EXPECT_EQ(codeOf(result.object), code) << options.end()[-1] << ": " << source;
        // This covers --noFinalSlotCompression on kt7310 too, while process_test.cpp expects
        // warning 39 for that switch on 6540xx.
        EXPECT_EQ(result.log, "");
        library.freeResults();
    }
}

TEST(Options, ChangeWhatIsSaid) {
    constexpr std::string_view source =
        ".code\nNOP\n.short 0x12345, 1.0\nPEU.PC1I EQ || SAU.MUL.I32 I1, I2, I3\n"
        "NOP\nPEU.PC1I NEQ || IAU.ADD I1, I2, I3";
    const std::string loss =
        "WARNING 45: Conversion from 'int' to 'short', possible loss of data at line 3\n";
    const std::string mismatch = "WARNING 44: Type mismatch from 'F32' to 'short' at line 3\n";
    const std::string conflict = "WARNING 38: Instruction IAU.ADD may be conflicting: \n"
                                 " I1 is already written at this cycle by SAU.MUL.I32 at line 4 at line 6\n";
    const struct {
        std::initializer_list<const char *> options;
        std::string log;
        // What process returns: the number of warnings turned into errors, 2 from the assembler, 1
        // from the analyser, or 3 together.
        int32_t errors;
    } cases[] = {
        {{"--cv", "6540xx"}, loss + mismatch, 0},
        {{"--cv", "6540xx", "-W38"}, loss + mismatch + conflict, 0},
        {{"--cv", "6540xx", "-W38", "-a"}, loss + mismatch, 0},
        {{"--cv", "6540xx", "-W38", "-w"}, "", 0},
        {{"--cv", "6540xx", "-W38", "-Wno-45"}, mismatch + conflict, 0},
        {{"--cv", "6540xx", "-W38", "-Werror=asm"},
         loss + mismatch + conflict + "INFO: Assembly warnings treated as errors.\n",
         2},
        {{"--cv", "6540xx", "-W38", "-Werror"},
         loss + mismatch + conflict +
             "INFO: Assembly warnings treated as errors.\nINFO: Analyser warnings treated as errors.\n",
         3},
        {{"--cv", "6540xx", "-W38", "-Werror=analyzer"},
         loss + mismatch + conflict + "INFO: Analyser warnings treated as errors.\n",
         1},
    };
    const AssemblerLibrary library;
    for (const auto &[options, log, errors] : cases) {
        const auto result = library.assemble(options, source);
        EXPECT_EQ(shorten(result.log), log);
        EXPECT_EQ(result.value, errors) << log;
        library.freeResults();
    }
    // NOP 3 takes a single byte, so the next instruction is listed at address 1.
    EXPECT_EQ(shorten(library.assemble({"--cv", "6540xx", "--list"}, ".code\nNOP 3\nNOP").log),
              "INFO: 00000000: NOP 3\nINFO: 00000001: NOP\n");
    // One for the warning about 300, which doesn't fit a byte, and one for the unknown operation
    // x.
    EXPECT_EQ(library.assemble({"--cv", "6540xx", "-Werror"}, ".code\n.byte 300\nx").value, 2);
    // Code with errors isn't analyzed.
    EXPECT_EQ(
        shorten(library.assemble({"--cv", "6540xx"}, ".code\nIAU.ADD I1, I2, I3 || LSU0.LDIL I1, 1\nx").log),
        "ERROR: Invalid operation \"x\" at line 3\n");
}

} // namespace
