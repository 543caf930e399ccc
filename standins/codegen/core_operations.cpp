#include "standins/codegen/core_operations.h"

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

namespace codegen {

llvm::Function *takeOver(llvm::Module &module, const char *name, const char *newName) {
    llvm::Function *function = module.getFunction(name);
    if (!function || !function->isDeclaration() || function->use_empty())
        return nullptr;
    function->setName(newName);
    function->setAttributes({});
    function->setLinkage(llvm::GlobalValue::InternalLinkage);
    llvm::BasicBlock::Create(module.getContext(), "", function);
    return function;
}

namespace {

// The sum of four products of bytes. The first factor's bytes have a sign.
void addDotProduct(llvm::Module &module, const char *name, const char *newName, bool secondHasSign) {
    llvm::Function *function = takeOver(module, name, newName);
    if (!function)
        return;
    llvm::IRBuilder<> builder(&function->back());
    auto *type = llvm::FixedVectorType::get(builder.getInt32Ty(), 4);
    llvm::Value *first = builder.CreateSExt(function->getArg(0), type);
    llvm::Value *second = builder.CreateIntCast(function->getArg(1), type, secondHasSign);
    builder.CreateRet(builder.CreateAddReduce(builder.CreateMul(first, second)));
}

} // namespace

void defineCoreOperations(llvm::Module &module) {
    addDotProduct(module, "llvm.vexla.sau.dp4.v4i8.rr", "dotProductSigned", true);
    addDotProduct(module, "llvm.vexla.sau.dp4m.v4i8.rr", "dotProductMixed", false);
}

} // namespace codegen
