// From the text of a source to the lines for the parser, reading included.
#include "assembler/chips/platform.h"
#include "assembler/preprocessor/preprocessor.h"
#include "tests/assembler/test_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

// What the preprocessor makes of a source.
struct Result {
    std::string lines;    // each as "number:text" and a line feed
    std::string messages; // without their prefix and the empty file's name
    int32_t errors = 0;
    bool isWhole = false; // the source could be read to its end
};

// Leaves WARNING in place, unlike the parser's tests, so an expected warning here begins with it.
std::string shorten(std::string text) {
    for (std::string_view part : {"orvaAsm: ", "ERROR: ", " in file <>"})
        for (size_t found; (found = text.find(part)) != std::string::npos;)
            text.erase(found, part.size());
    return text;
}

// Runs the reader and the preprocessor alone and returns the lines that a parser would get. If a
// file is given, source is ignored. budget is what remains of ExpansionLimits::Budget and must not
// exceed it, as the difference is unsigned.
Result preprocess(std::string_view source, const AsmOptions &options = {}, const char *file = nullptr,
                  uint64_t budget = ExpansionLimits::Budget) {
    static const AsmPlatform platform = makePlatform(*parseChipVersion("6540xx"));
    std::ostringstream messages;
    Log::LogContext log(messages);
    SourceReader reader(log);
    reader.limits.allow(ExpansionLimits::Budget - budget, {});
    ObjectFile object;
    Result result;
    Preprocessor preprocessor(log, reader, platform, object, options);
    preprocessor.addDefinitions(options.definitions);
    result.isWhole = file ? reader.openFile(file) : reader.openBuffer(source.data(), source.size());
    // After a failed read nothing is preprocessed, and the lines are those the reader had before
    // the bad place: a followed by b\x7F leaves 1:a.
    if (result.isWhole)
        preprocessor.run();
    // line() is the number in the file that the line came from. Lines from a macro have the number
    // of its call, copies of a .rept that of the line in the body.
    for (const SourceLine &line : reader.lines)
        result.lines.append(std::to_string(line.line())).append(":").append(line.text()).append("\n");
    result.messages = shorten(messages.str());
    result.errors = log.errorCount();
    return result;
}

struct Case {
    std::string_view source;
    std::string_view lines;
    std::string_view messages = "";
};

template <size_t Count>
void check(const Case (&cases)[Count]) {
    for (const Case &test : cases) {
        Result result = preprocess(test.source);
        EXPECT_EQ(result.lines, test.lines) << test.source;
        EXPECT_EQ(result.messages, test.messages) << test.source;
    }
}

TEST(SourceReader, CommentsAndWhiteSpace) {
    check({
        {"", ""},
        {"a\r\nb\rc\n\n // x\nd", "1:a\n2:b\n3:c\n6:d\n"},
        {"\tlabel: \t add  r1,\vr2  ", "1:label: add r1, r2\n"},
        {"a /* c */ b\na/* c */b\na // c\na / b\na /", "1:a b\n2:a b\n3:a\n4:a / b\n5:a /\n"},
        {"x \"/* b */  // \\\"\" y", "1:x \"/* b */  // \\\"\" y\n"},
        {"/* x **/ y\n/**/\n/* c */ .word 1", "1:y\n3:.word 1\n"},
        {"a /* start\nmiddle *\n/ end */ b", "1:a\n3:b\n"},
        {"\xE2 \"", "", "Non-ascii character found outside of comment/string (code: 0xE2) at line 1\n"},
        {"\"\xE2\" /* \xE2\x01 */ // \x7F\na", "1:\"\xE2\"\n2:a\n"},
        {"a\nb\x7F", "1:a\n", "Non-print character found outside of comment/string (code: 0x7F) at line 2\n"},
        {"a\n/* x", "1:a\n", "The ending of the multiline comment was not found.\n"},
    });
    // The length is given because a plain literal would end at its zero byte.
    EXPECT_EQ(preprocess({"a\0", 2}).messages,
              "Non-print character found outside of comment/string (code: 0x00) at line 1\n");
}

// Code is passed over many characters at a time, and a step may end anywhere around a directive.
TEST(Preprocessor, FindsDirectivesWhereverCodeEnds) {
    // 48 lengths with three indents make 144 sources, which move the .set one character at a time
    // past wherever a step may end.
    for (size_t length = 1; length <= 48; ++length) {
        for (const std::string indent : {"", "\t", "\n\n "}) {
            const std::string code(length, 'a');
            const std::string last = std::to_string(4 + std::ranges::count(indent, '\n'));
            EXPECT_EQ(
                preprocess("jump .L1\n" + code + "\n" + indent + ".set X 5\nadd X, X, X, X, X, X").lines,
                "1:jump .L1\n2:" + code + "\n" + last + ":add 5, 5, 5, 5, 5, 5\n");
        }
    }
}

// A name is replaced only where it stands as a whole: N: stays a label and x.N a longer name, but
// [N] becomes [4]. A group in parentheses is worked out when the symbol is defined and other text
// is kept, so A is 6 and B becomes 6+1, not 7.
TEST(Preprocessor, Symbols) {
    // Replacing goes on in what a definition has put in: A becomes B and then 1, although B is
    // defined after A. .set X, 5 defines the name X with its comma, so add X, 1 becomes add 5 1
    // and an X without a comma isn't found. .local a takes a out of the .global list before it.
    // .SET isn't .set and is left for the parser.
    check({
        {".set N 4\nadd r1, N\nN: \nx.N [N]", "2:add r1, 4\n3:N:\n4:x.N [4]\n"},
        {".set N 4\n.set N 5\nN", "3:4\n", "Symbol name already defined as symbol at line 2\n"},
        {".set N 4\n.unset N\n.set N 5\nN\n.unsetall\nN", "4:5\n6:N\n"},
        {".unset Q", "", "Symbol Q not defined at line 1\n"},
        {".set V0 1\n.set X V0\nX", "3:V0\n", "Symbol name can't be a register name at line 1\n"},
        {".set .if 1\n.set BRU.BRA 1\n.set", "",
         "Symbol name can't be a keyword at line 1\nSymbol name can't be a keyword at line 2\n"
         "Invalid syntax. Please specify a symbol at line 3\n"},
        {".set A (2*3)\n.set B A+1\nB", "3:6+1\n"},
        {".set F\nF", "2:F\n"},
        // A comma belongs to the name; it is found wherever it stands as a whole.
        {".set X, 5\nadd X, 1\nadd X", "2:add 5 1\n3:add X\n"},
        // Definitions apply in their order, also to what an earlier one has put in.
        {".set A B\n.set B 1\nA,B", "3:1,1\n"},
        {".set A X\n.set X, 5\nadd A, 1", "3:add 5 1\n"},
        {".equ B 1\n.set A B\nA", "3:1\n"},
        {".set n 1\nn n n n n n n n n n n n n n n n n n n n", "2:1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1\n"},
        {".set X (1\nX", "2:ERROR\n", "Too many open parentheses at line 1\n"},
        {".set X 2 (a)\nX", "2:ERROR\n", "Invalid operator a at line 1\n"},
        {".", "", "Invalid preprocessor directive at line 1\n"},
        {".global b, a,\n.local a\nx", "1:.global b\n2:.local a\n3:x\n"},
        {".global .Ltmp", "",
         "Confusing symbol declaration .Ltmp as both global and auto-hidden at line 1\n"},
        {".set WIDTH 16\n.print WIDTH\n.print OTHER\n.print \"WIDTH\"",
         "2:.print \"orvaAsm: NOTE: Symbol <WIDTH> = <16>\"\n3:.print OTHER\n4:.print \"WIDTH\"\n"},
        {"a\n.line 3\n.hidden x\n.SET x\n.end\nb", "1:a\n4:.SET x\n"},
    });
    AsmOptions options;
    // The line feed in a value becomes a blank and both B are replaced in turn: A, B B, 1 1. A
    // definition without a name has no effect, and a line that ends up empty is dropped.
    options.definitions = {{"", "x"}, {"A", "B\nB"}, {"B", "1"}, {"NONE", ""}};
    EXPECT_EQ(preprocess("A\nNONE .word 1\nNONE", options).lines, "1:1 1\n2:.word 1\n");
}

TEST(Preprocessor, Repeats) {
    // .rept repeats its whole body (a, b, a, b), but .irp goes through all values for one line
    // before it takes the next, so both add lines come before the sub lines.
    check({
        {".rept 1+2\nnop\n.endr\nx", "2:nop\n2:nop\n2:nop\n4:x\n"},
        {".repeat 2\na\n\nb\n.endr", "2:a\n4:b\n2:a\n4:b\n"},
        {".rept 0\na\n.endr\nb", "4:b\n"},
        {".rept -1\na\n.endr\nb", "4:b\n", "Invalid repeat specifier at line 1\n"},
        {".rept\na\n.endr\nb", "4:b\n", "Invalid syntax. Please specify a symbol at line 1\n"},
        {".rept 2\n.set a 1\n.endr\nb", "", ".rept / .repeat must end with .endr at line 1\n"},
        {".endr\nb", "2:b\n", "Unexpected .endr directive at line 1\n"},
        {".irp size, 1, 2\nadd \\size\nsub \\size,\\size\n.endr", "2:add 1\n2:add 2\n3:sub 1,1\n3:sub 2,2\n"},
        {".irp x\na\n.endr\nb", "4:b\n", "Invalid syntax. Please specify value's symbol at line 1\n"},
        {".irp x, 1\na", "", ".irp must end with .endr at line 1\n"},
        {".rept 2147483647\na\n.endr\nb\n.endif", "",
         "Repeats, macros and symbols make more than 256 MiB of source at line 1\n"},
    });
}

TEST(Preprocessor, Macros) {
    // A missing argument takes its default, or nothing if it has none, so a bare m gives add , 5.
    // A - asks for the default too, and a comma at the end adds no argument. The number in L\@
    // goes up with each call, from 0 to 1. Parameter names are matched whole: \ab gives 2, not 1b,
    // and \abc stays because there is no such parameter.
    check({
        {".macro m a, b=5\nadd \\a, \\b\n.endm\nm 1\nm 1, 2\nm 1, -\nm\nm 1, 2,\nm 1, 2, 3",
         "4:add 1, 5\n5:add 1, 2\n6:add 1, 5\n7:add , 5\n8:add 1, 2\n",
         "You must provide 2 parameters for the macro <m> at line 9\n"},
        {".macro m\nL\\@ nop\n\\@:\n.endm\nm\nm", "5:L0 nop\n5:\\@:\n6:L1 nop\n6:\\@:\n"},
        {".macro m a ab\n\\ab \\a.b \\abc\n.endm\nm 1 2", "4:2 1.b \\abc\n"},
        {".macro m\nnop\n.exitm\nnop\n.endm\nm", "6:nop\n"},
        {".macro m c\n.if \\c\na\n.else\nb\n.endif\n.endm\nm 1\nm 0", "8:a\n9:b\n"},
        {".macro _m\n.endm\n.macro\n.endm\n.macro m\n.endm\n.macro m\n.endm\n.purgem m\n.macro m\n.endm", "",
         "Invalid macro name(_m) at line 1\nMacro name is empty at line 3\n"
         "Duplicate or invalid msacro name(m) at line 7\n"},
        {".purgem m x\n.purgem m\n.endm\n.exitm\n.macro m", "",
         "Invalid .purgem syntax at line 1\nMacro m not defined at line 2\n"
         "Unexpected .endm directive at line 3\nUnexpected .exitm directive at line 4\n"
         "EOF inside a macro definition at line 5\n"},
        {".macro a\n.macro b\n.endm\nx\n.endm", "4:x\n",
         "Nested macros not allowed at line 1\nUnexpected .endm directive at line 5\n"},
    });
}

TEST(Preprocessor, Conditionals) {
    // Only the first true branch of a chain is kept. Inside a skipped block a nested .if is
    // matched with its .endif but not evaluated, so 1/0 brings no message, and the .set has no
    // effect. An expression that fails counts as 0: .if skips its block, but .ifeq keeps it, hence
    // 8:c.
    check({
        {".if 0\na\n.elseif 1\nb\n.elseif 1\nc\n.else\nd\n.endif\ne", "4:b\n10:e\n"},
        {".if 0\n.if 1/0\na\n.else\nb\n.endif\n.set X 1\n.endif\nX", "9:X\n"},
        {".set N 2\n.if N == 2\na\n.else\nb\n.endif", "3:a\n"},
        {".ifge -1\na\n.endif\n.iflt -1\nb\n.endif\n.ifgt 0\nc\n.endif\n.ifle 0\nd\n.endif\n.ifeq 0\ne\n"
         ".endif\n.ifne 0\nf\n.endif\n.ifne 2\ng\n.endif",
         "5:b\n11:d\n14:e\n20:g\n"},
        {".if\na\n.endif\n.if X\nb\n.endif\n.ifeq 1/0\nc\n.endif", "8:c\n",
         "Empty expression at line 1\nInvalid operator X at line 4\nDivision by zero at line 7\n"},
        {".ifc \"ab\" , \"ab\"\na\n.endif\n.ifeqs \"ab\",\"AB\"\nb\n.endif\n.ifnc \"\", \"x\"\nc\n.endif",
         "2:a\n8:c\n"},
        {".ifc \"a\" \"a\"\n.endif\n.ifnc \"a\",\n.endif\n.ifc a, \"a\"\n.endif\n.ifc \"a\", \"\"\n.endif",
         "",
         "Invalid .ifc/.ifeqs syntax at line 1\nInvalid .ifnc/.ifnes syntax at line 3\n"
         "Strings must be enclosed by double quotes at line 5\nInvalid .ifc/.ifeqs syntax at line 7\n"},
        {".ifdef V0\na\n.endif\n.ifdef .set\nb\n.endif\n.ifndef NONE\nc\n.endif\n.ifdef BRU.BRA\nd\n.endif",
         "2:a\n8:c\n"},
        {".ifdef 9a\n.endif\n.ifdef (X)\n.endif\n.ifnotdef\n.endif", "",
         "Invalid symbol - starts with a number at line 1\n"
         "Invalid .ifdef syntax. Please specify a symbol at line 3\n"
         "Invalid .ifndef/.ifnotdef syntax. Please specify a symbol at line 5\n"},
        {".if 0\n.else\na\n.else\nb\n.endif\n.endif x\n.else\n.elseif", "3:a\n",
         "duplicate .else directive at line 4\nInvalid .endif syntax at line 7\nToo many .endif s at line 7\n"
         "No match for .else directive at line 8\nNo match for .elseif directive at line 9\n"},
        {"x\n.if 1\n.if 1\na", "1:x\n4:a\n",
         "End of file inside conditional.\nHere is the start of the unterminated conditional at line 4\n"
         "End of file inside conditional.\nHere is the start of the unterminated conditional at line 3\n"},
    });
    // 100,000 conditionals are open at once, and the text inside them keeps its number, 100001.
    std::string nested;
    for (int depth = 0; depth < 100'000; ++depth)
        nested += ".if 1\n";
    nested += "a\n";
    for (int depth = 0; depth < 100'000; ++depth)
        nested += ".endif\n";
    EXPECT_EQ(preprocess(nested).lines, "100001:a\n");
}

// A source that is read in many pieces, with comments, macros and repeats across their borders.
TEST(SourceReader, BigSources) {
    std::string source, expected;
    uint32_t line = 0;
    // Adds a line to the source and counts it; the result, if there is one, goes to expected under
    // that number. Comments and the bodies of macros and repeats pass an empty result, as they
    // leave nothing in place.
    auto add = [&](std::string_view text, std::string_view result) {
        source.append(text).append("\n");
        ++line;
        if (!result.empty())
            expected.append(std::to_string(line)).append(":").append(result).append("\n");
    };
    std::string body;
    for (int index = 0; index < 30'000; ++index) {
        std::string code = "add r1, " + std::to_string(index);
        add("\t" + code + "  // comment", code);
        if (index % 1000 == 0) {
            add("/* " + std::string(5000, 'x'), "");
            add("*/ .word " + std::to_string(index), ".word " + std::to_string(index));
        }
    }
    add(".macro big value", "");
    // The number of the big 7 line below: 20,000 lines of body, the .endm and the call itself.
    uint32_t call = line + 20'000 + 2;
    for (int index = 0; index < 20'000; ++index) {
        add("mul r1, \\value", "");
        body.append(std::to_string(call)).append(":mul r1, 7\n");
    }
    add(".endm", "");
    add("big 7", "");
    expected += body;
    add(".rept 2", "");
    // Has to come before the nops are added, while line is still that of the .rept and the body
    // begins at line + 1.
    for (int copy = 0; copy < 2; ++copy)
        for (int index = 0; index < 20'000; ++index)
            expected.append(std::to_string(line + 1 + index)).append(":nop\n");
    for (int index = 0; index < 20'000; ++index)
        add("nop", "");
    add(".endr", "");

    Result result = preprocess(source);
    // EXPECT_TRUE instead of EXPECT_EQ, so that a failure doesn't print texts of this size.
    EXPECT_TRUE(result.lines == expected);
    EXPECT_EQ(result.messages, "");
    const TestFolder folder;
    const std::filesystem::path file = folder.path / "big.s";
    std::ofstream(file) << source;
    EXPECT_TRUE(preprocess({}, {}, file.c_str()).lines == expected);

    // A bad character is found before anything else, wherever it stands.
    result = preprocess(".endif\n" + source + "\x7F");
    // The .endif in front would be a second error if the preprocessor had run.
    EXPECT_EQ(result.errors, 1);
    EXPECT_FALSE(result.isWhole);
}

// Each of these would go on for ever, or until the memory is gone.
TEST(Preprocessor, RunawaySources) {
    // A macro that calls itself is cut off at 100,000 levels, with one message even if it does so
    // twice, and the source goes on with x. The third doubles its argument on each level: 8
    // characters reach 256 MiB after 25 doublings, so the budget stops it first, and that ends the
    // source before x and .endif.
    check({
        {".macro m\nm\n.endm\nm\nx", "5:x\n", "Macro calls are nested more than 100000 deep at line 4\n"},
        {".macro m\nm\nm\n.endm\nm\nx", "6:x\n", "Macro calls are nested more than 100000 deep at line 5\n"},
        {".macro m a\nm \\a\\a\n.endm\nm 12345678\nx\n.endif", "",
         "Repeats, macros and symbols make more than 256 MiB of source at line 4\n"},
    });
    std::string crossed = ".irp x, " + std::string(100'000, 'v') + "\n";
    for (int use = 0; use < 50'000; ++use)
        crossed += "\\x";
    EXPECT_EQ(preprocess(crossed + "\n.endr").messages,
              "Repeats, macros and symbols make more than 256 MiB of source at line 1\n");
    std::string doubling = ".set a0 " + std::string(1 << 20, 'x') + "\n";
    for (char step = '1'; step <= '9'; ++step)
        doubling.append(
            {'.', 's', 'e', 't', ' ', 'a', step, ' ', 'a', char(step - 1), ',', 'a', char(step - 1), '\n'});
    EXPECT_EQ(preprocess(doubling).messages,
              "Repeats, macros and symbols make more than 256 MiB of source at line 9\n");
    // Messages count as well, as far as they are more than the text.
    for (std::string_view line : {".endif", ".if 1"}) {
        const Result result = preprocess(".macro m\n" + std::string(line) + "\n.endm\n.rept 10000\nm\n.endr",
                                         {}, nullptr, 1 << 20);
        EXPECT_LT(result.errors, 5000) << line;
        EXPECT_TRUE(result.messages.ends_with("256 MiB of source at line 5\n")) << line;
    }
}

// The source ends where the budget does, and what makes no text counts too.
TEST(Preprocessor, SpentBudget) {
    // A0 would become 2^29 words through doubling. Through chain it stays a single word but takes
    // 1000 replacements for each use.
    std::string doubling, chain;
    for (int step = 0; step < 29; ++step) {
        const std::string next = " A" + std::to_string(step + 1);
        doubling.append(".set A" + std::to_string(step) + next + next + "\n");
    }
    for (int step = 0; step < 1000; ++step)
        chain.append(".set A" + std::to_string(step) + " A" + std::to_string(step + 1) + "\n");
    std::string parameters;
    for (int index = 0; index < 1000; ++index)
        parameters.append(" p" + std::to_string(index));
    const std::string repeats = ".rept 100000\nA0\n.endr\nA0\nA0\nx";
    const struct {
        std::string source;
        // The line of the A0 inside the .rept: 29 definitions and the .rept come before it in the
        // first case, which makes 31.
        int messageLine;
    } cases[] = {
        {doubling + repeats, 31},
        {chain + repeats, 1002},
        {".macro A0" + parameters + "\n.endm\n" + repeats, 4},
        {".macro A0\n.set a\\@ 1\n.endm\n" + repeats, 5},
    };
    for (const auto &[source, messageLine] : cases) {
        const Result result = preprocess(source, {}, nullptr, 10 << 20);
        EXPECT_EQ(result.lines, "");
        EXPECT_EQ(result.messages, "Repeats, macros and symbols make more than 256 MiB of source at line " +
                                       std::to_string(messageLine) + "\n");
    }
}

// They take next to nothing from the budget.
TEST(Preprocessor, ManySymbolsInALine) {
    std::string source, names, values;
    for (int index = 100; index < 400; ++index) {
        const std::string number = std::to_string(index);
        source.append(".set N" + number + " " + number + "\n");
        names.append(" N" + number);
        values.append(" " + number);
    }
    // The names and their blanks take 1500 characters. Counting the whole line again for each of
    // the 300 replacements would come to several hundred thousand, far over 4000.
    const Result result = preprocess(source + ".word" + names, {}, nullptr, 4000);
    EXPECT_EQ(result.lines, "301:.word" + values + "\n");
    EXPECT_EQ(result.messages, "");
}

// Each use looks for all of them.
TEST(Preprocessor, ManySymbolsWithTheSameFirstWord) {
    std::string source;
    for (int index = 0; index < 256; ++index)
        source.append(".set c[" + std::to_string(index) + "] " + std::to_string(index) + "\n");
    for (int use = 0; use < 800; ++use)
        source.append("c[255]\n");
    // Each of the 800 uses has 256 names that begin with c, and a hundredth of the budget has to
    // do for all of them.
    const Result result = preprocess(source, {}, nullptr, ExpansionLimits::Budget / 100);
    EXPECT_TRUE(result.lines.ends_with("\n1056:255\n"));
    EXPECT_EQ(result.messages, "");
}

TEST(Preprocessor, ManyDefinitionsOfOneName) {
    AsmOptions options;
    // Every definition puts A in place of A, so the text doesn't grow, and still a single line
    // uses up the 10,000.
    options.definitions.assign(2000, {"A", "A"});
    EXPECT_EQ(preprocess("A\nA", options, nullptr, 10'000).messages,
              "Repeats, macros and symbols make more than 256 MiB of source at line 1\n");
}

TEST(Preprocessor, Includes) {
    const TestFolder folder;
    std::filesystem::create_directory(folder.path / "inc");
    auto write = [&](const char *name, std::string_view text) { std::ofstream(folder.path / name) << text; };
    // N is defined in one.inc and replaced here, so symbols outlast the file that defines them.
    // Lines are numbered within their own file, hence 2:first, 2:4 and 1:second. An .include that
    // fails leaves only messages, and the source goes on to last.
    write("main.s",
          ".include \"one.inc\"\nN\n.include two.inc\n.include missing.inc\n.include\n.include \"one\nlast");
    write("one.inc", ".set N 4\nfirst\n");
    // Would be taken if the include paths came before the folder of main.s; the expected first
    // shows that they come after it.
    write("inc/one.inc", "wrong\n");
    write("inc/two.inc", "second\n\x01\nnever\n");
    // Two includes on each of 200 levels would open 2^200 files. Just two messages are expected,
    // one for each line of the deepest file.
    write("self.s", "a\n.include self.s\n.include self.s\n");
    write("end.s", ".include end.inc\nb");
    write("end.inc", "a\n.END\n");
    write("open.s", ".if 0\na");
    write("spelt.s", "a\n.include inc/../spelt.s\n.include ./inc/../spelt.s\n");
    // Each file includes the next one 60 times, so the empty wide6.s would be opened 60^6 times,
    // over 46 billion.
    for (int level = 0; level < 6; ++level) {
        std::string lines;
        for (int line = 0; line < 60; ++line)
            lines.append(".include wide").append(std::to_string(level + 1)).append(".s\n");
        write(("wide" + std::to_string(level) + ".s").c_str(), lines);
    }
    write("wide6.s", "");
    // /dev/zero has no end, so only the budget stops the read. As the source ends with that, the
    // second .include brings no message.
    write("zero.s", ".include /dev/zero\n.include /dev/zero\nb");

    AsmOptions options;
    options.includePaths = {(folder.path / "inc").string()};
    auto run = [&](const char *name, uint64_t budget = ExpansionLimits::Budget) {
        Result result = preprocess({}, options, (folder.path / name).c_str(), budget);
        const std::string prefix = folder.path.string() + "/";
        for (size_t found; (found = result.messages.find(prefix)) != std::string::npos;)
            result.messages.erase(found, prefix.size());
        return result;
    };
    Result result = run("main.s");
    EXPECT_EQ(result.lines, "2:first\n2:4\n1:second\n7:last\n");
    EXPECT_EQ(
        result.messages,
        "Non-print character found outside of comment/string (code: 0x01) in file <inc/two.inc> at line 2\n"
        "File <missing.inc> not found in file <main.s> at line 4\n"
        "Invalid syntax for .include - missing name file in file <main.s> at line 5\n"
        "Invalid syntax for.include - Quotes not closed. in file <main.s> at line 6\n"
        "File <\"one> not found in file <main.s> at line 6\n");

    result = run("self.s");
    EXPECT_EQ(result.messages, "Files are included more than 200 deep in file <self.s> at line 2\n"
                               "Files are included more than 200 deep in file <self.s> at line 3\n");
    // Another spelling is no other file.
    result = run("spelt.s");
    EXPECT_EQ(std::ranges::count(result.messages, '\n'), 2) << result.messages;
    EXPECT_TRUE(result.messages.starts_with("Files are included more than 200 deep in file <"))
        << result.messages;
    // The budget has to run out in wide5.s, the last level that includes anything; the line is
    // left open.
    EXPECT_TRUE(
        run("wide0.s", 1 << 20)
            .messages.starts_with(
                "Repeats, macros and symbols make more than 256 MiB of source in file <wide5.s> at line "));
    result = run("zero.s", 1 << 20);
    EXPECT_EQ(result.lines, "");
    EXPECT_EQ(result.messages,
              "Repeats, macros and symbols make more than 256 MiB of source in file <zero.s> at line 1\n");
    EXPECT_EQ(run("end.s").messages, "WARNING 32: .END found in included file end.inc at line 2\n");
    EXPECT_TRUE(run("open.s").messages.starts_with("End of file inside conditional. in file <open.s>\n"));
}

} // namespace
