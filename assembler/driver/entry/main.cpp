// The command-line tool.
#include "assembler/include/orva_asm.h"

// A shell takes the lowest byte of a result only, so the number of errors is none.
int main(int argc, char **argv) {
    return process(argc, argv, nullptr, 0, nullptr, nullptr, nullptr, nullptr) == 0 ? 0 : 1;
}
