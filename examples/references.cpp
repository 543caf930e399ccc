/*
 * Supplies the input for the example shaders and computes in plain C++ what they should make of
 * it. all() joins a shader's name and group counts with its buffers and one of the functions above
 * it. Those functions change the buffers in place and find them by index, so the order in all()
 * has to fit the indices used here. Output buffers start as zeros, which histogram and smoothing
 * rely on.
 */
#include "examples/references.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace examples {

namespace {

constexpr uint32_t groupSize = 64;

float asFloat(uint32_t word) {
    return std::bit_cast<float>(word);
}
uint32_t asWord(float number) {
    return std::bit_cast<uint32_t>(number);
}

// Words that look like chance and are the same in every run.
Words mixedWords(size_t count, uint32_t seed) {
    Words words(count);
    // A linear congruential step that wraps at 32 bits: seed 1 gives 1015568748 first.
    for (uint32_t &word : words)
        word = seed = seed * 1664525 + 1013904223;
    return words;
}

// Small whole numbers, whose sums and products are exact in any order.
Words mixedFloats(size_t count, uint32_t seed) {
    Words words = mixedWords(count, seed);
    // The top five bits give 0 to 31, so the numbers go from -16 to 15: 1015568748 becomes 7 - 16
    // = -9.
    for (uint32_t &word : words)
        word = asWord(static_cast<float>(word >> 27) - 16);
    return words;
}

void scaleAndAdd(std::vector<Words> &buffers) {
    const Words &x = buffers[0], &y = buffers[1], &constants = buffers[3];
    Words &result = buffers[2];
    const float lowest = asFloat(constants[0]), scale = asFloat(constants[1]);
    // With the constants from all(), x = y = -16 gives -56, which is raised to -20.
    for (size_t i = 0; i < result.size(); ++i)
        result[i] = asWord(std::max(scale * asFloat(x[i]) + asFloat(y[i]), lowest));
}

void reduction(std::vector<Words> &buffers) {
    for (size_t group = 0; group < buffers[1].size(); ++group) {
        const uint32_t *first = &buffers[0][group * groupSize];
        buffers[1][group] = std::accumulate(first, first + groupSize, 0u);
    }
}

void prefixSum(std::vector<Words> &buffers) {
    // The sum starts anew at each multiple of 64, so no group needs another's result.
    for (size_t i = 0; i < buffers[0].size(); ++i)
        buffers[1][i] = buffers[0][i] + (i % groupSize == 0 ? 0 : buffers[1][i - 1]);
}

void matrixMultiply(std::vector<Words> &buffers) {
    constexpr size_t size = 32;
    for (size_t row = 0; row < size; ++row)
        for (size_t column = 0; column < size; ++column) {
            float sum = 0;
            for (size_t k = 0; k < size; ++k)
                sum += asFloat(buffers[0][row * size + k]) * asFloat(buffers[1][k * size + column]);
            buffers[2][row * size + column] = asWord(sum);
        }
}

void histogram(std::vector<Words> &buffers) {
    for (uint32_t value : buffers[0])
        ++buffers[1][value & 15];
}

void smoothing(std::vector<Words> &buffers) {
    const Words &words = buffers[0];
    // Pixel 5 is bits 8 to 15 of word 1.
    const auto pixel = [&](size_t i) { return words[i / 4] >> i % 4 * 8 & 0xFF; };
    // The weights are 1, 3, 3, 1, and the 4 rounds: pixels 10, 20, 30, 40 give 204 / 8 = 25. The
    // last pixel reads three bytes past the output's length, hence the extra input word in all().
    for (size_t i = 0; i < 4 * buffers[1].size(); ++i)
        buffers[1][i / 4] |= (pixel(i) + 3 * pixel(i + 1) + 3 * pixel(i + 2) + pixel(i + 3) + 4) / 8
                             << i % 4 * 8;
}

} // namespace

std::vector<Example> all() {
    constexpr uint32_t groups = 256, threads = groups * groupSize;
    return {
        {"scale_and_add",
         {groups, 1, 1},
         {mixedFloats(threads, 1),
          mixedFloats(threads, 2),
          Words(threads),
          {asWord(-20), asWord(2.5f), 0, 0}},
         scaleAndAdd},
        {"reduction", {groups, 1, 1}, {mixedWords(threads, 3), Words(groups)}, reduction},
        {"prefix_sum", {groups, 1, 1}, {mixedWords(threads, 4), Words(threads)}, prefixSum},
        {"matrix_multiply",
         {4, 4, 1},
         {mixedFloats(1024, 5), mixedFloats(1024, 6), Words(1024)},
         matrixMultiply},
        {"histogram", {groups, 1, 1}, {mixedWords(threads, 7), Words(16)}, histogram},
        {"smoothing", {groups, 1, 1}, {mixedWords(threads + 1, 8), Words(threads)}, smoothing},
    };
}

} // namespace examples
