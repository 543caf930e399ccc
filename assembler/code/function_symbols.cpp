#include "assembler/code/function_symbols.h"

void FunctionSymbols::begin() {
    const std::vector<uint32_t> &symbols = symbols_[object_.currentSection];
    for (size_t i = symbols.size(); i-- > 0;) {
        ElfSymbol &symbol = object_.elfSymbols[symbols[i]];
        if (symbol.value != object_.location())
            return;
        if (symbol.binding() == GlobalBinding) {
            symbol.setType(FunctionType);
            return;
        }
    }
}

void FunctionSymbols::end() {
    std::vector<uint32_t> &symbols = symbols_[object_.currentSection];
    while (!symbols.empty()) {
        ElfSymbol &symbol = object_.elfSymbols[symbols.back()];
        symbols.pop_back();
        if (symbol.type() == FunctionType && symbol.size == 0) {
            symbol.size = object_.location() - symbol.value;
            return;
        }
    }
}
