// Mends what LLVM does to the elements of vectors.
#pragma once

#include <llvm/IR/Module.h>

namespace PlexJit {

// Where only some bits of a vector's element are used, LLVM's passes like to divide the vector anew: the two
// low bits of the second element of a <4 x i32> become element 16 of a <64 x i2>. Code generators look for
// that where it would be if each element had a byte of its own. This takes the bits from the whole element
// again.
void UndoSmallElements(llvm::Module &module);

} // namespace PlexJit
