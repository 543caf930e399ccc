/*
 * Writes IR and control-flow graphs to files. While the knob is off both dump functions return
 * before they ask for a folder, so none is made. Otherwise they build a file name and hand
 * WriteDiagnosticFile a callback that prints into the open stream.
 */
#include "dxil_common/Dumps.h"

#include "dxil_common/Knobs.h"
#include "platform/process.h"

#include <llvm/ADT/StringExtras.h>
#include <llvm/IR/CFG.h>
#include <llvm/Support/raw_ostream.h>

namespace PlexJit {

namespace {

// Nodes are named by the address of their block, which ties edges to nodes even for blocks without
// a name. The names therefore differ from run to run.
void writeGraph(const llvm::Function &function, llvm::raw_ostream &out) {
    out << "digraph unnamed {\n\n";
    for (const llvm::BasicBlock &block : function) {
        out << "\tNode" << &block << " [shape=record,label=\"{}\"];\n";
        for (const llvm::BasicBlock *successor : llvm::successors(&block))
            out << "\tNode" << &block << " -> Node" << successor << ";\n";
    }
    out << "}\n";
}

} // namespace

void WriteDiagnosticFile(const std::filesystem::path &path, llvm::sys::fs::OpenFlags flags,
                         llvm::function_ref<void(llvm::raw_ostream &)> write) {
    std::error_code failed;
    llvm::raw_fd_ostream out(path.string(), failed, flags);
    // The callback doesn't run when the file can't be opened.
    if (failed)
        return;
    write(out);
    // Closing flushes what is still buffered, so a late write error is known before the next line
    // clears it.
    out.close();
    out.clear_error(); // an unread one would end the process
}

// Different names can become the same one: "a/b" and "a?b" both give "a_b".
std::string SafeFileName(llvm::StringRef name) {
    std::string safe = name.str();
    for (char &letter : safe)
        if (!llvm::isAlnum(letter) && letter != '_' && letter != '.' && letter != '-')
            letter = '_';
    return safe;
}

std::filesystem::path GetJitterDumpDir() {
    const std::string process = platform::programName() + "_" + std::to_string(platform::processId());
    std::filesystem::path folder = platform::temporaryFolder() / "Corvane" / "Vandor" / "Jitter" / process;
    // The result is ignored, since a folder that was already there also gives a nonzero code. A
    // real failure shows when the file is opened.
    CreateDirectoryPath(folder);
    return folder;
}

void DumpFunctionIR(const llvm::Function &function, llvm::StringRef stage) {
    if (!GlobalKnobs.KNOB_DUMP_SHADER_IR)
        return;
    const std::filesystem::path folder = GetJitterDumpDir();
    // Only the function's name is cleaned. The stage goes in as it is, so it must be fit for a
    // file name. A second dump with the same name and stage replaces the first.
    const std::string name = SafeFileName(function.getName()) + "." + stage.str();
    WriteDiagnosticFile(folder / (name + ".ll"), llvm::sys::fs::OF_None,
                        [&](llvm::raw_ostream &out) { function.print(out); });
    WriteDiagnosticFile(folder / ("cfg." + name + ".dot"), llvm::sys::fs::OF_Text,
                        [&](llvm::raw_ostream &out) { writeGraph(function, out); });
}

void DumpModuleIR(const llvm::Module &module, llvm::StringRef stage) {
    if (!GlobalKnobs.KNOB_DUMP_SHADER_IR)
        return;
    const std::string name = SafeFileName(module.getModuleIdentifier()) + "." + stage.str() + ".ll";
    WriteDiagnosticFile(GetJitterDumpDir() / name, llvm::sys::fs::OF_None,
                        [&](llvm::raw_ostream &out) { module.print(out, nullptr); });
}

} // namespace PlexJit
