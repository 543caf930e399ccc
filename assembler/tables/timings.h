// The timings of every instruction as data: what it occupies, reads and writes, cycle by cycle. Made by the
// build from the text files in timings/.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace tables {

enum class UseKind : int32_t {
    Occupy = 1,
    Read = 2,
    Write = 3,
    ReadWrite = 4, // reads in the first cycle and writes in the last
    WriteLow = 5,
    WriteHigh = 6,
};

struct ResourceUse {
    // Resource ids of the family. A negative `first` of -1 - k binds the use to the operand at the same
    // position: it covers `last` + 1 ids from the k-th behind the operand's own.
    int32_t first;
    int32_t last;
    UseKind kind;
    int32_t fromCycle; // counted from the cycle in which the instruction issues
    int32_t toCycle;
};

// What the flags of an entry say of its instruction. The data has more bits, which nothing reads.
enum ClassFlags : uint64_t {
    NopClass = 0x2,
    // The rest of its bundle depends on a condition. Two such bundles may be in each other's way on purpose,
    // and a repeated one counts as one cycle for results and delay slots.
    Predicate = 0x4,
    PlainBranch = 0x20,           // one of the kinds that open delay slots
    BranchWithDelaySlots = 0x160, // all of them
    RepeatedBlock = 0x80,         // takes the label at which a repeated block ends
    BranchUnitControl = BranchWithDelaySlots | RepeatedBlock,
    NamesRegisters = 0x1000,   // operands that are no registers can be special ones
    NamesRegisterRun = 0x2000, // the first operand names a special register, the second how many follow it
    LaneNumber = 0x8000,       // the first operand's element names the one lane that is touched
    CmuCopy = 0x10000,         // can't share a bundle with the next
    CmuSwizzle = 0x20000,
    WritesLoopControl = 0x2000000,
    Accumulates = 0x50000000,
    ReadsAccumulator = 0x20000000,
    LanePattern = 0x180000000,    // the third operand is a pattern with "D" for the lanes left alone
    LaneSet = 0x200000000,        // the first operand is a set of lanes
    VectorAddition = 0x400000000, // can't share a bundle with the next
    ScalarAddition = 0x800000000,
    BundleRepeat = 0x1000000000,
};

// One mnemonic with one operand format. A handle to constant data, as cheap to copy as a number.
class AnalyzerEntry {
public:
    constexpr explicit AnalyzerEntry(uint16_t number) : number_(number) {}

    std::string_view mnemonic() const;
    uint64_t flags() const;          // ClassFlags
    std::string_view format() const; // a letter for each operand
    size_t useCount() const;
    ResourceUse use(size_t index) const;

private:
    uint16_t number_;
};

enum class TimingTableId : uint8_t {
    KT7xxx,   // KT7310, KT7x5x
    KT7x8x,   // and 6130xx
    CV6470xx, // and 6470xx-nn
    CV8120xx,
    CV9240xx,
};

// All entries of a chip in the order of their mnemonics; those of one mnemonic from the shortest format to
// the longest.
std::span<const AnalyzerEntry> analyzerEntries(TimingTableId table);

// The entries of a mnemonic (upper case), a part of analyzerEntries; empty if there is none.
std::span<const AnalyzerEntry> findAnalyzerEntries(TimingTableId table, std::string_view mnemonic);

} // namespace tables
