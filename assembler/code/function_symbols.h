// Which code labels are functions, and how long these are: compilers put a ".Lfunc_begin" label behind the
// function's own and a ".Lfunc_end" label behind its code.
#pragma once

#include "assembler/object/object_file.h"

#include <cstdint>
#include <unordered_map>
#include <vector>

class FunctionSymbols {
public:
    explicit FunctionSymbols(ObjectFile &object) : object_(object) {}

    // A code label at the current location, by its index in elfSymbols.
    void add(uint32_t elfSymbol) { symbols_[object_.currentSection].push_back(elfSymbol); }
    // A function begins here, that of the global label at the same place.
    void begin();
    // The function that was begun last in this section ends here.
    void end();

private:
    ObjectFile &object_;
    // By section: the labels whose function hasn't ended yet, as far as they are of one.
    std::unordered_map<uint32_t, std::vector<uint32_t>> symbols_;
};
