// What each directive leaves in the object.
#include "assembler/chips/platform.h"
#include "assembler/parser/parser.h"
#include "assembler/preprocessor/preprocessor.h"
#include "tests/assembler/test_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <sstream>

namespace {

// Assembles short sources held in memory and compares the section bytes, symbols, relocations,
// frames, line rows and messages that come out. Many tests hand a table of cases to check(), which
// runs each through assemble() and compares two texts; others keep the Assembled value and look
// into its object. assemble() sets up a new log, reader, preprocessor, assembler and parser for
// each source, so only the platform is shared. Expected messages count lines from the start of the
// source string, so adding a line to a case shifts them.
std::string hex(const std::vector<uint8_t> &bytes) {
    std::string text;
    for (uint8_t byte : bytes)
        text.append({"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]});
    return text;
}

struct Assembled {
    ObjectFile object;
    std::string messages; // without their prefix and the empty file's name

    // All sections that hold or reserve something: "NAME:BYTES ", with the size only of one without contents.
    std::string sections() const {
        std::string text;
        for (const Section &section : object.sections) {
            // Empty sections are left out, so an expected text of "" means that no section got a
            // byte.
            if (section.size() == 0)
                continue;
            text += section.name + ":";
            // The size is decimal and contents are hex: .data:4 is four reserved bytes, .data:04
            // one stored byte.
            text += section.type == NoBitsSection ? std::to_string(section.size()) : hex(section.data);
            text += " ";
        }
        return text;
    }
    const Section &section(std::string_view name) const {
        // The name must be that of a section in the object. If several have the same name, this is
        // the first of them.
        return *std::find_if(object.sections.begin(), object.sections.end(),
                             [name](const Section &section) { return section.name == name; });
    }
    const ElfSymbol &symbol(std::string_view name) const {
        return object.elfSymbols[object.findSymbol(name).value()];
    }
};

// The preprocessor goes through the whole source before the parser sees a line, and both write to
// the one object in the result, as does the assembler. budget must not exceed
// ExpansionLimits::Budget, since the difference taken below is unsigned.
Assembled assemble(std::string_view source, AsmOptions options = {},
                   uint64_t budget = ExpansionLimits::Budget) {
    options.chipVersion = parseChipVersion("6540xx");
    static const AsmPlatform platform = makePlatform(*options.chipVersion);
    std::ostringstream messages;
    Log::LogContext log(messages);
    SourceReader reader(log);
    // Uses up all but budget in advance, so that a small source can reach the limit. The default
    // makes the difference 0. The messages speak of 256 MiB whatever is left here.
    reader.limits.allow(ExpansionLimits::Budget - budget, {});
    Assembled result;
    SectionState section;
    Preprocessor preprocessor(log, reader, platform, result.object, options);
    preprocessor.addDefinitions(options.definitions);
    Kalmira2Assembler assembler(log, platform, result.object, section, nullptr, options);
    Parser parser(log, reader, assembler, platform, preprocessor.symbols(), result.object, section, options);
    parser.reset();
    if (reader.openBuffer(source.data(), source.size())) {
        preprocessor.run();
        // .abort leaves the parser through this exception. What came before is kept and still
        // finished below: .byte 1, .abort, .byte 2 gives 01.
        try {
            parser.run();
        } catch (const Parser::AbortEx &) {
        }
        assembler.finish();
    }
    result.messages = messages.str();
    // Each part is erased wherever it occurs, so "WARNING 45: " becomes "45: ". A file name that
    // isn't empty stays, and so do INFO and NOTE.
    for (std::string_view part : {"orvaAsm: ", "ERROR: ", "WARNING ", " in file <>"})
        for (size_t found; (found = result.messages.find(part)) != std::string::npos;)
            result.messages.erase(found, part.size());
    return result;
}

// Leaving out messages means that none may come, not that they go unchecked.
struct Case {
    std::string_view source;
    std::string_view sections;
    std::string_view messages = "";
};

template <size_t Count>
void check(const Case (&cases)[Count], std::string_view prologue = "") {
    for (const Case &test : cases) {
        Assembled result = assemble(std::string(prologue).append(test.source));
        EXPECT_EQ(result.sections(), test.sections) << test.source;
        EXPECT_EQ(result.messages, test.messages) << test.source;
    }
}

// Values are cut to the width of their directive, with a warning: 0x1FF in a .byte leaves FF. A
// float in a .word keeps its bits, so 1.0 is 0x3F800000 and reads 0000803F, low byte first. In
// (1/0), (3-1), b the failed division and the reference b still take a word of zeros each, around
// the 2.
TEST(Parser, DataDirectives) {
    // .fill cuts a size of 12 down to 8, hence the 0100000000000000 at the end of its case, and
    // 0xFFFFFFFF over 8 bytes is filled up with zeros. In strings \x4F is hex, \101 octal (41) and
    // \q just q (71). .string ends each of its strings with a zero: "a;b" "" gives 613B62, 00 and
    // 00. A section without contents takes zeros, which only add to its size: two bytes and .align
    // 4 make .data:4.
    check({
        {".data\n.byte 1, 2, 0x3 0b11", ".data:01020303 "},
        {".data\n.short 0x1234\n.longlong -2\n.int (2*3)", ".data:3412FEFFFFFFFFFFFFFF06000000 "},
        {".data\n.hword 1\n.int 2\n.long 3\n.single 1.0\n.float32 1.0",
         ".data:010002000000030000000000803F0000803F "},
        {".data\n.byte 0x1FF, -1", ".data:FFFF ",
         "45: Conversion from 'short' to 'byte', possible loss of data at line 2\n"
         "45: Conversion from 'longlong' to 'byte', possible loss of data at line 2\n"},
        {".data\n.word 1.0", ".data:0000803F ", "44: Type mismatch from 'F32' to 'int' at line 2\n"},
        {".data\n.float 1.5, 2.5F32\n.float16 1.0, 3F16", ".data:0000C03F00002040003C0042 "},
        {".data\n.float 1, x, 2.0", ".data:0000803F ",
         "45: Conversion from 'longlong' to 'F32', possible loss of data at line 2\n"
         "Invalid expression at line 2\n"},
        {".data\n.byte\n.float\n.word 1,,2\n.word a+b\n.word 1)", "",
         ".byte expression not defined at line 2\n.float expression not defined at line 3\n"
         "Invalid expression at line 4\nInvalid symbol arithmetics +\"a+b\" at line 5\n"
         "Too many close parentheses 1) at line 6\n"},
        {".data\n.word (1/0), (3-1), b", ".data:000000000200000000000000 ", "Division by zero at line 2\n"},
        {".data\n.ESC_DBRK\n.ascii \"ab\", c \"\" \"\\x4F\\101\\n\\q\\\"  \"\n.string \"a;b\" \"\"",
         ".data:016162634F410A71222020613B620000 "},
        {".data\n.ascii \"\\400\"\n.asciiz \"\\x\" \"a\"", ".data:006100 ",
         "Invalid escape sequence at line 2\nInvalid escape sequence at line 3\n"},
        {".data\n.fill 3, 2, 0x1234\n.fill 2\n.fill 1, 4, -1\n.fill 1, 8, 0xFFFFFFFF\n.fill 1,12,1",
         ".data:3412341234120000FFFFFFFFFFFFFFFF000000000100000000000000 "},
        {".data\n.fill x\n.fill 1,x\n.fill 1,1,x\n.fill 2147483647,8\n.fill 2147483647,0,1", "",
         "Invalid .fill syntax. Invalid repeat parameter at line 2\n"
         "Invalid .fill syntax. Invalid size parameter at line 3\n"
         "Invalid .fill syntax. Invalid value parameter at line 4\n"
         "The object would be larger than 2 GiB at line 5\n"},
        // Data needs a section, and one that has contents.
        {".byte 1\n.align 4\n.data", "", "Data outside of a section at line 1\n"},
        {".data\n.bss\n.byte 0,0\n.align 4\n.fill 2147483647\n.byte 1\n.word x", ".data:4 ",
         "The object would be larger than 2 GiB at line 5\nData in a section without contents at line 6\n"
         "Data in a section without contents at line 7\n"},
        // What a line doesn't spell out is limited, and the source ends there.
        {".data\n.byte 1\n.fill 300000000\n.align 1073741824\n.byte 2", ".data:01 ",
         "Fills, NOPs and repeated files make more than 256 MiB of data at line 3\n"},
    });
    EXPECT_EQ(assemble(".code\nNOP 1000000\nNOP 1000000\nNOP\nbogus", {}, 100'000).messages,
              "Fills, NOPs and repeated files make more than 256 MiB of data at line 3\n");
}

// What a line asks for can be far more than its text.
TEST(Parser, RepeatedWork) {
    std::string references = ".word a", numbers = ".longlong 1", floats = " .5";
    for (int index = 0; index != 1000; ++index) {
        references += ",a";
        numbers += ",1";
        floats += ",.5";
    }
    const std::string_view source =
        "Repeats, macros and symbols make more than 256 MiB of source at line 6\n";
    const std::string_view data = "Fills, NOPs and repeated files make more than 256 MiB of data at line 6\n";
    // A case without its own budget gets 1 << 20, or 1 MiB. The end goes behind the .endr: the
    // preprocessor has already read its .set x when the parser reaches the first .print x, so each
    // print shows 100,000 characters although x is defined last.
    const struct {
        std::string line;
        std::string_view messages;
        uint64_t budget = 1 << 20;
        std::string end = {};
    } cases[] = {
        {references, source},
        {numbers, source, 9 << 20},
        {".float" + floats, source, 40 << 20},
        {".float16" + floats, source, 30 << 20},
        {".label a", source},
        {".print \"" + std::string(2000, 'v') + '"', source, 30 << 20},
        {".print x", source, 1 << 20, ".set x " + std::string(100'000, 'v')},
        {".alias x y", source},
        {".section s", source},
        {"bogus", source},
        {"NOP 2000", data},
    };
    for (const auto &[line, messages, budget, end] : cases) {
        ::testing::internal::CaptureStdout();
        const Assembled result =
            assemble(".code\n.macro m\n" + line + "\n.endm\n.rept 8000\nm\n.endr\n" + end, {}, budget);
        ::testing::internal::GetCapturedStdout();
        EXPECT_TRUE(result.messages.ends_with(messages)) << line;
        EXPECT_LT(result.messages.size(), 1'000'000) << line;
    }
}

// Definitions that make of A0 a hundred items, doubled that many times.
std::string definitionsOfA0(std::string_view item, std::string_view joint, int doublings) {
    std::string text;
    // Each symbol names the next one twice, and that one is defined only later, so nothing grows
    // until A0 is used. With 13 doublings A0 then has 100 * 2^13 = 819,200 items.
    for (int step = 0; step != doublings; ++step) {
        const std::string next = "A" + std::to_string(step + 1);
        text.append(".set A" + std::to_string(step) + " ")
            .append(next)
            .append(joint)
            .append(next)
            .append("\n");
    }
    text.append(".set A" + std::to_string(doublings) + " ").append(item);
    for (int index = 1; index != 100; ++index)
        text.append(joint).append(item);
    return text.append("\n");
}

TEST(Parser, GeneratedExpressionsCountWithTheirOperands) {
    // 819,200 ones and the signs between them are some 1.6 million characters, far below the 10
    // MiB given here, so the operands have to count for more than their text.
    const std::string operands = definitionsOfA0("1", "+", 13);
    const std::string_view lines[] = {
        ".if A0\n.endif", ".set N (A0)", ".salign A0", ".size a, (A0)", ".code\nNOP (A0)",
    };
    for (std::string_view line : lines)
        EXPECT_TRUE(assemble(operands + std::string(line), {}, 10 << 20)
                        .messages.starts_with("Repeats, macros and symbols make more than 256 MiB of source"))
            << line;

    // A million ones make 1,999,999 characters against a budget of 1,048,576: what the source
    // spells out itself isn't charged. The sum is 0xF4240, or 40420F00 with the low byte first.
    std::string own = "1";
    for (int index = 1; index != 1'000'000; ++index)
        own += "+1";
    EXPECT_EQ(assemble(".data\n.fill 1, 4, (" + own + ")", {}, 1 << 20).sections(), ".data:40420F00 ");
}

TEST(Parser, MessagesCountBeforeTheirLineIsDone) {
    // Seven doublings make 12,800 items, each of which can bring a message. At 74 characters for a
    // conversion warning, the .float line could write over 900,000 characters if messages counted
    // only after their line.
    const std::string sources[] = {
        definitionsOfA0("1", " ", 7) + ".data\n.float A0",
        definitionsOfA0("1", " ", 7) + ".data\n.float16 A0",
        definitionsOfA0("1.5", " ", 7) + ".data\n.word A0",
        definitionsOfA0("\"\\x\"", " ", 7) + ".data\n.ascii A0",
        definitionsOfA0("N", "||", 7) + ".code\nA0",
        // One that is as long as its line.
        definitionsOfA0("n", "*", 12) + ".if A0\n.endif",
    };
    for (const std::string &source : sources) {
        const std::string messages = assemble(source, {}, 1 << 20).messages;
        EXPECT_NE(messages.find("Repeats, macros and symbols make more than 256 MiB"), std::string::npos)
            << source;
        EXPECT_LT(messages.size(), 200'000) << source;
    }
}

// Each of these lines once went through everything before it.
TEST(Parser, LongSourcesTakeLinearTime) {
    // Each string grows something that could be searched again for every line: the directories of
    // files, the symbols, and 100,000,000 zeros that a .bss has to get past before it finds the 1
    // behind them.
    std::string files, labels = ".code\n.Lfunc_begin0:\n.local a0",
                       zeros = ".data\na:\n.fill 100000000\n.byte 1\n";
    for (int index = 0; index != 100'000; ++index) {
        const std::string number = std::to_string(index);
        files += ".file " + std::to_string(index + 1) + " \"d" + number + "/f\"\n";
        labels += ",a" + number;
        zeros += index < 1000 ? ".bss\n" : "";
    }
    for (int index = 0; index != 100'000; ++index)
        labels += "\na" + std::to_string(index) + ":";
    EXPECT_EQ(assemble(files).object.fileTable.directories.size(), 100'000);
    EXPECT_EQ(assemble(labels).messages, "");
    EXPECT_TRUE(assemble(zeros).messages.ends_with("would lose at line 1004\n"));
}

TEST(Parser, IncludedBytes) {
    const TestFolder folder;
    std::filesystem::create_directory(folder.path / "subfolder");
    // Two bytes, FF and 0A. The temporary stream closes at the end of the statement, so the file
    // is complete before it is read.
    std::ofstream(folder.path / "x.bin") << "\xFF\n";
    AsmOptions options;
    options.includePaths = {folder.path.string()};
    // The first .incbin has no label before it and is refused. After a: and .byte 1 the .align 4
    // still holds, so 000000 fills up to offset 4, but the second file follows at 6 without a gap.
    Assembled result =
        assemble(".data\n.incbin x.bin\n.align 4\na:\n.byte 1\n.incbin \"x.bin\"\n.incbin x.bin\n"
                 ".incbin subfolder\n.incbin",
                 options);
    EXPECT_EQ(result.sections(), ".data:01000000FF0AFF0A ");
    EXPECT_EQ(result.messages,
              ".incbin object name not defined at line 2\nFile <subfolder> not found at line 8\n"
              "Invalid syntax for .incbin - missing name file at line 9\n");
}

TEST(Parser, CodeLines) {
    // Groups are evaluated first; one that can't be is left to the instruction.
    Assembled result = assemble(".code\nNOP (1+1)\nNOP (1\nNOP 1)\nIAU.ADD I1, I2, (x)\n.data\nNOP");
    // Only NOP (1+1) reaches the section, as one byte; the lines that bring a message leave
    // nothing in it.
    EXPECT_EQ(result.section(".text").size(), 1u);
    EXPECT_EQ(result.messages,
              "Too many open parentheses at line 3\nToo many close parentheses NOP 1) at line 4\n"
              "Invalid operator x at line 5\nInvalid number <(x)> at line 5\n"
              "Code lines inside a non .code section at line 7\n");
}

// As the page on the language sets both halves of a register.
TEST(Parser, Constants) {
    // LDIL takes the low 16 bits of the whole N, LDIH gets the high half worked out. -100000 is
    // 0xFFFE7960, hence 6079 in the first instruction and FEFF in the second.
    const std::string_view halves = "\n.code\nLSU0.LDIL I0, N\nLSU1.LDIH I0, ((N >> 16) & 0xFFFF)";
    EXPECT_EQ(assemble(".set N -100000" + std::string(halves)).sections(), ".text:820260798903FEFF ");
    EXPECT_EQ(assemble(".set N -2147483648" + std::string(halves)).sections(), ".text:8202000089030080 ");
    EXPECT_EQ(assemble(".set N 4" + std::string(halves)).sections(), ".text:8202040089030000 ");
    // 1.5 is 0x3FC00000 as a float. Both instructions get the same operand and each picks its own
    // half: 0000 and C03F.
    EXPECT_EQ(assemble(".code\nLSU0.LDIL I0, 1.5\nLSU1.LDIH I0, 1.5").sections(), ".text:820200008903C03F ");
}

// Lines that say nothing don't close a bundle, however many there are.
TEST(Parser, BundleThatStaysOpenForLong) {
    const std::string first = ".code\nLSU0.LDIL I1, 0x1234\n";
    const std::string last = "LSU0.LDIL I1, 0x5678";
    std::string markers;
    while (markers.size() < 500'000)
        markers += "# 1 \"a.c\"\n";
    EXPECT_EQ(assemble(first + markers + last).sections(), assemble(first + last).sections());
}

std::string relocations(const ObjectFile &object) {
    std::string text;
    for (const Relocation &relocation : object.relocations) {
        // symbolIndex counts in localSymbols for LocalData and in elfSymbols for the other kinds;
        // the wrong table would give an unrelated name.
        bool isLocal = relocation.kind == RelocationKind::LocalData;
        std::string_view name = isLocal ? std::string_view(object.localSymbols[relocation.symbolIndex].name)
                                        : object.nameOf(object.elfSymbols[relocation.symbolIndex]);
        text += std::to_string(relocation.offset) + "/" + std::to_string(relocation.width) + ":";
        text.append(name).append("+").append(std::to_string(relocation.addend)).append(" ");
    }
    return text;
}

TEST(Parser, References) {
    // b + 8 is split into a name and an addend, but sym - 4 and .L2-.L1 stay whole as names, with
    // an addend of 0. The prefix .I goes, so .Ia is a and .I.La is .La, while .I alone stays.
    // References aren't aligned: the 64-bit one behind two bytes is at offset 2.
    const struct {
        std::string_view data;
        std::string_view relocations;
        size_t size;
    } cases[] = {
        {".word sym", "0/32:sym+0 ", 4},
        {".word 1, a, b + 8, .L2-.L1\n.label a + 4", "4/32:a+0 8/32:b+8 12/32:.L2-.L1+0 16/32:a+4 ", 20},
        {".byte .L2-.L1, 5\n.longlong a", "0/8:.L2-.L1+0 2/64:a+0 ", 10},
        {".long sym - 4", "0/32:sym - 4+0 ", 4},
        {".word .I, .Ia", "0/32:.I+0 4/32:a+0 ", 8},
        {".word .La, .I.La", "0/32:.La+0 4/32:.La+0 ", 8},
        // A zero byte ends a name.
        {{".word \"a\0b\"", 11}, "0/32:\"a+0 ", 4},
    };
    for (const auto &test : cases) {
        Assembled result = assemble(std::string(".data\n").append(test.data));
        EXPECT_EQ(relocations(result.object), test.relocations);
        EXPECT_EQ(result.section(".data").size(), test.size);
        EXPECT_EQ(result.messages, "");
    }
}

// A name alone doesn't identify a section: .data .text makes a second .text beside the one for
// code, and .section .text, "ax" goes back to the first. Returning to .data adds to it, hence
// 0104.
TEST(Parser, Sections) {
    // A .data that holds only zeros can still become one without contents, so .byte 0 before and
    // after .bss makes .data:2. The next .data starts another section, and once that holds a 1,
    // .bss is refused and the 01 stays.
    check({
        {".code\n.data\n.byte 1\n.data .text\n.byte 2\n.section .text, \"ax\", @progbits\n.byte 3\n.data\n"
         ".byte 4",
         ".text:03 .data:0104 .text:02 "},
        // What follows in another section isn't in the branch's delay slots.
        {".code .other\n.code\nBRU.JMP I3\n.section .other, \"ax\", @progbits\nNOP 9",
         ".other:80 .text:471900 "},
        {".section my sec\n.section\n.code 0X10\n.debug x\n.section a, aw\n.section a, \"q\"\n"
         ".section a, \"\", \"@nobits\"",
         "",
         "Invalid section name at line 1\nInvalid section name at line 2\nInvalid section name at line 3\n"
         "Invalid debug section name at line 4\nInvalid section flags at line 5\n"
         "Invalid section flags at line 6\nInvalid section type at line 7\n"},
        {".data\n.byte 0\n.bss\n.byte 0\n.bss\n.data\n.byte 1\n.bss\n.code\n.bss\n.noload x",
         ".data:2 .data:01 ",
         "6: Section attribute already specified at line 5\n"
         "The section holds data already, which one without contents would lose at line 8\n"
         ".bss may exist only inside a .data section at line 10\nInvalid .bss/.noload syntax at line 11\n"},
        {".linkonce\n.linkonce discard\n.linkonce one_only\n.linkonce Discard", "",
         "15: Unsupported .linkonce type. Using default value ('discard') at line 3\n"
         "Invalid .linkonce type specificator at line 4\n"},
    });
    Assembled result = assemble(".section .my , \"awx\"\n.byte 1\n.section r,\"a\",@nobits,more\n.fill 9");
    EXPECT_EQ(result.section(".my").type, NoSection);
    EXPECT_EQ(result.section(".my").flags, 7u);
    EXPECT_EQ(result.section("r").reservedSize, 9u);
}

TEST(Parser, Alignment) {
    // Blocks don't nest: a .64 inside a .128, or the reverse, is refused, and the open block goes
    // on until its .endb.
    check({
        {".data\n.byte 1,2,3,4,5\n.align 8\n.byte 6\n.align 1\n.code\n.align 16",
         ".data:010203040500000006 "},
        {".data\n.align\n.align 0x10\n.align 16,0\n.align 0\n.align 12\n.align 2147483648", "",
         "Invalid .align specificator at line 2\nInvalid .align specifier at line 3\n"
         "Invalid .align specifier at line 4\nSymbol 0 is not a power of two at line 5\n"
         "Symbol 12 is not a power of two at line 6\nInvalid .align specifier at line 7\n"},
        {".code\n.128\n.64\n.endb\n.64\n.128\n.endb\n.endb\n.lalign x\n.data\n.64\n.128\n.endb\n.lalign\n"
         ".salign -1\n.salign",
         "",
         "Already in a 128 Bit Block at line 3\nAlready in a 64 Bit Block at line 6\n"
         "No previous start of 128 or 64 bit block at line 8\n"
         "Invalid alignment specificator (should be none) at line 9\n"
         ".64 found outside a .code section at line 11\n.128 found outside a .code section at line 12\n"
         ".endb found outside a .code section at line 13\n"
         ".lalign is valid for .code sections only at line 14\nInvalid .salign specificator at line 15\n"
         "Invalid .salign specificator at line 16\n"},
    });
    // A string takes the running alignment back, but not what the section has been promised.
    Assembled result = assemble(".data\n.align 16\n.string \"a\"\n.data b\n.salign 2*6\n.code\n.128");
    EXPECT_EQ(result.section(".data").alignment, 16u);
    // .salign takes an expression, whose value needn't be a power of two.
    EXPECT_EQ(result.section("b").alignment, 12u);
    EXPECT_EQ(result.section(".text").alignment, 16u);
}

TEST(Parser, Symbols) {
    // f begins behind 4 bytes and ends at 16, so . - f and end - f are both 12. Arithmetic on
    // plain numbers needs parentheses in a .size: (4*4) is taken here, 4*4 is refused further
    // below.
    Assembled result =
        assemble(".weak f\n.global g, h\n.local l\n.code\n.fill 4\nf:\n.fill 12\n.type f, @function\n"
                 ".size f, . - f\nend:\n.size g, end - f\n.size h, (4*4)\n.type g, @object\n.size .Lx, 4\n"
                 ".alias f2, f");
    EXPECT_EQ(result.messages, "");
    // Captures result by reference, so it describes whichever source was assigned to result last.
    auto describe = [&result](std::string_view name) {
        const ElfSymbol &symbol = result.symbol(name);
        return std::array<uint32_t, 4>{symbol.value, symbol.size, symbol.type(), symbol.binding()};
    };
    using Expected = std::array<uint32_t, 4>;
    EXPECT_EQ(describe("f"), (Expected{4, 12, FunctionType, WeakBinding}));
    EXPECT_EQ(describe("f2"), (Expected{4, 12, FunctionType, WeakBinding}));
    // Declared but never a label: the value stays Undefined, though size and type are kept.
    EXPECT_EQ(describe("g"), (Expected{ElfSymbol::Undefined, 12, ObjectType, GlobalBinding}));
    EXPECT_EQ(describe("h"), (Expected{ElfSymbol::Undefined, 16, NoType, GlobalBinding}));
    EXPECT_EQ(describe("l")[3], LocalBinding);
    EXPECT_EQ(assemble(".global .Ia\n.code\n.Ia:").symbol("a").binding(), GlobalBinding);
    EXPECT_EQ(assemble(".weak a,,b,").object.elfSymbols.size(), 3u); // with the null symbol
    // Where a function begins and ends says nothing about the labels of another section.
    result = assemble(".code a\n.type f, @function\nf:\ng:\n.code b\n.Lfunc_begin0:\nNOP\n.Lfunc_end0:");
    // .Lfunc_end0 is in section b, so f gets no size from it.
    EXPECT_EQ(describe("f"), (Expected{0, 0, FunctionType, GlobalBinding}));
    EXPECT_EQ(describe("g"), (Expected{0, 0, NoType, GlobalBinding}));
    result = assemble(".local f\n.code\nNOP\n.Lfunc_begin0:\nf:\nNOP\n.Lfunc_end0:");
    // The markers make f a function although no .type names it, and its size runs from 1 to
    // .Lfunc_end0 at 2. .local holds against the global binding that a label has without a
    // declaration.
    EXPECT_EQ(describe("f"), (Expected{1, 1, FunctionType, LocalBinding}));

    // A definition brings declarations past the preprocessor, and to where there are labels already.
    AsmOptions options;
    options.definitions = {{"EXPORT", ".global"}};
    result = assemble("EXPORT .La, f, g\n.code\n.Lb:\n.type f, @function\nEXPORT f .I.Lb", options);
    EXPECT_EQ(result.messages,
              "Confusing symbol declaration .La as both global and auto-hidden at line 1\n"
              "Confusing symbol declaration .I.Lb as both global and auto-hidden at line 5\n");
    EXPECT_EQ(describe("f"), (Expected{ElfSymbol::Undefined, 0, FunctionType, GlobalBinding}));
    EXPECT_EQ(describe("g"), (Expected{ElfSymbol::Undefined, 0, NoType, GlobalBinding}));
    EXPECT_EQ(assemble(".local \"a b\"").symbol("a b").binding(), LocalBinding);

    check({
        {".global u\n.data d\na:\n.data e\nb:\n.size a\n.size a, b - a\n.size a, q - a\n.size a, 4*4\n"
         ".size a, u - a",
         "",
         "Invalid syntax at line 6\n"
         "Symbols from expression b - a are defined in different sections at line 7\n"
         "Symbol q not defined at line 8\nInvalid syntax at line 9\nSymbol u not defined at line 10\n"},
        {".weak a, .Lx, b\n.type a\n.type a, function\n.alias a\n.size ,4", "",
         "Invalid weak symbol name.Lx at line 1\nInvalid syntax at line 2\n"
         "Invalid type attribute 'function' at line 3\nInvalid .alias arguments at line 4\n"
         "Invalid syntax at line 5\n"},
        {".global \" .Lx\", \" \"\n.code\n.Lx:", "",
         "Confusing symbol declaration .Lx as both global and auto-hidden at line 1\n"},
    });
}

TEST(Parser, Diagnostics) {
    // .nowarn 45, x, 44 silences 45 alone, as the list ends at the x, so 1.0 still brings 44.
    // .nowarnend takes back one .nowarn, and one too many is itself a warning. Silenced or not,
    // the bytes are the same: 300 is 0x12C and leaves 2C. A ; inside a closed string is text (3B).
    check({
        {".foo 1\n.Text\n# 12 \"a.c\"\n.err stop here\n.cfi_sections .debug_frame", "",
         "Unknown preprocessor directive \".foo\" at line 1\n"
         "Unknown preprocessor directive \".Text\" at line 2\nstop here at line 4\n"},
        {".data\n.byte 1 ; comment\n.nowarn 12;13\n.ascii \"a\",\";\\\";\"\n.ascii \"a;b", ".data:613B223B ",
         "Non C-Style comment used at line 2\nNon C-Style comment used at line 3\n"
         "Non C-Style comment used at line 5\n"},
        {".nowarn 45, x, 44\n.data\n.byte 300, 1.0\n.nowarnend\n.byte 300\n.nowarnend\n.nowarn low\n"
         ".nowarn\n.byte 300",
         ".data:2C002C2C ",
         "44: Type mismatch from 'F32' to 'byte' at line 3\n"
         "45: Conversion from 'short' to 'byte', possible loss of data at line 5\n"
         "20: .NOWARNEND has no effect at line 6\n30: Deprecated directive nowarn low at line 7\n"},
        {".data\n.nowarn\n.byte 300\n.nowarnend\n.byte 300", ".data:2C2C ",
         "45: Conversion from 'short' to 'byte', possible loss of data at line 5\n"},
        {".nolist\n.list\n.nolist\n.nolist", "",
         ".nolist exceeded the number of .list at line 1\n.nolist exceeded the number of .list at line 4\n"},
        {".data\n.byte 1\n.abort\n.byte 2", ".data:01 ", "INFO: Aborting assembly at line 3\n"},
        {".data\n.byte 1,2\n.csr\n.byte 3\n.print __CODE_SIZE__\n.print __LINE_NUMBER__\n.print X Y\n.print",
         ".data:010203 ",
         "46: Deprecated predefined symbol\"__CODE_SIZE__\"\nNOTE: Symbol <__CODE_SIZE__> = <1>\n"
         "46: Deprecated predefined symbol\"__LINE_NUMBER__\"\nNOTE: Symbol <__LINE_NUMBER__> = <6>\n"
         "NOTE: Symbol <X> = <UNDEFINED>\nInvalid syntax at line 8\n"},
    });
    // A version needs two parts; the missing ones become 0. A part that is refused ends it, and
    // those before stay: 1.2.x leaves 1.2.0.0.
    const struct {
        std::string_view version;
        std::string_view value;
        bool isValid;
    } versions[] = {
        {"2.1.0", "2.1.0.0", true},  {"3.4", "3.4.0.0", true},        {"1.123", "1.123.0.0", true},
        {"1.2.3.", "1.2.3.0", true}, {"1.123.4", "1.0.0.0", false},   {"1234.5", "0.0.0.0", false},
        {"1", "0.0.0.0", false},     {"1.2.3.4.5", "1.2.3.0", false}, {"1.2.x", "1.2.0.0", false},
    };
    for (const auto &test : versions) {
        std::string messages =
            assemble(std::string(".version ").append(test.version) + "\n.print __CODE_VERSION__").messages;
        EXPECT_NE(messages.find("<" + std::string(test.value) + ">"), std::string::npos) << messages;
        EXPECT_EQ(messages.find("Invalid version") == std::string::npos, test.isValid) << test.version;
    }
}

TEST(Parser, PrintedText) {
    ::testing::internal::CaptureStdout();
    assemble(".set N 4\n.set S \"a;\\x\"\n.print \"a\\tb\"\n.print \"n\" N\n.print \"n\" other\n.print "
             "N\n.print S");
    // The preprocessor turns .print N into a quoted text that already has the whole message in it.
    // So it arrives on the standard output instead of in the log, with the prefix that assemble()
    // strips only from the log.
    EXPECT_EQ(::testing::internal::GetCapturedStdout(),
              "a\tb\nn 4\nn\norvaAsm: NOTE: Symbol <N> = <4>\norvaAsm: NOTE: Symbol <S> = <\"a;\\x\">\n");
}

TEST(Parser, Frames) {
    Assembled result =
        assemble(".code\n.fill 0x40\n.cfi_startproc\n.cfi_def_cfa_offset 0\n.fill 8\n"
                 ".cfi_def_cfa_offset 16\n.fill 8\n.cfi_offset I30, -8\n.fill 0x10\n.cfi_endproc\n"
                 ".cfi_startproc\n.fill 300\n.cfi_offset v2, 8\n.data\n.fill 9");
    // ASSERT, because the lines below index both frames and must not run if one is missing.
    ASSERT_EQ(result.object.frames.size(), 2u);
    const FrameRecord &first = result.object.frames[0];
    // A distance comes before each change after the first and at the end: 0208 for each .fill 8,
    // 0210 for the last .fill 0x10. 1E is the 30 of I30.
    EXPECT_EQ(hex(first.instructions), "1300"
                                       "02081310"
                                       "0208111E78"
                                       "0210");
    // Counted from the section's start, so the first .fill is in it. The range is 8 + 8 + 0x10.
    EXPECT_EQ(first.start, 0x40u);
    EXPECT_EQ(first.range, 0x20u);
    // One that is open when its section is left ends there.
    const FrameRecord &second = result.object.frames[1];
    // 300 is 0x12C and doesn't fit in one byte, so its distance is 2C01 behind 03 instead of 02.
    EXPECT_EQ(hex(second.instructions), "032C01"
                                        "112178");
    EXPECT_EQ(second.range, 300u);
    EXPECT_EQ(result.messages, "29: Missing .cfi_endproc at line 14\n");

    // The second .cfi_startproc reports the frame that is still open and begins another, which is
    // reported at the end of the source, without a line.
    check({
        {".cfi_endproc\n.cfi_offset I1,4\n.cfi_def_cfa_offset 4\n.cfi_def_cfa_offset x\n.cfi_offset I32,4\n"
         ".cfi_offset I3.2,4\n.cfi_offset I3\n.code\n.cfi_startproc\n.cfi_startproc",
         "",
         "27: Invalid .cfi_endproc without .cfi_startproc at line 1\n"
         "28: Invalid .cfi_offset without .cfi_startproc at line 2\n"
         "26: Invalid .cfi_def_cfa_offset without .cfi_startproc at line 3\n"
         "Invalid offset specifier at line 4\nInvalid register name at line 5\n"
         "Invalid register name at line 6\nInvalid offset specifier at line 7\n"
         "29: Missing .cfi_endproc at line 10\n29: Missing .cfi_endproc\n"},
    });
}

// Writes each row as section+address=file:line, then n if it isn't a statement and /flags if it
// has some.
std::string describe(const std::vector<LineRow> &rows) {
    std::string text;
    for (const LineRow &row : rows)
        text += std::to_string(row.sectionIndex) + "+" + std::to_string(row.address) + "=" +
                std::to_string(row.file) + ":" + std::to_string(row.line) + (row.isStatement ? "" : "n") +
                (row.flags ? "/" + std::to_string(row.flags) : "") + " ";
    return text;
}

TEST(Parser, LineRows) {
    Assembled result = assemble(".code\n.file 1 \"src/a.c\"\nf:\n.loc 1 10 0 prologue_end is_stmt 0\nNOP\n"
                                ".loc 1 11 3 epilogue_begin\n.loc 1 12 3 basic_block\nNOP\n.Lfunc_end0:\n"
                                ".loc 1 20 0 is_stmt 1\nNOP\n.loc 1 21 0");
    EXPECT_EQ(result.messages, "");
    // Three NOPs fill the section, so a third of it is one, and the expected addresses don't
    // depend on the encoding.
    uint32_t nop = result.section(".text").size() / 3;
    EXPECT_EQ(describe(result.object.lineRows), "0+0=1:1 1+0=1:10n/4 1+" + std::to_string(nop) +
                                                    "=1:12n/10 1+" + std::to_string(2 * nop) + "=1:20/16 1+" +
                                                    std::to_string(3 * nop) + "=1:21 ");
    // The end of a function without lines takes none from another section.
    EXPECT_EQ(describe(assemble(".code a\n.file 1 \"a.c\"\n.loc 1 5 0\n.code b\n.cfi_startproc\nNOP\n"
                                ".cfi_endproc\nNOP")
                           .object.lineRows),
              "0+0=1:1 1+0=1:5 ");
    EXPECT_EQ(result.object.elfSymbols[2].info, FileType);
    EXPECT_EQ(result.object.nameOf(result.object.elfSymbols[2]), "src/a.c");
    // A label can have the name of a file.
    EXPECT_EQ(assemble(".code\nNOP\n.file 1 \"f\"\nf:").symbol("f").value, nop);
    check({
        {".file\n.file \"a.c\"\n.file 1\n.file 2 \"a.c\"\n.file 1 a.c\n.file 1 b.c", "",
         "Invalid syntax for .file - missing name file at line 1\n"
         "Invalid syntax for .file - missing name file at line 3\nunassigned file number 1 at line 4\n"
         "file number 1 already allocated at line 6\n"},
        {".file 1 a.c\n.loc 2 1 1\n.loc 1\n.loc 1 1\n.loc 1 1 1 is_stmt 2\n"
         ".loc 1 1 1 discriminator 1.5\n.loc 1 1 1 x\n.loc 1 7 1\nnop ; x",
         "",
         "Invalid file number for .file - out of range at line 2\n"
         "33: Invalid line number in .loc directive at line 3\n"
         "34: Invalid line column in .loc directive at line 4\n"
         "Value must be an unsigned integer for (.loc) isa argument at line 5\n"
         "Value must be an unsigned integer for (.loc) isa argument at line 6\n"
         "Unknown .loc subdirective at line 7\nNon C-Style comment used in file <a.c> at line 7\n"},
    });
}

} // namespace
