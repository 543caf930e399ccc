// What the options of the command line become, older forms included, and what is refused.
#include "assembler/driver/command_line.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

namespace {

using Arguments = std::vector<const char *>;

// Feeds lists of arguments to parseCommandLine and looks at what it leaves in options and what it
// writes to stream through log. All three start afresh for each test, but within a test they keep
// what earlier calls left, so a test that parses more than once has to reset whatever it checks.
class CommandLineTest : public testing::Test {
protected:
    bool parse(const Arguments &arguments) { return parseCommandLine(log, arguments, options); }

    std::ostringstream stream;
    Log::LogContext log{stream};
    AsmOptions options;
};

TEST_F(CommandLineTest, CurrentFormsTakeTheNextArgument) {
    ASSERT_TRUE(parse({"--cv",    "6540xx",
                       "a.s",     "-o",
                       "x",       "-o",
                       "y.o",     "-i",
                       "inc/",    "-i",
                       "/",       "--relocBase",
                       "-7",      "--arch",
                       "riscv",   "--forceDelaySlots",
                       "11",      "--forceLoadDelay",
                       "0",       "-Da",
                       "-Db:1:2", "-",
                       "",        "-Werror=asm",
                       "-L",      "-g"}));
    EXPECT_EQ(stream.str(), "");
    // The argument 6540xx selects the chip entry that is called 6470xx, so the name found here
    // differs from the one given.
    EXPECT_EQ(options.chipVersion->name, "6470xx");
    EXPECT_EQ(options.inputFiles, (std::vector<std::string>{"a.s", "-", ""}));
    // The second -o has replaced x; the older -o: form in the next test collects both files
    // instead.
    EXPECT_EQ(options.outputFiles, std::vector<std::string>{"y.o"});
    // The current folder comes first. A trailing slash is cut off, except where it is the whole
    // path and nothing would remain.
    EXPECT_EQ(options.includePaths, (std::vector<std::string>{".", "inc", "/"}));
    EXPECT_EQ(options.relocBase, -7);
    EXPECT_EQ(options.elfMachine, ElfMachine::RiscV);
    EXPECT_EQ(options.forceDelaySlots, 11);
    EXPECT_EQ(options.forceLoadDelay, 0);
    ASSERT_EQ(options.definitions.size(), 2u);
    EXPECT_EQ(options.definitions[0].value, "");
    EXPECT_EQ(options.definitions[1].name, "b");
    // Only the first colon divides the name from the value.
    EXPECT_EQ(options.definitions[1].value, "1:2");
    EXPECT_TRUE(options.werrorAsm && !options.werrorAnalyzer && options.optimizeLabels && options.debugInfo);
}

TEST_F(CommandLineTest, OlderFormsWorkWithAWarning) {
    ASSERT_TRUE(parse({"-o:a.o", "-o:b.o", "-I:inc", "-relocBase:", "-forceDelaySlots:3", "-nowarn:LOW",
                       "-showWarnings:0x10", "-nowarn:10,41", "-list", "-cv:kt7x5x"}));
    EXPECT_EQ(options.outputFiles, (std::vector<std::string>{"a.o", "b.o"}));
    // The older form may leave out the number and then means 200, while --relocBase without one is
    // refused.
    EXPECT_EQ(options.relocBase, 200);
    EXPECT_EQ(options.forceDelaySlots, 3);
    EXPECT_EQ(log.maxShownWarnings, 16);
    EXPECT_TRUE(options.listing);
    EXPECT_FALSE(log.isShown(Log::WARN_UNALIGNED_LABEL({}, 0)));
    // Warning 41 stays shown although the list after -nowarn: names it behind 10.
    EXPECT_TRUE(log.isShown(Log::WARN_UNUSED_ALIAS({}, "")));
    // One warning for each of the ten arguments.
    EXPECT_EQ(log.warningCount(), 10);
    const std::string lines = stream.str();
    // The chip is dealt with ahead of the other options: its warning is the first line although
    // -cv: is the last argument.
    EXPECT_TRUE(lines.starts_with(
        "orvaAsm: WARNING 42: Deprecated command line argument '-cv:'. Use '--cv' instead."));
    EXPECT_NE(lines.find("'-i:'. Use '-i'"), std::string::npos);
    EXPECT_NE(lines.find("'-nowarn:LOW'. Use '-W'"), std::string::npos);
}

TEST_F(CommandLineTest, AWrongOptionIsReportedOnceAndEndsTheReading) {
    const std::pair<Arguments, std::string_view> cases[] = {
        {{}, "NOTE: Usage: orvaAsm [<options>]"},
        {{"--cv"}, "Invalid chip version specifier."},
        {{"--cv", "6530xx"}, "Invalid chip version specifier."},
        {{"-L", "-L"}, "-L switch specified twice"},
        {{"--noSPrefixing", "-noSPrefixing"}, "Duplicate -noSPrefixing"},
        {{"-o"}, "Invalid output file/path specifier"},
        {{"-i", ""}, "Invalid include path specifier"},
        {{"-D:1"}, "Invalid symbol specifier"},
        {{"-Werror=all"}, "Invalid -Werror switch"},
        {{"-Wx"}, "Invalid -W argument"},
        {{"-Wno-"}, "Invalid -Wno- argument"},
        {{"-nowarn:"}, "Invalid -nowarn argument"},
        {{"--arch", "ARM"}, "Invalid --arch switch"},
        {{"--relocBase"}, "Invalid parameter \"\" for -relocBase"},
        {{"--relocBase", "x7"}, "Invalid parameter \"x7\" for -relocBase"},
        {{"--forceDelaySlots", "12"}, "Invalid -forceDelaySlot switch"},
        {{"--forceDelaySlots", "0x1"}, "Invalid -forceDelaySlot switch"},
        {{"--forceLoadDelay", "1001"}, "Invalid -forceLoadDelay switch"},
        {{"--showWarnings", "few"}, "Invalid value of warning level"},
        {{"-q"}, "Invalid command line specifier: -q."},
    };
    // Text, counts and options are all cleared for each case; otherwise a message or a switch left
    // by an earlier case could decide the result of this one.
    for (const auto &[arguments, message] : cases) {
        stream.str("");
        log.resetCounts();
        options = {};
        EXPECT_FALSE(parse(arguments)) << message;
        EXPECT_NE(stream.str().find(message), std::string::npos) << message << "\n" << stream.str();
        // At most one rather than exactly one, because the usage shown for an empty command line
        // is a note and not an error.
        EXPECT_LE(log.errorCount(), 1);
    }
}

// Reading stops at -h, so --bogus, which would be refused, is never reached and the result is
// true. An empty command line shows the usage too but returns false.
TEST_F(CommandLineTest, HelpEndsTheReadingButTheRunGoesOn) {
    EXPECT_TRUE(parse({"--cv", "kt7310", "a.s", "-h", "--bogus"}));
    EXPECT_EQ(options.inputFiles.size(), 1u);
    const std::string usage = stream.str();
    EXPECT_EQ(std::count(usage.begin(), usage.end(), '\n'), 22);
}

// Both lists parse without complaint, even with no chip given; that two inputs can't share one
// output is found only by checkCommandLine.
TEST_F(CommandLineTest, OptionsThatContradictEachOther) {
    ASSERT_TRUE(parse({"a.s", "b.s", "-o", "x.o"}));
    EXPECT_FALSE(checkCommandLine(log, options));
    // Comparing the whole text also shows that parsing itself wrote nothing.
    EXPECT_EQ(stream.str(), "orvaAsm: ERROR: Cannot specify -o when generating multiple output files\n");

    options = {};
    ASSERT_TRUE(parse({"--noFinalSlotCompression", "-"}));
    EXPECT_TRUE(checkCommandLine(log, options));
    // The log isn't reset together with options, so this counts the whole test. The first half
    // adds nothing, since its only message was an error.
    EXPECT_EQ(log.warningCount(), 2);
}

} // namespace
