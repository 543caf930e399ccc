// Where a barrier that only orders memory accesses makes the group's threads wait all the same.

#include "shader.h"

#include <gtest/gtest.h>

namespace {

// The shader has a local, changing statics, a table, shared memory, and a buffer of each kind. Its groups are
// 8 threads in x.
bool isBarrier(const std::string &code) {
    // The code given fills the block %code, where the handles, %group and %thread are ready for
    // it. It must leave its last block open, because the branch to %end is added behind it.
    const LoweredShader shader(
        {.body = R"(
%Row = type { i32, i32, i32, i32 }
@shared = external addrspace(3) global [8 x i32]
@table = internal constant [8 x i32] zeroinitializer
@static = internal global i32 1
@array = internal global [8 x i32] zeroinitializer
declare %Row @dx.op.cbufferLoadLegacy.i32(i32, %Handle, i32)
declare i32 @dx.op.binary.i32(i32, i32, i32)
define internal i32 @own() {
  %x = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  ret i32 %x
}
define void @main() {
  %local = alloca i32
  %in = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %out = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %group = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  %thread = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  br label %code
code:
)" + code + "  br label %end\nend:\n  ret void\n}\n",
         .views = {"i32 0, i8* undef, !\"\", i32 0, i32 0, i32 1, i32 11, i32 0, null"},
         .buffers = {rawBuffer(0)},
         .constants = {constantBuffer(0, 64)},
         .groupSize = "i32 8, i32 1, i32 1"},
        {RootParameter::view(D3D12_RESOURCE_SRV, 0), RootParameter::view(D3D12_RESOURCE_UAV, 0),
         RootParameter::view(D3D12_RESOURCE_CBV, 0)});
    // The lookup gives null where the module has no such function, and a declaration may stay
    // behind without a call, so both count as no barrier.
    const llvm::Function *barrier = shader.module->getFunction("meta.dx.op.barrier");
    return barrier && !barrier->use_empty();
}

// What a function gives back that sets it for all threads of a group alike, though some of them leave early:
// 2, or in some groups %set, which is 1. There the last threads to leave get the value given.
std::string severalReturns(const std::string &value) {
    // In groups 0 and 1, threads 2 to 7 leave from %two with 2, and threads 0 and 1 leave from
    // %tail with %set, which is 2 there. In other groups %set is 1: threads 0 to 2 leave with it,
    // and threads 3 to 7 get the value given. So "%set" keeps all alike, while "2" sets the last
    // ones apart.
    return R"(
  %isOther = icmp ugt i32 %group, 1
  br i1 %isOther, label %tail, label %two
two:
  %leaves = icmp ugt i32 %thread, 1
  br i1 %leaves, label %joined, label %tail
tail:
  %set = phi i32 [ 1, %code ], [ 2, %two ]
  %goesOn = icmp ugt i32 %thread, 2
  br i1 %goesOn, label %last, label %joined
last:
  br label %joined
joined:
  %x = phi i32 [ 2, %two ], [ %set, %tail ], [ )" +
           value + ", %last ]";
}

// An element of the array, which an element of it was written to before.
std::string element(const std::string &value, const std::string &index) {
    // The read is at %group. If the write was at %thread, only the thread with the group's number
    // reads its value back: in group 3, thread 3 reads what it wrote and the others read the
    // initial 0.
    return "%to = getelementptr [8 x i32], [8 x i32]* @array, i32 0, i32 " + index + "\nstore i32 " + value +
           ", i32* %to\n%from = getelementptr [8 x i32], [8 x i32]* @array, i32 0, i32 %group\n"
           "%x = load i32, i32* %from";
}

// The fence stands behind %x > 3. If %x is the same throughout a group, all its threads reach the
// fence or none does, so they can wait for each other. If it differs, some would wait for threads
// that don't come.
TEST(Fences, AreBarriersBehindWhatAllThreadsShare) {
    // Memory counts as shared only if other threads can't change it between two reads: %in and
    // @table qualify, %out and @shared don't. Where only thread 0 stores to the array, the others
    // still read 0.
    const struct {
        bool isShared;
        std::string condition; // %x
    } cases[] = {
        {true, "%x = mul i32 %group, 5"},
        {true, "%x = call i32 @dx.op.binary.i32(i32 40, i32 %group, i32 5)"},
        {true, "%x = call i32 @dx.op.threadId.i32(i32 93, i32 1)"}, // one thread in y
        {true, "%r = call %Row @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 1)\n"
               "%x = extractvalue %Row %r, 1"},
        {true, "%r = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %in, i32 %group, i32 undef)\n"
               "%x = extractvalue %Words %r, 0"},
        {true, "%p = getelementptr [8 x i32], [8 x i32]* @table, i32 0, i32 %group\n%x = load i32, i32* %p"},
        {true, severalReturns("%set")},
        {true, element("%group", "%group")},
        {true, "store i32 %group, i32* %local\n%x = load i32, i32* %local"},
        {true, "store i32 %group, i32* @static\n%x = load i32, i32* @static"},

        {false, "%x = mul i32 %thread, 5"},
        {false, "%x = call i32 @dx.op.threadId.i32(i32 93, i32 0)"},
        {false, "%x = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)"},
        {false, "%r = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %in, i32 %thread, i32 undef)\n"
                "%x = extractvalue %Words %r, 0"},
        {false, "%r = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %out, i32 %group, i32 undef)\n"
                "%x = extractvalue %Words %r, 0"},
        {false, "%x = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %out, i32 0, i32 0, i32 undef, "
                "i32 undef, i32 1)"},
        {false,
         "%p = getelementptr [8 x i32], [8 x i32]* @table, i32 0, i32 %thread\n%x = load i32, i32* %p"},
        {false, "%p = getelementptr [8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 0\n"
                "%x = load i32, i32 addrspace(3)* %p"},
        {false, severalReturns("2")},
        {false, element("%thread", "%group")},
        {false, element("%group", "%thread")},
        {false, R"(
  %place = getelementptr [8 x i32], [8 x i32]* @array, i32 0, i32 %group
  %isFirst = icmp eq i32 %thread, 0
  br i1 %isFirst, label %first, label %all
first:
  store i32 1, i32* %place
  br label %all
all:
  %x = load i32, i32* %place)"},
        {false, "store i32 %thread, i32* %local\n%x = load i32, i32* %local"},
        {false, "store i32 %thread, i32* @static\n%x = load i32, i32* @static"},
        {false, "%x = call i32 @own()"},
    };
    for (const auto &[isShared, condition] : cases)
        EXPECT_EQ(isBarrier(condition + R"(
  %isLarge = icmp ugt i32 %x, 3
  br i1 %isLarge, label %fence, label %end
fence:
  call void @dx.op.barrier(i32 80, i32 8)
)"),
                  isShared)
            << condition;
}

TEST(Fences, AreBarriersInLoopsThatAllThreadsRunAlike) {
    // Each string holds the two operands of a comparison. With "%k, %group" and "%k, 2", group 4
    // runs rounds 0 to 3 and meets the fence in 0, 1 and 3, in all threads alike.
    const struct {
        bool isAlike;
        std::string leaves, skips; // conditions on which a thread leaves the loop, or skips its fence
    } cases[] = {{true, "%k, %group", "%k, 2"},
                 {false, "%k, %thread", "%k, 2"},
                 {false, "%k, %group", "%k, %thread"},
                 {false, "%k, %count", "%k, 2"}};
    // While threads are in the first loop, %count is the same for them in a given round, but
    // behind it thread 5 holds 5 and thread 0 holds 0. The block %behind only takes the branch
    // that isBarrier adds, since %latch already ends in one.
    for (const auto &[isAlike, leaves, skips] : cases)
        EXPECT_EQ(isBarrier(R"(
  br label %count.head
count.head: ; ends at another count in each thread
  %count = phi i32 [ 0, %code ], [ %count.next, %count.head ]
  %count.next = add i32 %count, 1
  %count.ends = icmp uge i32 %count, %thread
  br i1 %count.ends, label %before, label %count.head
before:
  br label %head
head:
  %k = phi i32 [ 0, %before ], [ %next, %latch ]
  %next = add i32 %k, 1
  %ends = icmp uge i32 )" + leaves +
                            R"(
  br i1 %ends, label %end, label %body
body:
  %isSkipped = icmp eq i32 )" +
                            skips + R"(
  br i1 %isSkipped, label %latch, label %fence
fence:
  call void @dx.op.barrier(i32 80, i32 8)
  br label %latch
latch:
  br label %head
behind:
)"),
                  isAlike)
            << leaves << "; " << skips;
}

// Passes before this one leave a switch that names all values without a default.
TEST(Fences, AreBarriersBehindASwitch) {
    // Thread 4 goes through %even and thread 5 straight to %fence, so both ways meet before the
    // barrier. %case is 0 or 1, so %none is no way past the fence, though it is a target of the
    // switch.
    EXPECT_TRUE(isBarrier(R"(
  %case = and i32 %thread, 1
  switch i32 %case, label %none [ i32 0, label %even
                                  i32 1, label %fence ]
even:
  br label %fence
none:
  unreachable
fence:
  %x = phi i32 [ 1, %code ], [ 2, %even ]
  call void @dx.op.barrier(i32 80, i32 8)
)"));
}

} // namespace
