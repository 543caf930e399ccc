// What kind of instruction a mnemonic is: the flags of its timings that the assembler itself looks at.
#pragma once

#include <cstdint>

enum ClassFlags : uint64_t {
    NopClass = 0x2,
    RepeatsUncounted = 0x4,       // a repeated bundle counts as one cycle for results and delay slots
    PlainBranch = 0x20,           // one of the kinds that open delay slots
    BranchWithDelaySlots = 0x160, // all of them
    BranchUnitControl = 0x1E0,    // these, and the ends of repeated blocks
    LaneNumber = 0x8000,          // the first operand's element names the one lane that is touched
    LanePattern = 0x180000000,    // the third operand is a pattern with "D" for the lanes left alone
    LaneSet = 0x200000000,        // the first operand is a set of lanes
    BundleRepeat = 0x1000000000,
};
