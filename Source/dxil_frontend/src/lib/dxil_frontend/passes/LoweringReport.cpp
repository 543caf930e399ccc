/*
 * Turns failed conditions into reports and, where the code can't go on, into exceptions that end
 * at the edge of a pass. FailLowering reports first and then throws. RunGuarded catches what the
 * work throws, keeps its text and either empties the module or, when LLVM itself failed, counts
 * that for the thread.
 */
#include "dxil_frontend/passes/LoweringReport.h"

#include "dxil_common/ReportAssert.h"

#include <llvm/Support/PrettyStackTrace.h>

void ReportLowering(const char *function, llvm::StringRef condition, llvm::StringRef note,
                    std::source_location place) {
    // A fixed name stands for the file, while the line is that of the caller.
    constexpr char file[] = "Source/dxil_frontend/src/lib/dxil_frontend/DXILLowering";
    std::string expression = condition.str();
    if (!condition.empty() && !note.empty())
        expression += " && \"" + note.str() + "\"";
    // Both strings made here live until the call returns.
    FailAssert(expression.c_str(), file, place.line(), function,
               condition.empty() ? note.str().c_str() : nullptr);
}

void FailLowering(const char *function, llvm::StringRef condition, llvm::StringRef note,
                  std::source_location place) {
    ReportLowering(function, condition, note, place);
    throw LoweringError((note.empty() ? condition : note).str());
}

namespace {

// What an interrupted pass leaves can be invalid, and later passes shall find nothing of it.
void dropCode(llvm::Module &module) {
    // All blocks let go of their operands first, so nothing is still in use when the bodies are
    // deleted. The functions stay as declarations.
    for (llvm::Function &function : module)
        for (llvm::BasicBlock &block : function)
            block.dropAllReferences();
    for (llvm::Function &function : module)
        function.deleteBody();
}

thread_local unsigned llvmFailures = 0;

} // namespace

unsigned LlvmFailures() {
    return llvmFailures;
}

void RunGuarded(llvm::Module &module, std::string &failure, llvm::function_ref<void()> work) {
    // LLVM's own functions don't clean up when an exception crosses them.
    const void *stackState = llvm::SavePrettyStackState();
    try {
        work();
    } catch (const std::exception &error) {
        llvm::RestorePrettyStackState(stackState);
        failure = error.what();
        // Running out of memory counts as LLVM's failure too, and the module is then left
        // untouched.
        const bool isFromLlvm =
            dynamic_cast<const LlvmError *>(&error) || dynamic_cast<const std::bad_alloc *>(&error);
        if (isFromLlvm)
            ++llvmFailures;
        else
            dropCode(module);
    }
}
