// Which part of an access lies in its buffer. The buffer's descriptor says how large it is.
#pragma once

#include "dxil_frontend/lowering/MathFunctions.h"

// Where an access starts. A structured buffer and a constant buffer's rows have elements besides bytes.
struct BufferPlace {
    llvm::Value *offset = nullptr;  // in bytes; wraps where the element is far outside
    llvm::Value *size = nullptr;    // of the buffer, in bytes; null if that isn't known
    llvm::Value *element = nullptr; // null in a buffer of plain bytes
    llvm::Value *count = nullptr;   // of whole elements in the buffer
    bool isWithinElement = false;   // with all of its bytes
};

// Whether the whole access lies inside, as an i1.
llvm::Value *IsInside(IrBuilder &builder, const BufferPlace &place, uint32_t bytes, const char *name = "");

// The same for each component by itself, as a vector of i1.
llvm::Value *ComponentsInside(IrBuilder &builder, const BufferPlace &place, uint32_t componentBytes,
                              uint32_t components);
