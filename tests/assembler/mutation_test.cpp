// Sources that nobody would write: the text tests' own, cut, doubled and mixed. Whatever comes out, the
// assembler must survive it, and an object without errors must be one. The sanitizers find the rest.
#include "tests/assembler/library.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

namespace {

std::vector<std::string> readSeeds() {
    std::vector<std::string> seeds;
    for (const auto &entry : std::filesystem::recursive_directory_iterator(SOURCES))
        if (entry.path().extension() == ".s") {
            // Binary, so that the bytes reach the assembler unchanged.
            std::ifstream file(entry.path(), std::ios::binary);
            seeds.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
        }
    // Folders are listed in no particular order, and the mutator picks seeds by index.
    std::sort(seeds.begin(), seeds.end());
    return seeds;
}

class Mutator {
public:
    // Only a reference is kept, so the seeds must outlive the mutator.
    explicit Mutator(const std::vector<std::string> &seeds) : seeds_(seeds) {}

    std::string next() {
        std::string text = seeds_[below(seeds_.size())];
        // One to six changes, each applied to the result of the one before.
        for (size_t change = 1 + below(6); change != 0; --change)
            mutate(text);
        return text;
    }

private:
    // Gives a number below the limit, or 0 for a limit of 0, which spares the callers a division
    // by zero when a text is empty.
    size_t below(size_t limit) { return limit == 0 ? 0 : random_() % limit; }

    // A piece of some source: a word, a line or more.
    std::string piece() {
        const std::string &seed = seeds_[below(seeds_.size())];
        // Half of the pieces have 1 to 8 characters, the others up to 120; substr cuts them short
        // at the end of the seed.
        return seed.substr(below(seed.size()), 1 + below(below(2) == 0 ? 8 : 120));
    }

    void mutate(std::string &text) {
        constexpr std::string_view odd = "\0\"\\\n\r\t ,;:().|+-*/%#.0123456789ILV\xFF";
        // Lies within the text, or is 0 when the text has become empty, so none of the changes
        // below can throw for its position.
        const size_t at = below(text.size());
        switch (below(5)) {
        case 0:
            text.insert(at, 1, odd[below(odd.size())]);
            break;
        case 1:
            text.erase(at, 1 + below(20));
            break;
        case 2:
            text.insert(at, piece());
            break;
        case 3:
            text.replace(at, below(10), piece());
            break;
        default:
            // substr makes a copy first, so the text can safely be inserted into itself.
            text.insert(at, text.substr(below(text.size()), below(200)));
            break;
        }
    }

    const std::vector<std::string> &seeds_;
    // Without a seed of its own it starts from the same default state each time, so a failure
    // comes back in the next run.
    std::mt19937 random_;
};

TEST(Mutation, NothingBreaksTheAssembler) {
    constexpr int runs = 1500;
    const AssemblerLibrary library;
    const std::vector<std::string> seeds = readSeeds();
    ASSERT_FALSE(seeds.empty());
    Mutator mutator(seeds);
    for (int run = 0; run != runs; ++run) {
        library.freeResults();
        const std::string source = mutator.next();
        // Six chips and two switches go round together: kt7310, 6130xx and 8120xx always get -L,
        // the other three always -g. An odd number of chips would mix them.
        const char *const chips[] = {"kt7310", "kt7680", "6130xx", "6540xx", "8120xx", "9240xx"};
        const auto result =
            library.assemble({"--cv", chips[run % std::size(chips)], "-Wall", run % 2 ? "-g" : "-L"}, source);
        ASSERT_GE(result.value, 0) << source << result.log;
        // Damaged sources usually have errors, and then nothing is asked of the object.
        if (result.value != 0)
            continue;
        ASSERT_EQ(result.object.substr(0, 4), "\x7F"
                                              "ELF")
            << source;
    }
}

} // namespace
