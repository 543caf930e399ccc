// One instruction of each unit and body of data, with the fields of its word from the highest down.
#include "tests/assembler/library.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

namespace {

// Assembles one instruction at a time in memory and checks the encoded word against one built from
// a readable list of bit fields. Each entry of samples gives the chip, the line and the fields;
// wordOf packs the fields into a number, and the test takes the first eight bytes of code out of
// the object and compares the two. The lowest byte stays out of the comparison, because the header
// of the bundle lies over it. A failed assembly ends the test at once, as there would be no code
// to read.
struct Sample {
    const char *chip;
    const char *line;
    // Values are read with base 0, so 0x marks hexadecimal and a leading zero would mean octal. A
    // single field can hold a whole word, as in 28:0x28E87.
    const char *fields; // width:value
};

// Swizzles show how a value comes about: [3210] takes two bits a digit, 11 10 01 00, which is
// 0xe4, and [7531] takes three, 111 101 011 001, which is 0xf59. The same text can need an entry
// for each chip: the second field of LSU0.CINVAL_ALL is 6 on kt7x8x and 14 on 6130xx.
constexpr Sample samples[] = {
    {"kt7310", "BRU.JMP I5", "8:0 5:5 11:327"},
    {"kt7310", "BRU.RPI I3, 5", "28:0x28E87"},
    {"kt7310", "IAU.ADD I1, I2, 5", "1:1 8:5 5:1 5:2 13:198"},
    {"kt7310", "PEU.PC1C EQ", "1:0 3:1 12:2949"},
    {"kt7310", "PEU.PCCX.EQ [IS]", "6:3 1:0 1:1 12:1477"},
    {"kt7310", "CMU.CLAMPAB.I16 I1, I2, I3", "4:0 1:0 1:0 2:1 1:1 5:3 5:1 5:2 12:1729"},
    {"kt7310", "CMU.CPVV.F16.I16S V4, V5", "5:4 1:0 5:4 5:5 12:1665"},
    {"kt7310", "CMU.VSIGN.F16 I1, I2, [NP]", "1:0 1:0 2:1 8:2 2:0 5:1 5:2 12:449"},
    {"kt7310", "LSU0.LD.32 I1, I2", "1:0 5:25 5:2 5:1 12:66"},
    {"kt7310", "LSU0.CP V1.2, I3", "2:0 2:2 1:0 1:1 5:3 5:1 12:2114"},
    {"kt7310", "LSU1.LDD64.H V1, I2", "6:0 5:2 5:1 12:624"},
    {"kt7310", "LSU0.STA.16 I3, WINDOW_C, 100", "17:100 3:2 3:6 5:3 12:1218"},
    {"kt7310", "LSU0.SWZMS4.BYTE [3210], [UVZ1]", "8:0x1b 8:0xe4 1:1 3:4 12:3970"},
    {"kt7310", "LSU0.SWZMC8.H [7531], [ZZVV]", "4:0 8:0xa5 12:0xf59 1:1 3:2 12:3778"},
    {"kt7310", "SAU.ADD.I32 I3, I1, I2", "32:0x010C203C"},
    {"kt7310", "SAU.ABS.F16 I4, I5", "28:0x610B22C"},
    {"kt7310", "VAU.ADD.F16 V1, V2, -PI", "2:1 1:1 1:1 5:22 5:1 5:2 13:51"},
    {"kt7310", "VAU.CMB.BYTE V1, V2, [EDDE]", "1:1 4:9 5:1 5:2 13:3875"},
    {"kt7310", "VAU.ACCNZ.F16 V7", "1:1 1:1 1:1 2:1 1:0 5:7 13:2323"},
    {"kt7x8x", "BRU.RFB16.Z 3", "24:0x01D347"},
    {"kt7x8x", "CMU.SHLVEC V1, V2, 3", "1:0 2:1 1:1 5:3 5:0 5:1 5:2 12:2241"},
    {"kt7x8x", "LSU0.CINVAL_ALL", "7:0 4:6 5:0 12:1858"},
    {"6130xx", "LSU0.CINVAL_ALL", "7:0 4:14 5:0 12:1858"},
    {"6130xx", "CMU.CMPI I5, 100", "36:0xC85AC1"},
    {"6130xx", "CMU.CMASK V1, I2, 3", "24:0xC22841"},
    {"6130xx", "CMU.CMZ.I32 5", "24:0x065041"},
    {"6130xx", "CMU.CPIT 3, I1", "24:0x061C41"},
    {"6130xx", "CMU.CPIT S_ACC0, I1", "24:0x2A1C41"},
    {"6130xx", "CMU.CP.16.I16.F16 V1.5, I2.1", "6:1 3:5 1:1 5:1 5:2 12:1409"},
    {"6130xx", "IAU.SHD I1, I2, 3", "1:1 1:1 1:0 1:1 5:3 5:1 5:2 13:3782"},
    {"6130xx", "LSU0.LD.128.F16.F32 V3, I5", "1:0 5:16 5:5 5:3 12:66"},
    {"6130xx", "LSU1.STX.64.U8.U4S V2, I5, I9", "5:25 5:9 5:5 5:2 1:1 11:1673"},
    {"6470xx", "LSU0.LDO.64 V3.0, I7, 24", "15:24 2:0 1:1 5:7 5:3 12:706"},
    {"6470xx", "LSU0.LDO.64 V3.1, I7, 24", "15:24 2:0 1:0 5:7 5:3 12:706"},
    {"6470xx", "LSU0.STA.32 I3, WINDOW_C, 100", "17:100 3:2 3:5 5:3 12:1218"},
    {"6470xx", "PEU.PCC0I.AND EQ, GTE", "1:0 1:0 3:1 3:3 12:1221"},
    {"6470xx", "SAU.DP4A I1, I2, I3, S_ACC1", "3:1 1:1 5:3 5:1 5:2 13:7996"},
    {"6470xx", "SAU.DP4A I1, I2, S_ACC1", "3:0 1:1 5:2 5:0 5:1 13:7996"},
    {"6470xx", "VAU.ACCPZ.U8F V4, V_ACC1", "1:1 2:2 2:2 1:0 5:4 1:1 12:2323"},
    {"8120xx", "CMU.SHLVEC V1, V2, 5", "2:1 1:1 6:5 5:1 5:2 13:385"},
    {"8120xx", "CMU.CP.64.F16.U8FS V1.5, V2.3", "8:171 3:5 2:3 5:1 5:2 13:4545"},
    {"8120xx", "IAU.FEXTI I1, I2, 3, 8", "5:7 5:3 5:1 5:2 12:1222"},
    {"8120xx", "IAU.LFSR I7", "6:0 5:7 6:0 13:1094"},
    {"8120xx", "LSU0.LD.64 V3.5, I7", "9:45 5:7 5:3 13:7490"},
    {"8120xx", "LSU1.LD.64 V3.5, I7", "9:45 5:7 5:3 13:7497"},
    {"8120xx", "LSU0.CP.8 V3.5, V7.63", "1:1 6:5 6:63 5:7 5:3 13:4226"},
    {"8120xx", "LSU0.LDO.64 V3.5, I7, 24", "3:5 3:5 1:1 10:3 5:7 5:3 13:706"},
    {"8120xx", "LSU0.STI.256.F32.F16 V1, I2, I3", "8:32 5:3 5:2 5:1 13:1154"},
    {"8120xx", "LSU0.RVRS.16.8 V3, V5", "9:262 5:5 5:3 13:8002"},
    {"8120xx", "PEU.ORX", "12:1349"},
    {"8120xx", "PEU.PCIX EQ, [IS]", "6:3 3:1 11:1477"},
    {"8120xx", "SAU.ATN I5, V3.7", "5:7 5:5 5:3 13:1580"},
    {"8120xx", "SAU.SUMX.I8 I2, V9", "5:18 5:2 5:9 13:5932"},
    {"8120xx", "VAU.ACCP.U32 V0, V_ACC1", "24:6419"},
    {"8120xx", "VAU.ADD.I16 V3, V4, 7", "2:1 1:0 1:1 5:7 5:3 5:4 13:51"},
    {"9240xx", "LSU0.CPFL1 I4, 16", "2:0 8:16 4:1 5:4 13:1858"},
    {"9240xx", "LSU1.CPFL2O I4, 16", "2:0 8:16 4:15 5:4 13:1865"},
};

uint64_t wordOf(const char *fields) {
    uint64_t word = 0;
    std::istringstream stream(fields);
    for (std::string field; stream >> field;) {
        const size_t colon = field.find(':');
        // stoi stops at the colon and so reads the width alone. The shift binds tighter than the
        // bar, so each field goes in below the earlier ones: 8:0 5:5 11:327 gives 5 * 2048 + 327,
        // or 0x2947. A value too large for its width would spill into the field above.
        word = word << std::stoi(field) | std::stoull(field.substr(colon + 1), nullptr, 0);
    }
    return word;
}

TEST(Instructions, AloneInABundle) {
    constexpr size_t elfHeaderSize = 52, bundleHeaderBits = 8, lowByteBits = 8;
    const AssemblerLibrary library;
    for (const auto &[chip, line, fields] : samples) {
        const auto result = library.assemble({"--cv", chip, "-a"}, std::string(".code\n") + line);
        ASSERT_EQ(result.value, 0) << line << "\n" << result.log;
        // The bundle is the object's first content; the zeros of the first symbol follow it.
        uint64_t bundle = 0;
        // The first byte of code must land in the low byte of the number, which holds on a
        // little-endian host.
        std::copy_n(result.object.begin() + elfHeaderSize, sizeof bundle, reinterpret_cast<char *>(&bundle));
        // For 0x2947 this compares 0x29. Bits above the word count too, so nonzero bytes after the
        // instruction fail as well.
        EXPECT_EQ(bundle >> bundleHeaderBits, wordOf(fields) >> lowByteBits) << chip << " " << line;
        // The library keeps its objects until this call; result holds copies of its own.
        library.freeResults();
    }
}

} // namespace
