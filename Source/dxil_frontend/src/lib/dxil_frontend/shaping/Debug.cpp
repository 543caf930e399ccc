// Makes the final IR something that a debugger can step through: writes it as text into the JIT cache folder,
// and gives every function and instruction the line on which it stands there.

#include "dxil_common/Dumps.h"
#include "dxil_common/Knobs.h"
#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <iostream>

#include <llvm/ADT/StringExtras.h>
#include <llvm/ADT/StringMap.h>
#include <llvm/BinaryFormat/Dwarf.h>
#include <llvm/IR/DIBuilder.h>
#include <llvm/Support/raw_ostream.h>

namespace PlexJit {

namespace {

// Where functions and their blocks begin in the module's text. Lines count from 1; 0 is for what isn't found.
class IRLines {
public:
    // The number goes up for blank lines too, so it stays the line in the written text. A last
    // line without a line break is still read, because split then leaves the rest empty.
    explicit IRLines(llvm::StringRef text) {
        unsigned number = 0;
        while (!text.empty()) {
            llvm::StringRef line;
            std::tie(line, text) = text.split('\n');
            Read(line, ++number);
        }
    }

    unsigned FunctionLine(const llvm::Function &function) const {
        return functions_.lookup(function.getName());
    }

    // The printer puts names with unusual characters in quotes and escapes what is inside. Read
    // drops the quotes but keeps the escapes, so the name has to be escaped the same way before
    // the lookup.
    unsigned LabelLine(const llvm::BasicBlock &block) const {
        std::string label;
        llvm::raw_string_ostream out(label);
        llvm::printEscapedString(block.getName(), out);
        const auto labels = labels_.find(block.getParent()->getName());
        return labels == labels_.end() ? 0 : labels->second.lookup(out.str());
    }

private:
    // Takes the text line by line in three states: outside a function, before a label, and inside
    // a block. An instruction may hold a colon as well, so labels are looked for only right behind
    // the define line and behind a blank line.
    void Read(llvm::StringRef line, unsigned number) {
        if (function_.empty()) {
            if (line.startswith("define")) {
                // From "define void @main(i8* %p) {" this leaves "main".
                const llvm::StringRef name = line.substr(line.rfind('@') + 1);
                function_ = name.take_until([](char letter) { return letter == '('; }).str();
                functions_[function_] = number;
                inBlock_ = false;
            }
        } else if (line.startswith("}")) {
            function_.clear();
        } else if (inBlock_) {
            // The printer separates blocks by a blank line, so after one the next line is a label
            // or the closing brace.
            inBlock_ = !line.empty();
        } else if (const size_t colon = line.rfind(':'); colon != llvm::StringRef::npos) {
            // The last colon counts, so that the quoted label "a:b": is stored as a:b and not cut
            // to a.
            std::string label = line.take_front(colon).str();
            label.erase(std::remove(label.begin(), label.end(), '"'), label.end());
            labels_[function_][label] = number;
            inBlock_ = true;
        }
    }

    llvm::StringMap<unsigned> functions_;
    llvm::StringMap<llvm::StringMap<unsigned>> labels_;
    std::string function_; // that the reading is in
    bool inBlock_ = false;
};

struct Debug : llvm::ModulePass {
    static char ID;
    explicit Debug(JitContext *context) : ModulePass(ID), context(context) {
        RegisterPass<Debug>("Debug", "Debug");
    }
    bool runOnModule(llvm::Module &module) override;

    void AddFunctionDebugInfo(llvm::Function &function, const IRLines &lines, llvm::DIBuilder &debug,
                              llvm::DIFile *file);
    void AddArgument(llvm::Argument &argument, unsigned line, llvm::DIBuilder &debug,
                     llvm::DISubprogram *scope);

    JitContext *context;
};

char Debug::ID = 0;

// Has to happen before the module is printed, since every declaration that went away later would
// make the text differ from the module. The early-incremented range has already stepped on when a
// function is erased.
void RemoveUncalledDeclarations(llvm::Module &module) {
    for (llvm::Function &function : llvm::make_early_inc_range(module))
        if (function.isDeclaration() && function.use_empty())
            function.eraseFromParent();
}

// What has no name has no label either, and can't be found in the text.
void NameUnnamedValues(llvm::Module &module) {
    for (llvm::Function &function : module) {
        // The counters start again in each function. Should a name like BB0 already be taken
        // there, setName adds a suffix to keep it unique.
        unsigned blocks = 0, values = 0;
        for (llvm::BasicBlock &block : function) {
            if (!block.hasName())
                block.setName("BB" + llvm::Twine(blocks++));
            // Instructions without a result can't carry a name.
            for (llvm::Instruction &instruction : block)
                if (!instruction.getType()->isVoidTy() && !instruction.hasName())
                    instruction.setName("var" + llvm::Twine(values++));
        }
    }
}

// Whether there is a cache folder. Without a name it is the current one.
bool writeText(const std::filesystem::path &folder, const std::string &name, const std::string &text) {
    CreateDirectoryPath(folder);
    std::error_code failed;
    // An empty path is no directory to the file system, though it stands for the current one here,
    // so it skips the test. The error code keeps is_directory from throwing.
    if (!folder.empty() && !std::filesystem::is_directory(folder, failed)) {
        std::cerr << "Failed to create directory for JIT cache: " << folder << std::endl;
        return false;
    }
    WriteDiagnosticFile(folder / name, llvm::sys::fs::OF_Text, [&](llvm::raw_ostream &out) { out << text; });
    return true;
}

// The order matters: first the changes that show in the text, then the printing, and only then the
// debug info, whose line numbers refer to that text. Everything added afterwards is absent from
// the file.
bool Debug::runOnModule(llvm::Module &module) {
    const std::filesystem::path folder = GlobalKnobs.KNOB_JIT_CACHE_DIR;
    const std::string name = SafeFileName(module.getModuleIdentifier()) + ".debug.ll";
    RemoveUncalledDeclarations(module);
    NameUnnamedValues(module);
    std::string text;
    llvm::raw_string_ostream(text) << module;
    // A module that already has a compile unit keeps its own debug info and only gets its text
    // written. The result is still true, as declarations and names may have changed by then.
    const bool hasDebugInfo = module.debug_compile_units_begin() != module.debug_compile_units_end();
    if (!writeText(folder, name, text) || hasDebugInfo)
        return true;

    const IRLines lines(text);
    llvm::DIBuilder debug(module);
    llvm::DIFile *file = debug.createFile(name, folder.string());
    // Comes before the functions, because createFunction places each definition under the
    // builder's compile unit.
    debug.createCompileUnit(llvm::dwarf::DW_LANG_C, file, "Vandor Jitter", false, "", 0);
    for (llvm::Function &function : module)
        AddFunctionDebugInfo(function, lines, debug, file);
    // Flag names must be unique in a module, hence the tests before both. This one asks the
    // backend for CodeView instead of DWARF on Windows.
    if (!module.getModuleFlag("CodeView"))
        module.addModuleFlag(llvm::Module::Warning, "CodeView", 1);
    // LLVM discards debug info whose version flag is missing or differs from its own.
    if (!module.getModuleFlag("Debug Info Version"))
        module.addModuleFlag(llvm::Module::Warning, "Debug Info Version", llvm::DEBUG_METADATA_VERSION);
    debug.finalize();
    DumpModuleIR(module, "debug.finalize");
    return true;
}

void Debug::AddFunctionDebugInfo(llvm::Function &function, const IRLines &lines, llvm::DIBuilder &debug,
                                 llvm::DIFile *file) {
    const llvm::StringRef name = function.getName();
    if (function.isDeclaration() || function.isDefTriviallyDead() || name.startswith("pexa.") ||
        name.startswith("meta."))
        return;
    const unsigned line = lines.FunctionLine(function);
    llvm::DISubprogram *scope = debug.createFunction(
        file, name, name, file, line, context->GetDebugFunctionType(function.getFunctionType()), line,
        llvm::DINode::FlagZero, llvm::DISubprogram::SPFlagDefinition);
    function.setSubprogram(scope);
    for (llvm::BasicBlock &block : function) {
        unsigned next = lines.LabelLine(block);
        for (llvm::Instruction &instruction : block)
            instruction.setDebugLoc(llvm::DILocation::get(function.getContext(), ++next, 0, scope));
    }
    // Only now, after the instructions have their lines: the code that this puts into the first
    // block isn't in the text, and would have moved the numbers of all that follows it there.
    for (llvm::Argument &argument : function.args())
        AddArgument(argument, line, debug, scope);
}

// Debuggers show an argument only where it has a place in memory.
void Debug::AddArgument(llvm::Argument &argument, unsigned line, llvm::DIBuilder &debug,
                        llvm::DISubprogram *scope) {
    llvm::DILocalVariable *variable =
        debug.createParameterVariable(scope, argument.getName(), argument.getArgNo() + 1, scope->getFile(),
                                      line, context->GetDebugType(argument.getType()), true);
    // The start of the block is looked up anew for each argument, so the code for the second one
    // lands ahead of that for the first.
    llvm::Instruction *first = &*argument.getParent()->getEntryBlock().begin();
    llvm::IRBuilder<> ir(first);
    llvm::AllocaInst *slot = ir.CreateAlloca(argument.getType());
    debug.insertDeclare(slot, variable, debug.createExpression(),
                        llvm::DILocation::get(argument.getContext(), line, 0, scope), first);
    // The declaration only ties the variable to the slot's address; this store gives it the
    // argument's value.
    ir.CreateStore(&argument, slot);
}

} // namespace

llvm::ModulePass *createDebugPass(JitContext *context) {
    return new Debug(context);
}

} // namespace PlexJit
