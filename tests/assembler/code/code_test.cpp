// From a code line to the bytes of its bundle, and what is said on the way.
#include "assembler/analyzer/analyzer.h"
#include "assembler/code/bundle_layout.h"
#include "assembler/code/kalmira2_assembler.h"
#include "assembler/code/keyword_operands.h"
#include "assembler/code/parsed_instruction.h"
#include "assembler/code/stall_check.h"
#include "assembler/text/line_list.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

std::string hexadecimal(uint8_t byte) {
    char digits[4];
    std::snprintf(digits, sizeof(digits), "%02X ", byte);
    return digits;
}

// One source through the instruction assembler. Directives only stand between the lines, as for the
// look-ahead.
class Assembly {
public:
    explicit Assembly(std::string_view chip, AsmOptions options = {}, bool hasTimings = false)
        : options_(std::move(options)) {
        options_.chipVersion = parseChipVersion(chip);
        options_.noAnalyzer = true;
        platform_.emplace(makePlatform(*options_.chipVersion, options_.forceDelaySlots));
        if (hasTimings)
            analyzer_.emplace(*options_.chipVersion, std::nullopt, log_);
        log_.showAllWarnings = true;
        Section text;
        text.type = CodeSection;
        object_.enterSection(object_.createSection(text));
        section_.kind = CodeSection;
    }

    Assembly &operator<<(std::string_view source) {
        Kalmira2Assembler assembler(log_, *platform_, object_, section_, analyzer_ ? &*analyzer_ : nullptr,
                                    options_);
        std::istringstream lines{std::string(source)};
        LineList list;
        uint32_t number = 0;
        for (std::string line; std::getline(lines, line);)
            list.append(SourceLine(texts_.addLine(line), ++number, pool_.internString("a.s")));
        while (!list.empty()) {
            SourceLine line = list.takeFront();
            const std::string_view text = line.text();
            if (text.starts_with('@')) // @alias = target
                assembler.addAlias(text.substr(text.find('=') + 2), text.substr(1, text.find(' ') - 1), line);
            else if (text.starts_with('.') && !text.starts_with(".L"))
                assembler.assembleBundle();
            else
                assembler.assembleCodeLine(line, list, false);
        }
        assembler.reportUnusedAliases();
        assembler.finish();
        return *this;
    }

    // The section's bytes; behind them what was reported, if anything.
    std::string result() const {
        std::string text;
        for (uint8_t byte : object_.sections[1].data)
            text += hexadecimal(byte);
        return text + messages_.str();
    }
    ObjectFile &object() { return object_; }

private:
    AsmOptions options_;
    std::optional<AsmPlatform> platform_;
    std::ostringstream messages_;
    Log::LogContext log_{messages_};
    std::optional<Analyzer> analyzer_;
    ObjectFile object_;
    SectionState section_;
    StringPool pool_;
    TextStore texts_;
};

std::string assemble(std::string_view chip, std::string_view source, AsmOptions options = {}) {
    return (Assembly(chip, std::move(options)) << source).result();
}

std::string error(std::string_view text, int line = 1) {
    return "orvaAsm: ERROR: " + std::string(text) + " in file <a.s> at line " + std::to_string(line) + "\n";
}

std::string warning(int number, std::string_view text, int line = 1) {
    return "orvaAsm: WARNING " + std::to_string(number) + ": " + std::string(text) +
           " in file <a.s> at line " + std::to_string(line) + "\n";
}

struct Case {
    std::string_view chip;
    std::string_view source;
    std::string result;
};

void check(std::initializer_list<Case> cases, const AsmOptions &options = {}) {
    for (const Case &test : cases)
        EXPECT_EQ(assemble(test.chip, test.source, options), test.result) << test.chip << ": " << test.source;
}

TEST(Code, OperandsArePackedByTheFirstFormThatTakesThem) {
    check({
        {"6540xx", "bru.rpi i4, 9", "47 26 09 "},
        {"6540xx", "BRU.RPI I4", "47 26 00 "},
        {"6540xx", "BRU.SWP I3", "47 1A 00 "},
        {"6540xx", "BRU.SWP I3, I4", "87 90 01 00 "},
        {"6540xx", "BRU.BRA -1", "C7 FF FF 00 "},
        {"6540xx", "BRU.BRA 0xFFFF", "C7 FF FF 00 "},
        {"6540xx", "LSU0.LDIL I3, 0x12345678", "82 1A 78 56 "},
        {"6540xx", "LSU0.LDIH I3, 0x123456", "82 1B 12 00 "},
        {"6540xx", "LSU0.LDIH I3, 0x1234", "82 1B 34 12 "},
        {"6540xx", "LSU0.LDA.32 I1, window_b, 4", "C2 10 1A 02 00 "},
        {"8120xx", "VAU.ACCP.U32 V0, v_acc1", "13 19 00 "},
        // A number too large for the first form is for a later one.
        {"6540xx", "LSU0.CFLUSH I14, -30", "42 E7 48 04 "},
        {"kt7310", "SAU.ADD.U8F I1, I2, 0.5", "3C 40 04 B0 "},
        // The form's own low byte isn't what a bundle of one instruction begins with.
        {"kt7310", "LSU1.LDD64.H V1, I2", "49 12 04 00 "},
    });
}

TEST(Code, WrongOperandsAreToldByTheFormThatMattersMost) {
    check({
        {"6540xx", "Foo I1", error("Invalid operation \"Foo\"")},
        {"6540xx", "BRU.JMP v1", error("Invalid register name: V1(expected format: I<regNo>)")},
        {"6540xx", "BRU.BRA T3", error("Invalid register name: T3(expected format: 0X)")},
        {"6540xx", "BRU.BRA 40000", error("Invalid operand(exceeds(-32768)- 32767): 40000")},
        {"6540xx", "BRU.RPI I4, 32", error("Invalid operand(exceeds 31): 32")},
        {"6540xx", "BRU.INC 5", error("This operation accepts no parameter")},
        {"6540xx", "LSU0.LDA.32 I1, WINDOW_B", error("Invalid operation \"LSU0.LDA.32\"")},
        {"6540xx", "LSU0.LDA.32 I1, WINDOW_E, 4", error("Invalid memory segment parameter: WINDOW_E")},
        {"6540xx", "CMU.CP.32 I5, V3.12", error("Invalid subregister value '12' in V3.12 (max value: 3)")},
        {"6540xx", "LSU0.SWZV8 [7654321]",
         warning(43, "LSU0.SWZV8 has no effect in pipe. There is no VAU operation with VRF input") +
             error("Invalid ISWZ8 parameter(correct format: [XXXXXXXX], X = [0|1|2|3]): [7654321]")},
        {"6540xx", "LSU0.LDA.16 I3.10, WINDOW_B, 4",
         error("Invalid register name: I3.10(expected format: I<regNo>.<subregNo>)")},
        {"kt7310", "SAU.ATN I5, I3.2",
         error("Invalid IRF half specified(correct: .{H|L}): I3.2") +
             error("Invalid register name: I3.2(expected format: V<regNo>.<subregNo>)")},
        {"8120xx", "VAU.ACCP.U32 V0, V_ACC2", error("Invalid input parameter V_ACC2")},
        {"kt7310", "BRU.SWP I3, I4", error("Incorrect number of parameters(expected 1)")},
        // The word has room for the element, the unit's slot in the bundle hasn't.
        {"8120xx", "SAU.SIGM I5, I3.1", "1C 7A 94 "},
        {"8120xx", "SAU.SIGM I5, I3.2", error("Invalid subregister value '2' in I3.2 (max value: 1)")},
    });
}

TEST(Code, KeywordsHaveTheirNumbers) {
    using enum tables::FieldKind;
    const std::optional<uint32_t> none;
    EXPECT_EQ(parseLanePattern("[dDeE]", Combine), 0b0011);
    EXPECT_EQ(parseLanePattern("[DDEE])", Combine), 0b0011);
    EXPECT_EQ(parseLanePattern("[Z1D3]", SwizzleOrConstant), 0x14F);
    EXPECT_EQ(parseLanePattern("[NPPN]", Signs4), 0b1001);
    EXPECT_EQ(parseLanePattern("[UVZ1]", LaneOperations4), 0x1B);
    EXPECT_EQ(parseLanePattern("[76543210]", Octal8), 0xFAC688);
    EXPECT_EQ(parseLanePattern("[10]", Lanes2), 0b10);
    for (std::string_view wrong : {"", "[DDE]", "[DDEEE]", "[DDEE]x", "DDEE", "[DxEE]"})
        EXPECT_EQ(parseLanePattern(wrong, Combine), none) << wrong;
    EXPECT_EQ(parseFloatConstant("-PI"), 0x16);
    EXPECT_EQ(parseFloatConstant("+E"), 7);
    EXPECT_EQ(parseFloatConstant("pi"), none);
    EXPECT_EQ(parsePeuCondition("LT"), 4);
    EXPECT_EQ(parsePeuCondition("LTE"), 5);
    EXPECT_EQ(parsePeuCondition("na"), 6);
    EXPECT_EQ(parsePeuCondition("NEQ"), 14);
    EXPECT_EQ(parseSlotsLiteral("[SI]"), 3);
    EXPECT_EQ(parseSlotsLiteral("[]"), 0);
    EXPECT_EQ(parseSlotsLiteral("[II]"), none);
    EXPECT_EQ(parseTrfRegister("t31", firstGenerationRegisters), 31);
    EXPECT_EQ(parseTrfRegister("b_lbeg", firstGenerationRegisters), 1);
    EXPECT_EQ(parseTrfRegister("T32", firstGenerationRegisters), none);
}

TEST(Code, InstructionsThatOneChipLacks) {
    check({{"kt7310", "PEU.PVV8 EQ",
            "C5 1B 08 " + warning(22, "Instruction PEU.PVV8 is not supported on kt7310")},
           {"kt7x5x", "PEU.PVV8 EQ", "C5 1B 08 "}});
}

TEST(Code, LinesAreCutIntoPipes) {
    const std::string doublePipe = error("Double pipe found");
    check({
        {"6540xx", "BRU.JMP I1\n|| LSU0.LDIL I3, 1", assemble("6540xx", "BRU.JMP I1 || LSU0.LDIL I3, 1")},
        {"6540xx", "BRU.JMP I1 ||", error("Line ended with <||> sequence")},
        {"6540xx", "x:\n|| BRU.JMP I1", error("Invalid continued pipe after label", 2)},
        // What stands further left than the instruction in front of the empty pipe still counts.
        {"6540xx", "BRU.JMP I1 || LSU0.LDIL I3, 1 || || BRU.JMP I2", "47 09 00 " + doublePipe},
        {"6540xx", "BRU.JMP I1 || NOP", "07 " + error("Invalid NOP in pipe")},
        // The last instruction of a line comes first.
        {"6540xx", "BRU.JMP I1 || BRU.JMP I2",
         "47 11 00 " + error("BRU unit is used more than once in the same pipe")},
    });
    for (const std::string instruction :
         {"CMU.CMZ.I32 I1", "IAU.ADD I1, I2, I3", "LSU0.LDIL I1, 1", "LSU1.LDIL I1, 1", "PEU.PC1I EQ",
          "SAU.ADD.F32 I1, I2, I3", "VAU.ADD.F32 V1, V2, V3"}) {
        const std::string unit = instruction.substr(0, instruction.find('.'));
        EXPECT_TRUE(assemble("6540xx", instruction + " || " + instruction)
                        .ends_with(error(unit + " unit is used more than once in the same pipe")))
            << unit;
    }
    std::string pipes = "NOP";
    for (int i = 0; i < 100'000; ++i)
        pipes += " || NOP";
    EXPECT_EQ(assemble("6540xx", pipes), "07 " + error("Invalid NOP in pipe"));
}

TEST(Code, UnitsShareTheShortestLayoutThatHoldsThem) {
    struct Layout {
        std::vector<FunctionalUnit> units;
        std::string header;
        uint32_t size;
    };
    const std::vector<Layout> layouts = {
        {{BRU}, "47 ", 3},
        {{VAU}, "13 ", 3},
        {{BRU, CMU}, "57 ", 5},
        {{CMU, IAU}, "56 ", 5},
        {{CMU, LSU1}, "0E 44 ", 7},
        {{IAU, VAU}, "2E 41 ", 6},
        {{CMU, LSU0, VAU}, "0E 15 ", 9},
        {{BRU, SAU}, "0F 00 11 ", 7},
        {{BRU, CMU, IAU, LSU0, LSU1}, "0F 54 14 ", 14},
        {{BRU, CMU, IAU, LSU0, LSU1, PEU, SAU, VAU}, "0F 55 55 ", 19},
    };
    const AsmPlatform platform = makePlatform(*parseChipVersion("6540xx"));
    for (const Layout &layout : layouts) {
        UnitWords words;
        for (FunctionalUnit unit : layout.units)
            words.set(unit, unit == SAU || unit == VAU ? 0x10 : 0x40); // the shortest word of the unit
        const BundleLayout &chosen = computeBundleLayout(words);
        const EncodedBundle bundle = encodeBundle(chosen, words, platform.slotWidths, 0);
        std::string header;
        for (int i = 0; i < chosen.headerBits / 8; ++i)
            header += hexadecimal(bundle.bytes()[i]);
        EXPECT_EQ(header, layout.header);
        EXPECT_EQ(bundle.size, layout.size) << header;
        EXPECT_EQ(bundleSize(chosen, words, platform.slotWidths), layout.size) << header;
    }
}

TEST(Code, SymbolsBecomeRelocationsWhereTheirFieldLies) {
    Assembly code("6540xx");
    code << "LSU0.LDA.32 I1, WINDOW_B, a || LSU1.LDA.32 I2, WINDOW_B, b\nBRU.BRA .Lx\n.Lx:\nLSU0.LDIL I3, a";
    EXPECT_EQ(code.result(), "F9 10 1A 00 00 20 1A 00 00 C7 01 00 00 82 1A 00 00 ");
    std::string fields;
    for (const Relocation &relocation : code.object().relocations) {
        bool isLocal = relocation.kind >= RelocationKind::LocalLoadLow;
        const ElfSymbol &symbol = code.object().elfSymbols[isLocal ? 0 : relocation.symbolIndex];
        fields += std::to_string(static_cast<int>(relocation.kind)) + " " +
                  std::to_string(relocation.offset) + "." + std::to_string(relocation.bitPosition) + ":" +
                  std::to_string(relocation.width) + " " +
                  std::string(isLocal ? code.object().localSymbols[relocation.symbolIndex].name
                                      : code.object().nameOf(symbol)) +
                  "\n";
    }
    EXPECT_EQ(fields, "4 0.55:17 b\n4 0.23:17 a\n13 9.8:16 .Lx\n1 13.16:16 a\n");
}

TEST(Code, BranchesHoldTheSizeOfTheirDelaySlots) {
    const std::string jump = "47 19 00 ";
    check({
        {"6540xx", "BRU.JMP I3\nNOP 4\nNOP\nNOP", "47 19 03 30 07 07 "},
        {"6540xx", "BRU.SWP I3, I4\nNOP 4\nNOP\nNOP", "87 90 31 00 30 07 07 "},
        {"6540xx", "BRU.BRA 5\nNOP 6", "C7 05 00 01 50 "},
        {"6540xx", "BRU.BRA 5\nNOP 5\n.lalign\nNOP 1", "C7 05 00 0D 30 8F 00 00 00 00 00 00 00 00 00 00 00 "},
        // The window of a label: what is written behind the first bundle.
        {"6540xx", "x:\nBRU.RPL I1, I2, x\nNOP 5\nNOP 5\nNOP", "87 8B 20 00 40 40 07 "},
        {"6540xx", "BRU.RPL I1, I2", "87 8B 00 00 "},
        // The delay slots of the one branch don't keep the other from its label.
        {"6540xx", "BRU.JMP I1\nBRU.RPL I1, I2, x\nx:\nNOP 1\nNOP 5",
         "47 09 06 87 8B 10 00 00 40 " +
             warning(40, "There are side effects after delay slots, remaining latency cycles: 6", 2)},
        {"6540xx", "BRU.RPL I1, I2, x", "87 8B 00 00 orvaAsm: ERROR: Local symbol x not defined\n"},
    });
    AsmOptions options;
    options.forceDelaySlots = 0;
    check({{"6540xx", "x:\nBRU.JMP I3\nNOP\nNOP\nBRU.JMP I3", jump + "07 07 " + jump}}, options);

    // The field has 8 bits, here from the middle of a byte on.
    std::string load, loadBytes;
    for (int i = 0; i < 6; ++i) {
        load += "\nLSU0.LDIL I1, 1";
        loadBytes += "82 0A 01 00 ";
    }
    check({{"6540xx", "BRU.SWP I3, I4" + load, "87 90 81 01 " + loadBytes}});

    std::string wide = "IAU.ADD I1, I2, I3";
    for (const char *other :
         {"LSU0.LDA.32 I1, WINDOW_B, 4", "LSU1.LDA.32 I2, WINDOW_B, 4", "CMU.CP.32 I5, V3.1",
          "VAU.ADD.F32 V1, V2, V3", "SAU.ADD.F32 I7, I8, I9", "PEU.PC1I EQ"})
        wide += std::string(" || ") + other;
    std::string source = "BRU.JMP I3";
    options.forceDelaySlots = 11;
    for (int i = 0; i < 11; ++i)
        source += "\n" + wide;
    const std::string result = assemble("6540xx", source, options);
    EXPECT_TRUE(result.starts_with(jump)) << result;
    EXPECT_TRUE(result.ends_with(error("The branch's size field can't hold 264 bytes of code"))) << result;
}

TEST(Code, NopsAreCompressedAsFarAsTheRunAllowsIt) {
    const std::string invalid = error("Invalid NOP syntax");
    check({
        {"6540xx", "NOP", "07 "},
        {"6540xx", "NOP 1", "00 "},
        {"6540xx", "NOP 20", "F0 30 "},
        {"6540xx", "NOP -1", ""},
        {"6540xx", "NOP SYNC", ""},
        {"6540xx", "NOP 1.0", invalid},
        {"6540xx", "NOP 0x80000000", invalid},
        {"6540xx", "NOP 1, 2", invalid},
    });
    AsmOptions options;
    options.noFinalSlotCompression = true;
    check({{"6540xx", "BRU.BRA 5\nBRU.INC\nNOP 10", "C7 05 00 03 07 30 07 40 "},
           // All sixteen cycles count for what NOP SYNC waits for.
           {"6540xx", "BRU.JMP I3\nNOP 16\nNOP SYNC", "47 19 02 40 07 90 "},
           {"6540xx", "BRU.JMP I3\nNOP 4\nNOP SYNC", "47 19 03 30 00 07 "}},
          options);
    options = {};
    options.noCompressedNOPs = true;
    check({{"6540xx", "NOP 3\nBRU.BRA 5\nNOP 3", "20 C7 05 00 00 07 07 07 "}}, options);
}

void checkWithTimings(std::initializer_list<Case> cases) {
    for (const Case &test : cases)
        EXPECT_EQ((Assembly(test.chip, {}, true) << test.source).result(), test.result) << test.source;
}

TEST(Code, ResultsAreWaitedFor) {
    const auto late = [](int cycles, int line) {
        return warning(40,
                       "There are side effects after delay slots, remaining latency cycles: " +
                           std::to_string(cycles),
                       line);
    };
    checkWithTimings({
        {"6540xx", "SAU.MUL.I32 I1, I2, I3\nNOP SYNC\nNOP SYNC", "3C 44 84 01 10 "},
        {"6540xx", "LSU0.LD.32 I1, I2\nSAU.MUL.I32 I1, I2, I3\nNOP\nNOP SYNC",
         "82 1D 04 01 3C 44 84 01 07 30 "},
        // The times that a bundle is repeated count, unless they depend on a condition.
        {"6540xx", "LSU0.LD.32 I1, I2\nBRU.RPIM 3 || IAU.ADD I4, I5, I6\nNOP SYNC",
         "82 1D 04 01 AE 1C A0 10 03 18 00 20 "},
        {"6540xx", "LSU0.LD.32 I1, I2\nBRU.RPIM 3 || PEU.PC1I EQ || IAU.ADD I4, I5, I6\nNOP SYNC",
         "82 1D 04 01 AE 9C A0 10 03 18 00 19 40 "},
        {"6540xx", "LSU0.LD.32 I1, I2\nBRU.RPIM 0 || IAU.ADD I4, I5, I6\nNOP SYNC", // 15 times
         "82 1D 04 01 AE 1C A0 10 03 00 00 "},
        // Without a timing, the longest there is.
        {"6540xx", "LSU0.STI.16.F16.U8 I1, I2\nNOP SYNC",
         "42 14 C4 0B D0 " + warning(35, "Implementation limitation: instruction LSU0.STI.16.F16.U8 not "
                                         "configured in analyzer table")},
        // Two cycles are left of the delay slots, then one.
        {"6540xx", "BRU.JMP I1\nNOP 3\nSAU.MUL.I32 I1, I2, I3", "47 09 00 20 3C 44 84 01 "},
        {"6540xx", "BRU.JMP I1\nNOP 4\nSAU.MUL.I32 I1, I2, I3", "47 09 00 30 3C 44 84 01 " + late(2, 3)},
        {"6540xx", "BRU.JMP I1\nNOP 6\nSAU.MUL.I32 I1, I2, I3", "47 09 01 50 3C 44 84 01 "},
        // What an earlier bundle has begun counts too.
        {"6540xx", "BRU.JMP I1\nLSU0.LD.32 I1, I2\nIAU.ADD I4, I5, I6",
         "47 09 00 82 1D 04 01 C6 A0 10 03 " + late(6, 2) + late(5, 3)},
        {"6540xx", "BRU.JMP I1 || LSU0.LD.32 I1, I2", "CE 42 1D 04 01 09 00 "},
        {"8120xx", "BRU.JMP I1 || LSU0.LD.32 I1, I2", "CE 41 3D 88 03 09 00 " + late(8, 1)},
    });
}

TEST(Code, InstructionsThatExcludeEachOther) {
    const auto conflict = [](std::string_view second, std::string_view first) {
        return error("Instruction " + std::string(second) +
                     " is conflicting: \n This instruction cannot be combined with a " + std::string(first) +
                     " instruction at line 1.");
    };
    const std::string useless =
        warning(43, "LSU0.SWZMC8.H has no effect in pipe. There is no CMU operation with VRF input");
    checkWithTimings({
        {"6540xx", "CMU.CP.32 I1, I2 || LSU0.SWZMC8.H [7531], [ZZVV]",
         "E4 2C 02 08 AE 59 5F 0A " + conflict("LSU0.SWZMC8.H", "CMU.CP.32")},
        {"kt7x5x", "VAU.ABS.F16 V1, V2 || SAU.ABS.F16 I1, I2",
         "3E 82 52 04 26 45 60 " + conflict("SAU.ABS.F16", "VAU.ABS.F16")},
        {"6540xx", "VAU.ABS.F16 V1, V2 || SAU.ABS.F16 I1, I2", "3E 82 52 04 26 45 60 "},
        // What a swizzle rearranges has to be there, and to come from a vector register.
        {"6540xx", "LSU0.SWZMC8.H [7531], [ZZVV] || CMU.CMVV.I32 V1, V2", "E4 12 04 01 AE 59 5F 0A "},
        {"6540xx", "LSU0.SWZMC8.H [7531], [ZZVV] || CMU.CMII.I32 I1, I2",
         "E4 10 04 01 AE 59 5F 0A " + useless},
        {"6540xx", "LSU0.SWZMC8.H [7531], [ZZVV] || VAU.ABS.F16 V1, V2",
         "E2 52 04 E6 9A F5 A5 00 " + useless},
    });
}

TEST(Code, LanesThatAnInstructionTouches) {
    const struct {
        uint64_t classFlags;
        std::string_view operands;
        uint16_t lanes;
    } cases[] = {
        {tables::LaneSet, "0x81", 0xC003},
        {tables::LaneSet, "x", 0xFFFF},
        {tables::LanePattern, "V1, V2, [DDEE]", 0x00FF},
        {tables::LanePattern, "V1, V2, [EDEd]", 0xF0FF},
        {tables::LanePattern, "V1, V2", 0xFFFF},
        {tables::LaneNumber, "V4.3, I1", 0x00C0},
        {tables::LaneNumber, "", 0xFFFF},
        {0, "0x81", 0xFFFF},
    };
    for (const auto &[classFlags, operands, lanes] : cases)
        EXPECT_EQ(laneMaskOf(classFlags, Operands(operands)), lanes) << operands;
}

TEST(Code, BundlesEndWhereALabelCanBeFetchedAtOnce) {
    const std::string zeros = "00 00 00 00 00 00 00 00 00 00 ";
    AsmOptions options;
    options.optimizeLabels = true;
    check({{"6540xx", "BRU.JMP I3\n.global x\nx:", "BF 00 10 19 00 00 00 00 00 00 00 00 00 00 00 00 "}},
          options);
    check({
        {"6540xx", "BRU.JMP I3\nx:", "47 19 00 "},
        {"6540xx", "BRU.JMP I3\n.data\n.lalign", "47 19 00 "},
        {"6540xx", "BRU.JMP I3\n.lalign", "BF 00 10 19 00 00 00 00 00 00 00 00 00 00 00 00 "},
        // The last NOP takes the padding.
        {"6540xx", "NOP 20\n.lalign", "F0 20 BF 00 00 " + zeros + "00 "},
        // More than 15 bytes of padding can't be told in the header.
        {"6540xx", "BRU.JMP I3\n.ealign 32", "47 19 00 "},
        {"6540xx", "BRU.JMP I3\n.ealign 0", "BF 00 10 19 00 00 00 00 00 00 00 00 00 00 00 00 "},
    });
    options = {};
    options.noSlotAllPromo = true;
    check({{"6540xx", "BRU.JMP I3\n.lalign", "47 19 00 "},
           {"6540xx", "BRU.JMP I3\n.ealign 5", "0F 00 10 19 00 "}},
          options);
}

TEST(Code, FirstChipsPadLess) {
    const std::string wide = "IAU.ADD I1, I2, I3 || LSU0.LD.32 I4, I5 || LSU1.LD.32 I6, I7 || "
                             "VAU.ADD.F32 V1, V2, V3 || SAU.ADD.F32 I8, I9, I10 || PEU.PC1I EQ";
    const struct {
        std::string_view chip;
        int offset;
        std::string bundle;
        bool isAligned;
    } cases[] = {
        {"kt7x5x", 13, "IAU.ADD I1, I2, I3", true},
        {"kt7x5x", 14, "IAU.ADD I1, I2, I3", false},
        {"6540xx", 14, "IAU.ADD I1, I2, I3", true},
        {"kt7x5x", 1, wide, true},
        {"kt7x5x", 0, wide, false},
        {"6540xx", 0, wide, true},
    };
    for (const auto &[chip, offset, bundle, isAligned] : cases) {
        std::string source;
        for (int i = 0; i != offset; ++i)
            source += "NOP\n";
        Assembly code(chip);
        code << source + bundle + "\n.lalign";
        const size_t size = code.object().sections[1].data.size();
        EXPECT_EQ(size % 16 == 0, isAligned) << chip << " " << offset << ": " << size;
        EXPECT_EQ(code.object().sections[1].alignment, isAligned ? 16u : 0u) << chip << " " << offset;
    }
}

TEST(Code, CodeBehindALabelCanStall) {
    struct Case {
        uint32_t label; // its offset in the section
        int64_t nops;
        std::vector<uint32_t> bits; // of the bundles behind them
        std::string warnings;
    };
    const auto unaligned = [](int bits) {
        return warning(10, "Unaligned target instruction might generate a stall (> 128 bits): " +
                               std::to_string(bits) + ".");
    };
    const std::vector<Case> cases = {
        {0, 0, {128}, ""},
        {8, 0, {96}, unaligned(160)},
        {8, 0, {160}, warning(9, "Target instruction might generate a stall (> 128 bits): 160.")},
        {0,
         0,
         {128, 128, 128, 128, 128, 136, 800},
         unaligned(129) + warning(12, "Average instruction block might generate a stall (>128 bits): 129.")},
        // The label's own place counts if no code follows it at once.
        {15, 1, {8, 184, 184, 184, 184}, unaligned(144)},
    };
    const SourceLocation place{"a.s", 1};
    for (const Case &test : cases) {
        std::ostringstream messages;
        Log::LogContext log(messages);
        log.showAllWarnings = true;
        StallCheck stalls(6);
        stalls.start(test.label);
        stalls.skip(test.nops);
        uint32_t offset = test.label;
        for (uint32_t bits : test.bits) {
            stalls.checkLabelStall(log, place, offset, bits);
            offset += bits / 8;
        }
        EXPECT_EQ(messages.str(), test.warnings);
    }
}

TEST(Code, AliasesWaitForTheirTarget) {
    Assembly code("6540xx");
    code << "@first = x\n@second = x\n@far = .Lx\nBRU.BRA x\n@third = x\nx:\n.Lx:\n@late = .Lx\n@none = y";
    EXPECT_EQ(code.result(), "C7 01 00 00 " + warning(41, "Unused \"@second = x\"", 2) +
                                 warning(41, "Unused \"@third = x\"", 5) +
                                 warning(41, "Unused \"@none = y\"", 9));
    for (const char *name : {"x", "first", "far", "late"}) {
        const std::optional<uint32_t> index = code.object().findSymbol(name);
        ASSERT_TRUE(index) << name;
        const ElfSymbol &symbol = code.object().elfSymbols[*index];
        EXPECT_EQ(symbol.value, 4u) << name;
        EXPECT_EQ(symbol.sectionIndex, 1) << name;
        EXPECT_EQ(symbol.info, 0x10) << name;
    }
}

TEST(Code, AnAliasCanBeGivenAgainForTheSameTarget) {
    const std::string labels = "x:\ny:\n";
    check({{"6540xx", "@a = x\n" + labels + "@a = x\n@.La = x\n@.La = x", ""},
           {"6540xx", labels + "@a = x\n@a = y", error("Duplicate symbol definition: a", 4)},
           {"6540xx", labels + "@y = x", error("Duplicate symbol definition: y", 3)}});
}

TEST(Code, LabelsWithoutANameAreRefused) {
    EXPECT_EQ(assemble("6540xx", ":\n.Lfunc_end0:\nNOP"), "07 " + error("Label without a name", 1));
}

TEST(Code, LabelsBecomeSymbols) {
    Assembly code("6540xx");
    code << "NOP\nf:\n.Lfunc_begin0:\nNOP 4\nLSU0.LDIL I3, later\nlater:\n.Lfunc_end0:\nlater:\nBRU.JMP:";
    EXPECT_EQ(code.result(), "07 30 82 1A 00 00 " + error("Label name already defined as label", 8) +
                                 error("Label name can't be a keyword", 9));
    const ObjectFile &object = code.object();
    const ElfSymbol &function = object.elfSymbols[object.findSymbol("f").value()];
    EXPECT_EQ(function.value, 1u);
    EXPECT_EQ(function.size, 5u);
    EXPECT_EQ(function.info, 0x12);
    EXPECT_EQ(object.elfSymbols[object.findSymbol("later").value()].value, 6u);
}

} // namespace
