// LLVM's pass managers, with a dump of the IR behind each pass.
#pragma once

#include <memory>
#include <vector>

#include <llvm/IR/LegacyPassManager.h>
#include <llvm/Pass.h>
#include <llvm/Support/raw_ostream.h>

// The IR as one pass left it. It becomes a file when the object goes; one that can't be written is left out
// silently.
class Dump {
public:
    explicit Dump(std::string path);
    Dump(const Dump &) = delete;
    Dump &operator=(const Dump &) = delete;
    ~Dump();

    llvm::raw_ostream &stream() { return stream_; }

private:
    std::string text_;
    std::string path_;
    llvm::raw_string_ostream stream_;
};

// The dumps of one pass manager, named by their place in it.
class PassDumps {
public:
    PassDumps(std::string subject, uint64_t dumpNumber);

    // The pass to run right behind this one; null while dumping is off and for immutable passes.
    llvm::Pass *printerFor(llvm::Pass *pass);

private:
    std::string subject_;
    uint64_t dumpNumber_;
    std::vector<std::unique_ptr<Dump>> dumps_;
};

// LLVM's pass managers, which with the option `shaderDumpEnable` also leave a file for each pass in the
// process's dump folder: "_FUNCTION_0_0_PASS.ll" or "_Module_0_0_PASS.ll", the numbers being the pass's and
// the compile's.

class OrvaFunctionPassManager final : public llvm::legacy::FunctionPassManager {
public:
    OrvaFunctionPassManager(uint64_t dumpNumber, llvm::Function &function);
    void add(llvm::Pass *pass) override;

private:
    PassDumps dumps_;
};

class OrvaModulePassManager final : public llvm::legacy::PassManager {
public:
    explicit OrvaModulePassManager(uint64_t dumpNumber);
    void add(llvm::Pass *pass) override;

private:
    PassDumps dumps_;
};
