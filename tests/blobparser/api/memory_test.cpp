// Every allocation of the library fails once.
#include "support.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

namespace {

int allocationsLeft = -1; // negative: any number

} // namespace

// The compiler sees through some of these calls and takes malloc and free for a mistake.
#pragma GCC diagnostic ignored "-Wmismatched-new-delete"

void *operator new(size_t size, const std::nothrow_t &) noexcept {
    if (allocationsLeft == 0)
        return nullptr;
    if (allocationsLeft > 0)
        allocationsLeft--;
    return std::malloc(size ? size : 1);
}

void *operator new(size_t size) {
    if (void *memory = operator new(size, std::nothrow))
        return memory;
    throw std::bad_alloc();
}

void operator delete(void *memory) noexcept {
    std::free(memory);
}

void operator delete(void *memory, size_t) noexcept {
    std::free(memory);
}

namespace {

// Calls with no allocation allowed, then with one more each time, until it succeeds.
template <typename Call>
int failuresOf(Call call) {
    for (int allowed = 0;; allowed++) {
        allocationsLeft = allowed;
        const __bp_result_t result = call();
        allocationsLeft = -1;
        if (result == BP_RESULT_SUCCESS)
            return allowed;
        EXPECT_EQ(result, BP_RESULT_ERROR_OUT_OF_MEMORY);
    }
}

TEST(Memory, ExhaustionIsAResult) {
    const Bytes blob = blobOf(kernelNetwork);
    const bp_blob_desc_t desc{blob.data(), blob.size(), 2};
    bp_parser_t *created = nullptr;
    EXPECT_GT(failuresOf([&] { return bpParserCreate(&desc, BP_FLAG_JRP, &created); }), 20);
    bpParserDestroy(created);

    const auto buildFailures = [&](uint64_t flags) {
        const Parser parser(blob, BP_FLAG_JRP | flags);
        Buffer image(parser.size(BP_BUFFER_INFERENCE));
        const uint64_t addresses[] = {0, 0};
        bp_buffer_info_t info = {};
        info.inputs = addresses;
        info.input_count = 2;
        return failuresOf([&] { return parser.fill(BP_BUFFER_INFERENCE, &info, image); });
    };
    const int failures = buildFailures(0);
    EXPECT_GT(failures, 5);
    EXPECT_EQ(buildFailures(BP_FLAG_DUMP_INFERENCE), failures); // an image needs no dump
    takeFile("dump.txt");
}

} // namespace
