// The library as its hosts use it: objects and messages in memory, from several threads at once.
#include "tests/assembler/library.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <malloc.h>
#include <sys/mman.h>
#include <thread>

// Only there with the sanitizer, which keeps freed memory for a while.
extern "C" [[gnu::weak]] int __asan_address_is_poisoned(const volatile void *address);

namespace {

constexpr uintptr_t pageSize = 4096;

// For memory of many pages.
bool isFreed(const char *memory) {
    // A weak symbol that nobody defines has a null address, so this asks whether the sanitizer is
    // linked in.
    if (__asan_address_is_poisoned)
        return __asan_address_is_poisoned(memory) != 0;
    unsigned char residence;
    // mincore accepts only the start of a page, so this moves on to the next one: 0x7010 gives
    // 0x8000, and so does 0x7000. The memory must therefore reach well beyond its first page.
    const uintptr_t page = (reinterpret_cast<uintptr_t>(memory) + pageSize) / pageSize * pageSize;
    // The call fails for a page that is no longer mapped. The residence it reports is of no
    // interest, but it needs a byte to write to.
    return mincore(reinterpret_cast<void *>(page), pageSize, &residence) != 0;
}

// Loads the library anew for each test and frees its results afterwards, also when an assertion
// has ended the test early. Tests can therefore leave results unfreed unless the freeing is what
// they look at.
class ProcessTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(library.process && library.freeResults); }
    void TearDown() override { library.freeResults(); }

    AssemblerLibrary library;
};

// The call that the shader compiler makes for every shader.
TEST_F(ProcessTest, CompilersCallWithAnEmptyText) {
    const auto result =
        library.assemble({"-noFinalSlotCompression", "-cv:6540xx", "-noSPrefixing", "-nowarn:20"}, "");
    EXPECT_EQ(result.value, 0);
    EXPECT_EQ(result.object.substr(0, 4), "\x7F"
                                          "ELF");
    // Byte 48 of a 32-bit ELF header is the low byte of the section count. Even an empty text
    // gives sections.
    EXPECT_EQ(result.object[48], 7) << "sections";
    // Four lines for the four options in their older form and one for --noFinalSlotCompression
    // itself.
    EXPECT_EQ(std::count(result.log.begin(), result.log.end(), '\n'), 5);
    size_t deprecations = 0;
    // Stepping past each hit keeps the search from finding the same one forever.
    for (size_t at = 0; (at = result.log.find("WARNING 42", at)) != std::string::npos; ++at)
        ++deprecations;
    EXPECT_EQ(deprecations, 4u);
    EXPECT_NE(result.log.find("WARNING 39: Deprecated command line argument --noFinalSlotCompression\n"),
              std::string::npos);
}

TEST_F(ProcessTest, RejectedArgumentsLeaveTheObjectAlone) {
    const struct {
        std::initializer_list<const char *> options;
        std::string_view message;
    } cases[] = {
        {{}, "NOTE: Usage: orvaAsm"},
        {{"--cv", "6540xx", "--bogus"}, "ERROR: Invalid command line specifier: --bogus."},
        {{"-a"}, "ERROR: Invalid chip version specifier.\n\n"},
        {{"--cv", "6540xx", "a.s"}, "ERROR: Defining input/output files"},
        {{"--cv", "6540xx", "-o", "a.o"}, "ERROR: For each input file"},
    };
    for (const auto &[options, message] : cases) {
        const auto result = library.assemble(options, "");
        EXPECT_EQ(result.value, 1) << message;
        // The caller's pointer keeps the value it had before the call, which is how assemble tells
        // an untouched object from an empty one.
        EXPECT_FALSE(result.hasObject) << message;
        EXPECT_NE(result.log.find(message), std::string::npos) << result.log;
    }
    // Asking for the version succeeds, yet it gives no object either, so a return value of 0 alone
    // doesn't promise one.
    const auto version = library.assemble({"--version"}, "");
    EXPECT_EQ(version.value, 0);
    EXPECT_FALSE(version.hasObject);
    EXPECT_TRUE(version.log.starts_with("Orvalis Assembler (orvaAsm) v1.13.14 64-bit Build ")) << version.log;
}

TEST_F(ProcessTest, BuffersComeTogetherOrNotAtAll) {
    const char *const arguments[] = {"orvaAsm", "--cv", "6540xx"};
    const char *log = nullptr;
    uint64_t logSize = 0;
    // A text comes in but there is no place for the object, so the call is refused; the message
    // still reaches the log buffer.
    EXPECT_EQ(library.process(3, arguments, "NOP", 3, nullptr, nullptr, &log, &logSize), 1);
    EXPECT_EQ(std::string_view(log, logSize),
              "orvaAsm: ERROR: InputBuffer and OutputBuffer must be used together\n");

    const char *object = nullptr;
    uint64_t objectSize = 0;
    EXPECT_EQ(library.process(3, arguments, "", 0, &object, &objectSize, &log, &logSize), 0);
    // log still pointed at the message of the call before, so the library has to overwrite it even
    // when it has nothing to say.
    EXPECT_EQ(log, nullptr) << "nothing to say";
    EXPECT_EQ(logSize, 0u);
}

TEST_F(ProcessTest, ObjectsStayUntilAllAreFreed) {
    const char *const arguments[] = {"orvaAsm", "--cv", "6540xx"};
    constexpr std::string_view source = ".data\n.fill 16000000"; // more than earlier tests left free
    // Blocks above this size then get a mapping of their own, which free gives back at once and
    // isFreed can notice. Setting the threshold also stops glibc from raising it by itself.
    mallopt(M_MMAP_THRESHOLD, 500'000); // so that the system gets back what is freed
    const char *objects[2] = {};
    for (const char *&object : objects) {
        uint64_t size = 0;
        EXPECT_EQ(
            library.process(3, arguments, source.data(), source.size(), &object, &size, nullptr, nullptr), 0);
        EXPECT_GT(size, 16'000'000u);
    }
    // The second call must not have released the object of the first; only freeResults does that,
    // and for both at once.
    EXPECT_FALSE(isFreed(objects[0]) || isFreed(objects[1]));
    library.freeResults();
    EXPECT_TRUE(isFreed(objects[0]) && isFreed(objects[1]));
}

TEST_F(ProcessTest, SectionsEndWhereTheReservedIndexesBegin) {
    const auto withSections = [](int count) {
        std::string source;
        for (int index = 0; index != count; ++index)
            source += ".section s" + std::to_string(index) + "\n";
        return source;
    };
    // They count towards the limit. ELF reserves section indexes from 0xFF00, or 65280, so 65275
    // named sections make 65279 and pass, and one more makes 65280 and fails.
    constexpr int ownTables = 4; // the null section, symbols and two tables of names
    EXPECT_EQ(library.assemble({"--cv", "6540xx"}, withSections(65279 - ownTables)).value, 0);
    const auto result = library.assemble({"--cv", "6540xx"}, withSections(65280 - ownTables));
    EXPECT_EQ(result.value, 1);
    EXPECT_EQ(result.object, "");
    EXPECT_NE(result.log.find("format. 65280 found in file"), std::string::npos) << result.log;
}

TEST_F(ProcessTest, EightThreadsAtOnceGetTheBytesOfOne) {
    // Many labels, branches and a difference of two labels give the threads names and references
    // to resolve at the same time, and the unknown operation at the end makes sure that there is a
    // message to compare as well.
    std::string source = ".code .text\n";
    for (int index = 0; index != 300; ++index) {
        const std::string number = std::to_string(index);
        source += "label" + number + ":\nBRU.BRA label" + number + "\nNOP 6\n.L" + number + ":\n";
    }
    source += ".data .data\n.word .L299-.L0, label7\nbogus\n";
    const auto expected = library.assemble({"--cv", "6540xx", "-g"}, source);
    EXPECT_EQ(expected.value, 1) << expected.log;

    std::vector<std::thread> threads;
    // Each thread adds to an element of its own, so no lock is needed. The vector mustn't grow
    // while they run, since they hold references into it.
    std::vector<int> differences(8);
    for (int &difference : differences)
        threads.emplace_back([&] {
            for (int run = 0; run != 5; ++run) {
                const auto result = library.assemble({"--cv", "6540xx", "-g"}, source);
                // Adds 1 for each run that differs in either the object or the log. Nothing is
                // freed until TearDown, after all threads have ended.
                difference += result.object != expected.object || result.log != expected.log;
            }
        });
    // The counts may be read only once every thread has been joined.
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(differences, std::vector<int>(8));
}

} // namespace
