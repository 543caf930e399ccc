/*
 * Turns an LLVM module into an image that can be called. The work is done on a clone, so the
 * caller's module stays as it is. The clone first gets bodies for the operations that it calls,
 * then is compiled and loaded, and the addresses of the entry, the payload and the thread
 * identifier are looked up among the loaded symbols.
 */
#include "standins/accelerator/image.h"

#include "dxil_common/Payload.h"
#include "standins/accelerator/object.h"
#include "standins/codegen/codegen.h"
#include "standins/codegen/core_operations.h"
#include "standins/codegen/names.h"

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>
#include <llvm/Transforms/Utils/Cloning.h>

#include <stdexcept>

namespace accelerator {

namespace {

constexpr const char *threadIdName = "accelerator.thread";

// Answers the operation with a load from a global array of three words, indexed by the component
// in argument 1. External linkage keeps the array's name in the object, where loadModule finds it.
void addThreadId(llvm::Module &module) {
    llvm::Function *function = codegen::takeOver(module, "dx.op.threadIdInGroup.i32", "threadIdInGroup");
    if (!function)
        return;
    llvm::IRBuilder<> builder(&function->back());
    auto *type = llvm::ArrayType::get(builder.getInt32Ty(), 3);
    auto *thread = new llvm::GlobalVariable(module, type, false, llvm::GlobalValue::ExternalLinkage,
                                            llvm::Constant::getNullValue(type), threadIdName);
    // The host writes the array from outside the module. Without this mark LLVM could take the
    // zeros for its lasting value and fold the loads.
    thread->setExternallyInitialized(true);
    llvm::Value *address = builder.CreateGEP(type, thread, {builder.getInt32(0), function->getArg(1)});
    builder.CreateRet(builder.CreateLoad(builder.getInt32Ty(), address));
}

// Zero if there is no payload structure or it ends before that field.
uint32_t groupIdOffset(const llvm::Module &module) {
    const llvm::GlobalVariable *payload = module.getNamedGlobal(payloadName);
    auto *type = payload ? llvm::dyn_cast<llvm::StructType>(payload->getValueType()) : nullptr;
    if (!type || type->getNumElements() <= groupIdField)
        return 0;
    return static_cast<uint32_t>(
        module.getDataLayout().getStructLayout(type)->getElementOffset(groupIdField));
}

} // namespace

Image loadModule(Memory &memory, const llvm::Module &module, std::string_view entry) {
    std::unique_ptr<llvm::Module> copy = llvm::CloneModule(module);
    addThreadId(*copy);
    codegen::defineCoreOperations(*copy);
    LoadedObject object = loadObject(memory, codegen::compileToObject(*copy));

    // Zero stands for a symbol that isn't there; only the entry is required.
    auto find = [&](std::string_view name) {
        auto found = object.symbols.find(codegen::symbolName(name));
        return found == object.symbols.end() ? 0 : found->second;
    };
    Image image;
    image.entry = find(entry);
    if (!image.entry)
        throw std::runtime_error("the module has no function \"" + std::string(entry) + "\"");
    image.payload = find(payloadName);
    if (image.payload)
        image.groupId = image.payload + groupIdOffset(module);
    image.threadId = find(threadIdName);
    // The copies are taken before the first call, while the sections still hold their relocated
    // initial values.
    for (std::span<std::byte> data : object.data)
        image.data.push_back({data.data(), std::string(reinterpret_cast<char *>(data.data()), data.size())});
    return image;
}

} // namespace accelerator
