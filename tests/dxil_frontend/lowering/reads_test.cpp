// Which reads go to an array's start where their value doesn't count.

#include "dxil_frontend/lowering/ConditionalReads.h"
#include "standins/dxil/program.h"

#include <gtest/gtest.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

namespace {

// Sums up 16 elements, or fewer, in a loop.
bool isGuarded(const std::string &rounds, const std::string &index, bool isTestedLate = false) {
    // The comparison holds while k is below twice the count, which says nothing about the array's
    // 16 elements. It goes in front of the access, or behind the load if isTestedLate is set.
    const std::string test = R"(
  %limit = mul i32 %count, 2
  %counts = icmp ult i32 %k, %limit)";
    llvm::LLVMContext context;
    const std::unique_ptr<llvm::Module> module = dxil::parseShader(R"(
@array = external addrspace(3) global [16 x i32]
define i32 @main(i32 %count) {
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi i32 [ 0, %0 ], [ %added, %loop ]
  %index = )" + index + (isTestedLate ? "" : test) + R"(
  %place = getelementptr [16 x i32], [16 x i32] addrspace(3)* @array, i32 0, i32 %index
  %read = load i32, i32 addrspace(3)* %place)" + (isTestedLate ? test : "") +
                                                                       R"(
  %chosen = select i1 %counts, i32 %read, i32 0
  %added = add i32 %sum, %chosen
  %next = add i32 %k, 1
  %goesOn = icmp ult i32 %next, )" + rounds + R"(
  br i1 %goesOn, label %loop, label %end
end:
  ret i32 %added
})",
                                                                   "reads", context);
    llvm::Function &function = *module->getFunction("main");
    const unsigned before = function.getInstructionCount();
    GuardConditionalReads(function);
    // A guard shows as instructions that weren't there before; a read left as it is adds none.
    return function.getInstructionCount() > before;
}

TEST(ConditionalReads, StayInRowsWhereTheArrayIsLargeEnough) {
    // 16 rounds give k from 0 to 15, and the mask with 15 keeps any k there. A 17th round reads
    // element 16, and k - 1 wraps to 4294967295 in the first round.
    EXPECT_FALSE(isGuarded("16", "add i32 %k, 0"));
    EXPECT_TRUE(isGuarded("17", "add i32 %k, 0"));
    EXPECT_TRUE(isGuarded("%count", "add i32 %k, 0"));
    EXPECT_FALSE(isGuarded("%count", "and i32 %k, 15"));
    EXPECT_TRUE(isGuarded("16", "sub i32 %k, 1"));
}

TEST(ConditionalReads, AreGuardedByConditionsBehindThem) {
    // The comparison uses only k and the count, nothing that the load makes, so it can be computed
    // ahead of the load.
    EXPECT_TRUE(isGuarded("%count", "add i32 %k, 0", true));
}

} // namespace
