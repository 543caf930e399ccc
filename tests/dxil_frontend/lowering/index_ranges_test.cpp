// Which indices are kept inside their array.

#include "dxil_frontend/lowering/IndexRanges.h"
#include "standins/dxil/program.h"

#include <gtest/gtest.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

namespace {

// Sums up elements in a loop.
bool isLimited(const std::string &rounds, const std::string &index) {
    // The context is declared first because the module lives in it and must be destroyed before
    // it.
    llvm::LLVMContext context;
    const std::unique_ptr<llvm::Module> module = dxil::parseShader(R"(
@array = external addrspace(3) global [16 x i32]
define i32 @main(i32 %count) {
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi i32 [ 0, %0 ], [ %added, %loop ]
  %index = )" + index + R"(
  %place = getelementptr [16 x i32], [16 x i32] addrspace(3)* @array, i32 0, i32 %index
  %read = load i32, i32 addrspace(3)* %place
  %added = add i32 %sum, %read
  %next = add i32 %k, 1
  %goesOn = icmp ult i32 %next, )" + rounds + R"(
  br i1 %goesOn, label %loop, label %end
end:
  ret i32 %added
})",
                                                                   "reads", context);
    llvm::Function &function = *module->getFunction("main");
    // Limiting an index takes extra instructions, so a higher count afterwards shows that it
    // happened.
    const unsigned before = function.getInstructionCount();
    LimitIndices(function);
    return function.getInstructionCount() > before;
}

// Loops over arrays are far quicker if the index counts in even steps.
TEST(IndexRanges, AreLeftAloneWhereTheArrayIsLargeEnough) {
    // The loop tests for its end after the round, so 16 rounds use %k from 0 to 15, which just
    // fits 16 elements. In 17 rounds the last index is 16, one too far, and %count may be any
    // number. The mask keeps the index at 15 or below, whereas %k - 1 wraps to 4294967295 in the
    // first round.
    EXPECT_FALSE(isLimited("16", "add i32 %k, 0"));
    EXPECT_TRUE(isLimited("17", "add i32 %k, 0"));
    EXPECT_TRUE(isLimited("%count", "add i32 %k, 0"));
    EXPECT_FALSE(isLimited("%count", "and i32 %k, 15"));
    EXPECT_TRUE(isLimited("16", "sub i32 %k, 1"));
}

TEST(IndexRanges, AreLeftAloneWhereElementsHaveNoBytes) {
    llvm::LLVMContext context;
    const std::unique_ptr<llvm::Module> module = dxil::parseShader(R"(
define void @main(i32 %index) {
  %array = alloca {}, i32 4
  %place = getelementptr {}, {}* %array, i32 %index
  ret void
})",
                                                                   "empty", context);
    llvm::Function &function = *module->getFunction("main");
    LimitIndices(function);
    // The alloca, the getelementptr and the return make three, so nothing was added, although
    // %index may be any number.
    EXPECT_EQ(function.getInstructionCount(), 3u);
}

} // namespace
