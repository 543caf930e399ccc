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
    void add(uint32_t elfSymbol) { open_[object_.currentSection].symbols.push_back(elfSymbol); }
    // A function begins here, that of the global label at the same place.
    void begin();
    // The function that was begun last in this section ends here.
    void end();

private:
    // The labels whose function hasn't ended yet, as far as they are of one.
    struct OpenSymbols {
        std::vector<uint32_t> symbols;
        size_t searched = 0; // how many of them begin() has been through
    };

    ObjectFile &object_;
    std::unordered_map<uint32_t, OpenSymbols> open_; // by section
};
