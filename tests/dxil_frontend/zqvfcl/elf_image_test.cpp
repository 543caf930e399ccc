// What is found in an ELF image, and what a broken one is refused for.

#include "elf_builder.h"

#include "zqvfcl/ElfImage.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t nameField = 0;
constexpr uint32_t offsetField = 16;
constexpr uint32_t sizeField = 20;

// An own copy of exactly the file's size, so that the sanitizers see every step beyond it.
std::unique_ptr<const ElfImage> open(const std::string &bytes, std::vector<char> &copy) {
    copy.assign(bytes.begin(), bytes.end());
    copy.shrink_to_fit();
    return OpenElfImage(copy.data(), copy.size());
}

bool opens(const std::string &bytes) {
    std::vector<char> copy;
    return open(bytes, copy) != nullptr;
}

ElfFile sample() {
    return buildElf({{".dyn.text", "code"},
                     {".dyn.data", "data!"},
                     {".dyn.text", "x"},
                     {".bss", "", elfNoBits, 1 << 30}});
}

TEST(ElfImage, FindsTheFirstSectionOfExactlyThatName) {
    const ElfFile file = sample();
    std::vector<char> copy;
    const auto image = open(file.bytes, copy);
    ASSERT_TRUE(image);
    const ElfSectionHeader *text = FindElfSection(".dyn.text", *image);
    EXPECT_EQ(text, GetElfSectionHeader(*image, 1));
    EXPECT_EQ(std::string(copy.data() + text->fileOffset, text->size), "code");
    EXPECT_STREQ(GetElfSectionName(*image, 2), ".dyn.data");
    EXPECT_EQ(GetElfSectionHeader(*image, 6), nullptr);
    EXPECT_EQ(GetElfSectionName(*image, 6), nullptr);

    testing::internal::CaptureStderr();
    EXPECT_EQ(FindElfSection(".dyn", *image), nullptr);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Couldn't find section:.dyn\n");
}

TEST(ElfImage, WithoutANameTableNothingIsFound) {
    std::string headerAlone = sample().bytes.substr(0, 52);
    headerAlone.replace(32, 20, std::string(20, '\0'));
    ElfFile noNames = sample();
    reinterpret_cast<uint16_t &>(noNames.bytes[50]) = 0xFFFF;
    testing::internal::CaptureStderr();
    for (const std::string &bytes : {headerAlone, noNames.bytes}) {
        std::vector<char> copy;
        const auto image = open(bytes, copy);
        ASSERT_TRUE(image);
        EXPECT_EQ(FindElfSection(".dyn.text", *image), nullptr);
    }
    testing::internal::GetCapturedStderr();
}

TEST(ElfImage, RefusesWhatReachesBeyondTheFile) {
    const ElfFile good = sample();
    const uint32_t length = static_cast<uint32_t>(good.bytes.size());
    const auto spoilt = [&](auto spoil) {
        ElfFile file = good;
        spoil(file);
        return opens(file.bytes);
    };
    EXPECT_TRUE(opens(good.bytes));
    EXPECT_FALSE(OpenElfImage(nullptr, 100));
    EXPECT_FALSE(opens(good.bytes.substr(0, 51)));
    EXPECT_FALSE(opens(good.bytes.substr(0, length - 1))) << "half a header";
    EXPECT_FALSE(spoilt([](ElfFile &f) { f.bytes[1] = 'e'; })) << "magic";
    EXPECT_FALSE(spoilt([](ElfFile &f) { f.bytes[4] = 2; })) << "64-bit file";
    EXPECT_TRUE(spoilt([&](ElfFile &f) { f.field(1, sizeField) = length - f.field(1, offsetField); }));
    EXPECT_FALSE(spoilt([&](ElfFile &f) { f.field(1, sizeField) = length - f.field(1, offsetField) + 1; }));
    EXPECT_FALSE(spoilt([](ElfFile &f) { f.field(1, offsetField) = 0xFFFFFFFF; })) << "the sum wraps";
    EXPECT_FALSE(spoilt([](ElfFile &f) { f.field(5, offsetField) = 0xFFFFFFF0; })) << "name table";
    EXPECT_FALSE(spoilt([](ElfFile &f) { f.field(5, sizeField) -= 1; })) << "a name without its end";
    EXPECT_FALSE(spoilt([](ElfFile &f) { f.field(2, nameField) = 0xFFFFFFFF; })) << "name outside its table";
    // The entry size that the file gives doesn't make its headers smaller.
    EXPECT_FALSE(spoilt([](ElfFile &f) {
        f.bytes[46] = 1;
        f.bytes[48] = 7;
    }));
}

} // namespace
