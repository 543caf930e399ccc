// Names for IR types.
#pragma once

#include <string>

#include <llvm/IR/Type.h>

namespace PlexJit {

// The type as part of a function's name, such as v4f32 or p0i8; empty for null.
std::string MangleTypeName(llvm::Type *type);

} // namespace PlexJit
