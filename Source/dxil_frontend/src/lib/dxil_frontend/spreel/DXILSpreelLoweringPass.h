// Prepares what the whole-function vectoriser gave back for the lowering: simpler control flow and loops, the
// inlining of the vectoriser's own functions settled, and the vector width examined.
#pragma once

#include <string>

#include <llvm/Pass.h>

class DXILSpreelLoweringPass final : public llvm::ModulePass {
public:
    static char ID;

    // A width that the kernels can't have clears spreel, the compile's own switch, and the process's.
    DXILSpreelLoweringPass(const uint64_t *dumpNumber, bool *spreel);

    bool runOnModule(llvm::Module &module) override;

    // Why the vectorised module is of no use; empty after a success.
    const std::string &Failure() const { return failure_; }

private:
    const uint64_t *dumpNumber_;
    bool *spreel_;
    std::string failure_;
};

DXILSpreelLoweringPass *createDXILSpreelLoweringPass(const uint64_t *dumpNumber, bool *spreel);
