// Operations of the cores that this machine's processor doesn't have.
#pragma once

namespace llvm {
class Function;
class Module;
} // namespace llvm

namespace codegen {

// Opens a declared function for a body of our own, under a name that isn't reserved for intrinsics. Null if
// the module doesn't call it.
llvm::Function *takeOver(llvm::Module &module, const char *name, const char *newName);

// Gives the operations that only the cores have their bodies.
void defineCoreOperations(llvm::Module &module);

} // namespace codegen
