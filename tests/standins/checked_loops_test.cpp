// Loops that go without their checks where all accesses lie inside.
#include "standins/accelerator/accelerator.h"
#include "standins/dxil/program.h"

#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

#include <gtest/gtest.h>

#include <algorithm>

using namespace accelerator;

namespace {

struct Numbers {
    uint32_t start, step, rounds, size;
};

// Adds 1 to an element in each round, if it has one of that index.
std::string counting(const std::string &index, std::span<Numbers> numbers, std::span<uint32_t> elements) {
    const auto pointer = [](auto buffer) {
        return "inttoptr (i32 " + std::to_string(addressOf(buffer.data())) + " to i32*)";
    };
    std::string text = R"(
target datalayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64"
define void @main(i8* %unused) {
)";
    int place = 0;
    for (const std::string name : {"start", "step", "rounds", "size"})
        text += "  %p_" + name + " = getelementptr i32, i32* " + pointer(numbers) + ", i32 " +
                std::to_string(place++) + "\n  %" + name + " = load i32, i32* %p_" + name + "\n";
    return text + R"(
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %done ]
)" + index +
           R"(
  %isInside = icmp ult i32 %index, %size
  br i1 %isInside, label %inside, label %done, !prof !0
inside:
  %place = getelementptr i32, i32* )" +
           pointer(elements) + R"(, i32 %index
  %old = load i32, i32* %place
  %new = add i32 %old, 1
  store i32 %new, i32* %place
  br label %done
done:
  %next = add i32 %k, 1
  %goesOn = icmp ult i32 %next, %rounds
  br i1 %goesOn, label %loop, label %end
end:
  ret void
}
!0 = !{!"branch_weights", i32 2000, i32 1}
)";
}

// Whether a loop leaves its buffer is found out in front of it, from numbers that are known only then.
TEST(CheckedLoops, WriteWhereverTheyMayAndNowhereElse) {
    // Uses each step's result twice: whoever follows both ways never gets to the end.
    std::string thirds = "%x0 = add i32 %k, %start\n";
    for (int i = 0; i < 40; ++i) {
        const std::string x = "%x" + std::to_string(i), next = std::to_string(i + 1);
        thirds += "%a" + next + " = udiv i32 " + x + ", 3\n%b" + next + " = udiv i32 " + x + ", 5\n%x" +
                  next + " = add i32 %a" + next + ", %b" + next + "\n";
    }
    const struct {
        std::string index;
        uint32_t (*reference)(const Numbers &, uint32_t k);
    } loops[] = {
        {"%far = mul i32 %k, %step\n%index = add i32 %far, %start",
         [](const Numbers &n, uint32_t k) { return n.start + k * n.step; }},
        {"%index = sub i32 %start, %k", [](const Numbers &n, uint32_t k) { return n.start - k; }},
        // In 64 bits the quotient of the first rounds is another, so large that four times it is negative.
        {"%early = sub i32 %k, 500\n%eighth = lshr i32 %early, 3\n%sum = add i32 %eighth, %start\n"
         "%index = shl i32 %sum, 2",
         [](const Numbers &n, uint32_t k) { return 4 * ((k - 500) / 8 + n.start); }},
        {thirds + "%index = add i32 %x40, %k",
         [](const Numbers &n, uint32_t k) {
             uint32_t x = k + n.start;
             for (int i = 0; i < 40; ++i)
                 x = x / 3 + x / 5;
             return x + k;
         }},
    };
    constexpr uint32_t last = UINT32_MAX;
    const Numbers cases[] = {
        {0, 1, 64, 64}, {0, 1, 65, 64},           {last, 1, 9, 64},   {5, 0, 3, 64},      {0, 3, 7, 19},
        {0, 3, 7, 18},  {0, 0x10000001, 64, 64},  {63, last, 64, 64}, {63, last, 65, 64}, {64, 1, 9, 64},
        {0, 1, 1, 0},   {8, 0x8000, 0x20001, 64}, {0, 1, 600, 64}};
    Accelerator device;
    const std::span<Numbers> numbers = device.memory().array<Numbers>(1);
    const std::span<uint32_t> words = device.memory().array<uint32_t>(3 * 64);
    llvm::LLVMContext context;
    for (const auto &[index, reference] : loops) {
        const std::string text = counting(index, numbers, words.subspan(64));
        const Image kernel = loadModule(device.memory(), *dxil::parseShader(text, "loop", context));
        for (const Numbers &values : cases) {
            numbers[0] = values;
            std::ranges::fill(words, 0);
            device.runThreads(kernel, {}, {1, 1, 1});
            std::vector<uint32_t> expected(words.size());
            for (uint32_t k = 0; k < values.rounds; ++k)
                if (const uint32_t place = reference(values, k); place < values.size)
                    ++expected[64 + place];
            EXPECT_TRUE(std::ranges::equal(words, expected)) << index << ", case " << &values - cases;
        }
    }
}

} // namespace
