// Makes machine code of this machine out of a kernel's module. The accelerator and the stand-in compiler
// share it.
#pragma once

#include <string>

namespace llvm {
class Module;
}

namespace codegen {

// Optimises the module, unless it is very long, and compiles it to an ELF32 object of 64-bit code with 32-bit
// pointers. Sizes and offsets are those of the module's own data layout. What the module defines is called by
// its symbolName. Every symbol becomes local to the image that the object is linked into, which can lie
// anywhere below 4 GiB. Throws std::runtime_error if the module is invalid.
std::string compileToObject(llvm::Module &module);

} // namespace codegen
