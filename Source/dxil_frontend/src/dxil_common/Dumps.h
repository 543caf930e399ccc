// Texts about a compile that only a person reads.
#pragma once

#include <filesystem>
#include <string>

#include <llvm/IR/Function.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/FileSystem.h>

namespace PlexJit {

// While KNOB_DUMP_SHADER_IR is on these leave the IR, and a function's control-flow graph, in
// GetJitterDumpDir, as NAME.STAGE.ll and cfg.NAME.STAGE.dot. A dump that can't be written is left out
// silently. The dumps that the option `shaderDumpEnable` asks for are others, in a folder of their own: see
// DumpDirectories.h.
void DumpFunctionIR(const llvm::Function &function, llvm::StringRef stage);
void DumpModuleIR(const llvm::Module &module, llvm::StringRef stage);

// The process's folder for these dumps, which it creates.
std::filesystem::path GetJitterDumpDir();

// Writes a text that only a person reads. One that can't be written is left out silently: that costs the
// text, not the compile.
void WriteDiagnosticFile(const std::filesystem::path &path, llvm::sys::fs::OpenFlags flags,
                         llvm::function_ref<void(llvm::raw_ostream &)> write);

// A name from a shader as one element of a path: what isn't a letter, a digit, `_`, `.` or `-` becomes `_`.
std::string SafeFileName(llvm::StringRef name);

} // namespace PlexJit
