// Gives each thread its own copy of the shader's static variables, which come as globals:
//
//     @count = internal global i32 7                 @count = internal constant i32 7
//     define void @main() {                          define void @main() {
//       %old = load i32, i32* @count        ->         %1 = alloca i32
//                                                      call void @llvm.memcpy(%1, @count, 4)
//                                                      %old = load i32, i32* %1
//
// A table that nothing writes to stays as it is.

#include "dxil_frontend/shaping/StaticVariables.h"

#include "dxil_frontend/passes/PassRegistration.h"
#include "dxil_frontend/shaping/ShapingPasses.h"

#include <stdexcept>

#include <llvm/IR/InstIterator.h>
#include <llvm/Transforms/Utils/GlobalStatus.h>

namespace PlexJit {

namespace {

// Replaces each static variable in the entry by a local that starts as a copy of the global. First
// every variable gets an alloca, then the entry's operands are redirected to them, and last the
// initial values are copied in. All new code goes in front of the entry's first original
// instruction, in the order in which it is made. Any use left outside the entry makes the pass
// throw, since a local can't be reached from another function.
bool mayBeWritten(const llvm::GlobalVariable &global) {
    llvm::GlobalStatus status;
    // If the analysis can't follow the address, for instance because it is passed on or stored,
    // the global counts as written.
    const bool isUnknown = llvm::GlobalStatus::analyzeGlobal(&global, status);
    return isUnknown || status.StoredType != llvm::GlobalStatus::NotStored;
}

// Drops the \1 that tells LLVM not to mangle a name, so that it doesn't end up in the error text.
std::string nameOf(const llvm::GlobalVariable &global) {
    return llvm::GlobalValue::dropLLVMManglingEscape(global.getName()).str();
}

struct StaticVariables : llvm::ModulePass {
    static char ID;
    explicit StaticVariables(llvm::Function *entry) : ModulePass(ID), entry(entry) {
        RegisterPass<StaticVariables>("StaticVariables", "StaticVariables");
    }
    bool runOnModule(llvm::Module &module) override;
    llvm::Value *replacementOf(llvm::Constant *constant, llvm::IRBuilder<> &ir);

    llvm::Function *entry;
    // Constants already looked at, with what stands for them in the entry, or themselves if no
    // variable is in them. So an address used many times is computed once.
    llvm::DenseMap<llvm::Constant *, llvm::Value *> replacements;
};

char StaticVariables::ID = 0;

bool StaticVariables::runOnModule(llvm::Module &module) {
    const std::vector<llvm::GlobalVariable *> variables = FindStaticVariables(module);
    if (variables.empty())
        return false;
    const llvm::DataLayout &layout = module.getDataLayout();
    // The insertion point stays before the first original instruction while code is added, so
    // allocas, address computations and copies all come ahead of the shader's own code.
    llvm::IRBuilder<> ir(&entry->getEntryBlock(), entry->getEntryBlock().begin());
    for (llvm::GlobalVariable *variable : variables) {
        llvm::AllocaInst *local = ir.CreateAlloca(variable->getValueType());
        local->setAlignment(variable->getPointerAlignment(layout));
        replacements[variable] = local;
    }
    for (llvm::Instruction &instruction : llvm::instructions(entry))
        for (llvm::Use &operand : instruction.operands())
            if (auto *constant = llvm::dyn_cast<llvm::Constant>(operand))
                if (llvm::Value *replacement = replacementOf(constant, ir); replacement != constant)
                    operand = replacement;

    for (llvm::GlobalVariable *variable : variables) {
        // Constant expressions that nothing uses any more would still count as uses and set off
        // the error below.
        variable->removeDeadConstantUsers();
        if (!variable->use_empty())
            throw std::runtime_error("the static variable \"" + nameOf(*variable) +
                                     "\" changes and is used outside the shader's entry function");
        // From here on the global only supplies the initial value. The check above has to come
        // first, because the copy is itself a new use.
        variable->setConstant(true);
        auto *local = llvm::cast<llvm::AllocaInst>(replacements[variable]);
        ir.CreateMemCpy(local, local->getAlign(), variable, variable->getPointerAlignment(layout),
                        layout.getTypeAllocSize(variable->getValueType()));
    }
    return true;
}

// What is computed from a variable's address has to become instructions. They stand before all code, so any
// instruction can use them, a PHI too.
llvm::Value *StaticVariables::replacementOf(llvm::Constant *constant, llvm::IRBuilder<> &ir) {
    // The variables were entered beforehand, so the recursion ends at them with their allocas.
    if (const auto known = replacements.find(constant); known != replacements.end())
        return known->second;
    llvm::Value *replacement = constant;
    if (auto *expression = llvm::dyn_cast<llvm::ConstantExpr>(constant)) {
        std::vector<llvm::Value *> operands;
        for (llvm::Use &operand : expression->operands())
            operands.push_back(replacementOf(llvm::cast<llvm::Constant>(operand), ir));
        // Operands differ only if a variable is somewhere below. For an address within @table the
        // operand @table becomes its alloca, and the expression becomes an instruction on it; a
        // constant without variables stays as it is.
        if (!llvm::equal(operands, expression->operand_values())) {
            llvm::Instruction *instruction = ir.Insert(expression->getAsInstruction());
            for (unsigned index = 0; index < operands.size(); ++index)
                instruction->setOperand(index, operands[index]);
            replacement = instruction;
        }
    }
    return replacements[constant] = replacement;
}

} // namespace

std::vector<llvm::GlobalVariable *> FindStaticVariables(llvm::Module &module) {
    std::vector<llvm::GlobalVariable *> variables;
    for (llvm::GlobalVariable &global : module.globals())
        if (global.getAddressSpace() == 0 && !global.isConstant() && global.hasInitializer() &&
            !global.isExternallyInitialized() && mayBeWritten(global))
            variables.push_back(&global);
    return variables;
}

llvm::ModulePass *createStaticVariablesPass(llvm::Function *entry) {
    return new StaticVariables(entry);
}

} // namespace PlexJit
