/*
 * Marks the global label at a function's start as a function and gives it its size at the end,
 * from a stack of labels for each section.
 */
#include "assembler/code/function_symbols.h"

#include <algorithm>
#include <utility>

void FunctionSymbols::begin() {
    auto &[symbols, searched] = open_[object_.currentSection];
    const size_t known = std::exchange(searched, symbols.size());
    // Goes back from the newest label, through those no earlier call has covered.
    for (size_t i = symbols.size(); i-- > known;) {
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
    auto &[symbols, searched] = open_[object_.currentSection];
    while (!symbols.empty()) {
        ElfSymbol &symbol = object_.elfSymbols[symbols.back()];
        symbols.pop_back();
        if (symbol.type() == FunctionType && symbol.size == 0) {
            symbol.size = object_.location() - symbol.value;
            break;
        }
    }
    // Labels pushed later in the place of popped ones must not pass for searched.
    searched = std::min(searched, symbols.size());
}
