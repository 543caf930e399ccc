// Stands in for the whole-function vectoriser: it decides for a width of one thread, whatever the shader.
#include "standins/tools/native/context.h"
#include "standins/tools/native/llvm_life.h"
#include "standins/tools/native/results.h"

#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/Module.h>

namespace {

const native::LlvmLife llvmLife;
native::Results results;

// Takes the first entry point alone. The result is null if the list is missing or empty, or if its
// first operand isn't a function.
llvm::Function *findEntry(llvm::Module &module) {
    llvm::NamedMDNode *entries = module.getNamedMetadata("dx.entryPoints");
    if (!entries || entries->getNumOperands() == 0 || entries->getOperand(0)->getNumOperands() == 0)
        return nullptr;
    return llvm::mdconst::dyn_extract_or_null<llvm::Function>(entries->getOperand(0)->getOperand(0));
}

// Replaces a number that the function already has under this name.
void setNumber(llvm::Function &function, const char *name, uint32_t value) {
    llvm::Type *type = llvm::Type::getInt32Ty(function.getContext());
    function.setMetadata(
        name, llvm::MDNode::get(function.getContext(),
                                llvm::ConstantAsMetadata::get(llvm::ConstantInt::get(type, value))));
}

} // namespace

TOOL_EXPORT bool runDxilSpreelPass(const char *input, size_t inputLength, char **output,
                                   size_t *outputLength) {
    try {
        // Declared before the module, so that it is destroyed after it: the module lives in this
        // context.
        native::Context context;
        llvm::Expected<std::unique_ptr<llvm::Module>> module =
            llvm::parseBitcodeFile(llvm::MemoryBufferRef({input, inputLength}, "shader"), context);
        if (!module) {
            // An LLVM error has to be consumed, or its destructor ends the process in builds that
            // check this.
            llvm::consumeError(module.takeError());
            return false;
        }
        llvm::Function *entry = findEntry(**module);
        if (!entry)
            return false;
        setNumber(*entry, "simd_width", 1);
        setNumber(*entry, "simd_dim", 0);
        llvm::SmallVector<char, 0> bitcode;
        llvm::raw_svector_ostream stream(bitcode);
        llvm::WriteBitcodeToFile(**module, stream);
        // Errors that LLVM only reported are thrown here, before anything is kept or handed out.
        context.check();
        // The bitcode is local, so the caller gets a copy that stays until
        // releaseDxilSpreelBuffer.
        const std::string &result = results.keep(std::string(bitcode.data(), bitcode.size()));
        *output = const_cast<char *>(result.data());
        *outputLength = result.size();
        return true;
    } catch (const std::exception &) {
        // The caller learns only that it failed: the message is dropped and the output is left
        // untouched.
        return false;
    }
}

TOOL_EXPORT void releaseDxilSpreelBuffer() {
    results.release();
}
