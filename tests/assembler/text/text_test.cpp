// Tokens, numbers and paths.
#include "assembler/text/numbers.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"
#include "tests/assembler/test_folder.h"

#include <gtest/gtest.h>

#include <bit>
#include <filesystem>
#include <fstream>

namespace {

using Tokens = std::vector<std::string_view>;

// Checks the text helpers of the assembler: splitting into tokens, reading number literals and
// handling paths. Most tests run tables of input and expected output; the last one works on real
// files in a folder that is deleted when the test ends. The tokens gathered here by walking the
// iterator from begin to end are views rather than copies, so the text handed in must outlive
// them.
Tokens split(std::string_view text, TokenDelimiters delimiters) {
    Tokens tokens;
    const Tokenizer tokenizer(text, delimiters);
    for (TokenIterator token = tokenizer.begin(); token != tokenizer.end(); token.next())
        tokens.push_back(token.token());
    return tokens;
}

TEST(Tokens, SplittingRules) {
    const TokenDelimiters commas{","};
    // Quotes lose their grouping effect here, so a quoted a,b falls into two tokens that each keep
    // one quote.
    const TokenDelimiters plainCommas{",", TokenDelimiters::PlainQuotes};
    // Leading spaces are dropped and trailing ones kept, unless a space is itself a delimiter.
    // Empty text has no token, but blank text has one empty token, as does the end after a last
    // comma. A closing quote ends its token even without a delimiter, and a quote that is never
    // closed counts as an ordinary character.
    const struct {
        std::string_view text;
        TokenDelimiters delimiters;
        Tokens tokens;
    } cases[] = {
        {"", commas, {}},
        {"  ", commas, {""}},
        {"a ,b", commas, {"a ", "b"}},
        {"a,,b", commas, {"a", "", "b"}},
        {"a,b,", commas, {"a", "b", ""}},
        {"a, ", commas, {"a", ""}},
        {"a ", commas, {"a "}},
        {"a , b + c", {"+-, "}, {"a", "b", "c"}},
        {R"("x"y)", commas, {"x", "y"}},
        {R"("a,b" , c)", commas, {"a,b", "c"}},
        {R"("abc,d)", commas, {R"("abc)", "d"}},
        {R"("a\"b")", commas, {R"(a\"b)"}},
        {R"("a,b")", plainCommas, {R"("a)", R"(b")"}},
    };
    for (const auto &[text, delimiters, tokens] : cases)
        EXPECT_EQ(split(text, delimiters), tokens) << text;
}

TEST(Tokens, SideQueries) {
    TokenIterator token(R"("a,b"+c)", {"+,"});
    EXPECT_TRUE(token.isQuoted());
    // Despite the name, this is the character just before the remaining text, here the plus that
    // follows the first token.
    EXPECT_EQ(token.delimiterBefore(), '+');
    EXPECT_EQ(token.remaining(), "c");
    token.next();
    EXPECT_FALSE(token.isQuoted());
    // Nothing remains after the last token, so the last character of the text itself is returned.
    EXPECT_EQ(token.delimiterBefore(), 'c');

    EXPECT_TRUE(TokenIterator(R"("x" y)", {" ", TokenDelimiters::PlainQuotes}).isQuoted());
    // The token is empty here, so the query must not look at a first or last character.
    EXPECT_FALSE(TokenIterator(",", {",", TokenDelimiters::PlainQuotes}).isQuoted());
    EXPECT_FALSE(TokenIterator("", {","}).isQuoted());
    EXPECT_EQ(TokenIterator("", {","}).delimiterBefore(), '\0');

    EXPECT_EQ(afterFirstToken("a,  b,c", {","}), "b,c");
    EXPECT_EQ(firstWord("  mov  a b"), "mov");
    EXPECT_EQ(afterFirstWord("  mov  a b"), "a b");
    EXPECT_EQ(afterFirstWord("mov"), "");
}

TEST(Tokens, KindsOfWords) {
    EXPECT_EQ(unquote(R"("")"), "");
    // The closing quote is escaped and so closes nothing; the text comes back unchanged.
    EXPECT_EQ(unquote(R"("\")"), R"("\")");
    // A colon makes a label only without a comma before it, and .L needs something after it to be
    // one.
    for (const std::string_view directive : {".text", ".L", ".x,y:"})
        EXPECT_TRUE(isDirective(directive)) << directive;
    for (const std::string_view other : {".L1", ".Ix", ".x:", "x"})
        EXPECT_FALSE(isDirective(other)) << other;
    // The result is 1 for a sum and 2 for a difference of two terms; everything else, a lone
    // symbol included, gives 0.
    EXPECT_EQ(classifySymbolExpression("sym+4"), 1);
    EXPECT_EQ(classifySymbolExpression("a-b"), 2);
    for (const std::string_view other : {"sym", "4", "a+b+c", "x+(4)"})
        EXPECT_EQ(classifySymbolExpression(other), 0) << other;
}

TEST(Numbers, LiteralsAndTheirKinds) {
    const struct {
        std::string_view text;
        // Holds bits, not always an integer: 1.5 is stored as the single 0x3FC00000 and 1.5f16 as
        // the half 0x3E00. A negative integer wraps, so -1 becomes the largest value.
        uint64_t value;
        NumberType type;
    } accepted[] = {
        {"0x1F", 31, NumberType::Hexadecimal},
        {"0XfF", 255, NumberType::Hexadecimal},
        {"0x1F16", 0x1F16, NumberType::Hexadecimal},
        {"0b101", 5, NumberType::Binary},
        {" 42", 42, NumberType::Decimal},
        {"-1", UINT64_MAX, NumberType::Decimal},
        {"18446744073709551615", UINT64_MAX, NumberType::Decimal},
        {"1.5", 0x3FC00000, NumberType::F32},
        {"-.5", 0xBF000000, NumberType::F32},
        {"2f32", 0x40000000, NumberType::F32Suffix},
        {"1.5f16", 0x3E00, NumberType::F16},
        {"3F16", 0x4200, NumberType::F16},
        {"1.0e-60", 0, NumberType::F32},
    };
    for (const auto &[text, expected, expectedType] : accepted) {
        uint64_t value = 0;
        NumberType type{};
        EXPECT_TRUE(parseNumber(text, value, type)) << text;
        EXPECT_EQ(value, expected) << text;
        EXPECT_EQ(type, expectedType) << text;
    }
    // An exponent needs a decimal point, so 1e5 fails. A float too large is refused, while 1.0e-60
    // above is accepted as zero. Blanks are allowed in front but not behind.
    for (const std::string_view text : {"", "0x", "0x1G", "-0x1", "0B", "0b102", "1e5", "12 ", "F16", "1.2.3",
                                        "1.0e60", "inf.", "18446744073709551616", "+-1", "."}) {
        // Preset so that the check below can tell that a failed parse leaves both outputs alone.
        uint64_t value = 7;
        NumberType type = NumberType::F16;
        EXPECT_FALSE(parseNumber(text, value, type)) << text;
        EXPECT_TRUE(value == 7 && type == NumberType::F16) << text;
    }
}

TEST(Numbers, ThirtyTwoBits) {
    int32_t value = 7;
    // Signed and unsigned spellings are both accepted, from -2147483648 to 4294967295; the upper
    // half wraps to negative values.
    EXPECT_TRUE(parseInt32("4294967295", value));
    EXPECT_EQ(value, -1);
    EXPECT_TRUE(parseInt32("-2147483648", value));
    EXPECT_EQ(value, INT32_MIN);
    EXPECT_FALSE(parseInt32("4294967296", value));
    EXPECT_FALSE(parseInt32("-2147483649", value));
    EXPECT_FALSE(parseDecimalInt32("0x10", value));
    // Still the value from the last success, so none of the three failures wrote to it.
    EXPECT_EQ(value, INT32_MIN);
    bool isDecimal = false;
    EXPECT_FALSE(parseInt32AndKind("4294967296", value, isDecimal));
    // The kind is set even though the value did not fit and the call returned false.
    EXPECT_TRUE(isDecimal);
    EXPECT_TRUE(parseInt32AndKind("0x10", value, isDecimal));
    EXPECT_FALSE(isDecimal);
}

TEST(Numbers, HalvesAndSingles) {
    // 65504 is the largest finite half, and 65520, midway to the next step, becomes infinity.
    // Values below the normal range turn into zero. Ties go to the even neighbour: 1 + 1/2048
    // falls back to 0x3C00, 1 + 3/2048 rises to 0x3C02. In the last pair rounding carries into the
    // exponent and yields 2.0.
    const std::pair<float, uint16_t> halves[] = {
        {65504.0F, 0x7BFF}, {65520.0F, 0x7C00},     {-65520.0F, 0xFC00},    {0x1p-15F, 0},
        {-0.0F, 0x8000},    {1 + 0x1p-11F, 0x3C00}, {1 + 0x3p-11F, 0x3C02}, {0x1.FFFp0F, 0x4000},
    };
    for (const auto &[single, half] : halves)
        EXPECT_EQ(floatToHalf(std::bit_cast<uint32_t>(single)), half) << single;

    uint32_t single;
    uint16_t half;
    NumberType type;
    EXPECT_TRUE(parseFloat32("1.5F16", single, type));
    EXPECT_EQ(single, 0x3FC00000u);
    EXPECT_TRUE(parseFloat32("-2", single, type));
    EXPECT_EQ(single, 0xC0000000u);
    // The literal is converted by value: 0x2 gives the half for 2.0, not the bit pattern 0x0002.
    EXPECT_TRUE(parseHalf("0x2", half, type));
    EXPECT_EQ(half, 0x4000);
}

TEST(Paths, TextArithmetic) {
    // A file in the root and one without a folder both give empty text, so the result alone cannot
    // tell them apart.
    const std::pair<std::string_view, std::string_view> directories[] = {
        {"a/b/c.s", "a/b"}, {"c.s", ""}, {"/c.s", ""}, {"a//c.s", "a"}, {"d:\\x\\c.s", "d:\\x"}};
    for (const auto &[path, directory] : directories)
        EXPECT_EQ(directoryOf(path), directory) << path;
    EXPECT_EQ(fileNameOf("a\\b.s"), "b.s");
    EXPECT_EQ(fileNameOf("a/b/"), "");

    EXPECT_EQ(stripDotSlash("./src"), "src");
    EXPECT_EQ(stripDotSlash("."), "");
    EXPECT_EQ(stripDotSlash("../x"), "../x");

    EXPECT_EQ(replaceExtension("x", "o"), "x.o");
    EXPECT_EQ(replaceExtension("a.b.c", "o"), "a.b.o");
    // The dot belongs to the folder, so the extension is appended instead of replacing everything
    // from the dot on.
    EXPECT_EQ(replaceExtension("a.d/x", "o"), "a.d/x.o");

    EXPECT_EQ(joinPath("inc\\", "/x.s"), "inc/x.s");
    // An empty folder stands for the current one, not for the root.
    EXPECT_EQ(joinPath("", "x.s"), "./x.s");
    EXPECT_EQ(normalizeSeparators("a\\/b//c"), "a/b/c");
}

TEST(Paths, FindsFilesButNotFolders) {
    const TestFolder folder;
    // A folder named like a source file, so that the search below has something that exists but
    // must not be found.
    std::filesystem::create_directory(folder.path / "sub.s");
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // anything looks for it.
    std::ofstream(folder.path / "x.s") << "NOP";
    const std::string inc = folder.path.string();

    // The expected path is resolved as well because /tmp is a symbolic link on some systems.
    EXPECT_EQ(resolvePath("/tmp\\x.s"), std::filesystem::weakly_canonical("/tmp/x.s"));
    EXPECT_TRUE(canOpenFile(inc + "\\x.s"));
    // Blanks and quotes around the name are removed, and the folders are tried in turn until one
    // has the file.
    EXPECT_EQ(findIncludeFile(" \"x.s\" ", {".", inc}, ""), inc + "/x.s");
    EXPECT_EQ(findIncludeFile(inc + "/x.s", {"."}, ""), inc + "/x.s");
    // Without its leading slash the path can be found only by joining it to the root.
    EXPECT_EQ(findIncludeFile(inc.substr(1) + "/x.s", {"/"}, ""), inc + "/x.s");
    // No folders are given, so the file is found only beside the including one, which lies in the
    // root.
    EXPECT_EQ(findIncludeFile(inc.substr(1) + "/x.s", {}, "/a.s"), inc + "/x.s");
    EXPECT_EQ(findIncludeFile("sub.s", {inc}, ""), std::nullopt);
    // Joined to a folder, an empty name would lead to the folder itself, which exists but is no
    // file.
    EXPECT_EQ(findIncludeFile("", {inc}, inc + "/x.s"), std::nullopt);
    // Longer than file systems allow for a name; the answer has to be an empty result, not an
    // exception.
    EXPECT_EQ(findIncludeFile(std::string(5000, 'x'), {inc}, inc + "/x.s"), std::nullopt);
}

} // namespace
