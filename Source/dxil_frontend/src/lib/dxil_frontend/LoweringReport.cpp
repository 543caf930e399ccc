/*
 * Reports a failed lowering and contains it. FailLowering reports first and then throws a
 * LoweringError; RunGuarded catches what is thrown in the work it runs, keeps the message as the
 * failure text and, depending on the exception, empties the module. ReportLowering alone lets its
 * caller go on.
 */
#include "dxil_frontend/LoweringReport.h"

#include "dxil_common/ReportAssert.h"
#include "platform/process.h"

#include <llvm/Support/PrettyStackTrace.h>

void ReportLowering(const char *function, llvm::StringRef condition, llvm::StringRef note, const char *source,
                    std::source_location place) {
    static bool enabled = true;
    const std::string file = std::string("Source/dxil_frontend/src/lib/dxil_frontend/") + source;
    std::string expression = condition.str();
    if (!condition.empty() && !note.empty())
        expression += " && \"" + note.str() + "\"";
    // Without a condition the note is the message. It goes through %s so that a percent sign in it
    // isn't taken for a format.
    const bool stop =
        condition.empty()
            ? ReportAssert(false, enabled, "", file.c_str(), place.line(), function, "%s", note.str().c_str())
            : ReportAssert(false, enabled, expression.c_str(), file.c_str(), place.line(), function);
    if (stop && platform::isDebuggerAttached())
        platform::breakIntoDebugger();
}

void FailLowering(const char *function, llvm::StringRef condition, llvm::StringRef note, const char *source,
                  std::source_location place) {
    ReportLowering(function, condition, note, source, place);
    throw LoweringError((note.empty() ? condition : note).str());
}

namespace {

// What an interrupted pass leaves can be invalid, and later passes shall find nothing of it.
void dropCode(llvm::Module &module) {
    // References go in all functions before any body is deleted, since LLVM doesn't allow a value
    // to be destroyed while other code still uses it.
    for (llvm::Function &function : module)
        for (llvm::BasicBlock &block : function)
            block.dropAllReferences();
    for (llvm::Function &function : module)
        function.deleteBody();
}

} // namespace

bool RunGuarded(llvm::Module &module, std::string &failure, llvm::function_ref<void()> work) {
    // LLVM's own functions don't clean up when an exception crosses them.
    const void *stackState = llvm::SavePrettyStackState();
    try {
        work();
    } catch (const std::exception &error) {
        // The entries of this list live in the frames that were just left, so it is set back
        // before anything walks it.
        llvm::RestorePrettyStackState(stackState);
        failure = error.what();
        // After an LLVM error or a failed allocation the module isn't touched; after other
        // exceptions its functions become mere declarations.
        const bool isFromLlvm =
            dynamic_cast<const LlvmError *>(&error) || dynamic_cast<const std::bad_alloc *>(&error);
        if (!isFromLlvm)
            dropCode(module);
    }
    return true;
}
