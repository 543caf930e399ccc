/*
 * Works with the two kinds of notes that passes leave in a module: calls to marker functions,
 * recognised by the start of their names, and small integers in metadata. The integers are written
 * as 32-bit constants and read back through numberIn, for a function or for the module.
 */
#include "dxil_common/Markers.h"

#include "dxil_common/Builder.h"

#include <llvm/ADT/StringExtras.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/Metadata.h>

namespace PlexJit {

// The empty node promises LLVM that the loaded memory doesn't change, so it may move or merge such
// loads across stores. On memory that is written later this would give stale values.
void MarkInvariant(llvm::Instruction *load) {
    load->setMetadata(llvm::LLVMContext::MD_invariant_load, llvm::MDNode::get(load->getContext(), {}));
}

bool IsCallOf(const llvm::Instruction *instruction, llvm::StringRef namePrefix) {
    const auto *call = llvm::dyn_cast<llvm::CallInst>(instruction);
    // An indirect call has no called function and so never matches.
    const llvm::Function *callee = call ? call->getCalledFunction() : nullptr;
    return callee && callee->getName().startswith(namePrefix);
}

bool IsPassMarker(llvm::StringRef name) {
    using namespace marker;
    return llvm::any_of(
        std::initializer_list<llvm::StringRef>{barrier, spill, fill, contextAlloc, threadIdInGroup},
        [&](llvm::StringRef prefix) { return name.startswith(prefix); });
}

llvm::Function *DeclareMarker(llvm::Module &module, llvm::StringRef name, llvm::Type *result,
                              llvm::ArrayRef<llvm::Type *> parameters) {
    // Doesn't look for an earlier declaration. If the name is taken LLVM adds a suffix to the new
    // one, which a prefix test still accepts.
    return llvm::Function::Create(llvm::FunctionType::get(result, parameters, false),
                                  llvm::GlobalValue::ExternalLinkage, name, module);
}

// For the entry "main", "main_CF12" is a continuation; "main_CF", "main_CF1x" and "main" itself
// aren't. Each consume_front strips its part only if it is there, so what remains at the end must
// be the number.
bool IsContinuation(const llvm::GlobalValue &value, const llvm::Function &entry) {
    llvm::StringRef name = value.getName();
    return &value != &entry && name.consume_front(entry.getName()) && name.consume_front("_CF") &&
           !name.empty() && llvm::all_of(name, llvm::isDigit);
}

namespace {

// A missing node, an empty one or an operand that isn't an integer constant gives 0, so callers
// can't tell absence from a stored 0.
uint32_t numberIn(const llvm::MDNode *node) {
    const auto *constant = node && node->getNumOperands() > 0
                               ? llvm::mdconst::dyn_extract_or_null<llvm::ConstantInt>(node->getOperand(0))
                               : nullptr;
    return constant ? Builder::GetConstantU32(constant) : 0;
}

} // namespace

llvm::MDNode *MakeMetadataInt(llvm::LLVMContext &context, uint32_t value) {
    auto *constant = llvm::ConstantInt::get(llvm::Type::getInt32Ty(context), value);
    return llvm::MDNode::get(context, llvm::ConstantAsMetadata::get(constant));
}

uint32_t GetMetadataInt(const llvm::Function &function, llvm::StringRef name) {
    return numberIn(function.getMetadata(name));
}

uint32_t GetNamedMetadataInt(const llvm::Module &module, llvm::StringRef name) {
    const llvm::NamedMDNode *named = module.getNamedMetadata(name);
    return named && named->getNumOperands() > 0 ? numberIn(named->getOperand(0)) : 0;
}

void SetNamedMetadataInt(llvm::Module &module, llvm::StringRef name, uint32_t value) {
    llvm::MDNode *node = MakeMetadataInt(module.getContext(), value);
    llvm::NamedMDNode *named = module.getOrInsertNamedMetadata(name);
    // Replaces the first operand because GetNamedMetadataInt reads only that one; a value appended
    // behind it would go unseen.
    if (named->getNumOperands() > 0)
        named->setOperand(0, node);
    else
        named->addOperand(node);
}

} // namespace PlexJit
