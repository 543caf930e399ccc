// The layout of "__PAYLOAD_DATA", the global that a kernel finds everything from outside in. The lowering
// makes it for a shader, the loader fills it before the kernel runs.
#pragma once

#include <cstdint>

inline constexpr char payloadName[] = "__PAYLOAD_DATA";

enum PayloadField : uint32_t {
    coreCountField,    // i32, the cores that share the dispatch
    dispatchSizeField, // 3 x i32, in thread groups
    heapField,         // i64, the address of the descriptor heap
    rootTableField,    // an element for each root parameter
    groupIdField,      // 3 x i32, the thread group that is running; the loader names the core's first
    completeField,     // i32, set to 1 by the kernel when it is done
    stackField,        // GetShaderStackSize() bytes
};

// The descriptor of a buffer, in the heap or the root table. Its other fields are of no use to a kernel.
enum DescriptorField : uint32_t {
    baseField = 0,
    sizeField = 2, // in bytes
    counterField = 4,
};

// In bytes, from the option `shaderStackSize`.
uint32_t GetShaderStackSize();
