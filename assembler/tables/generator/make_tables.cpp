// make_tables forms OUTPUT FILE...
// make_tables resources OUTPUT FILE
// make_tables timings OUTPUT RESOURCES FILE...
#include "assembler/tables/generator/make_tables.h"

#include <exception>
#include <fstream>
#include <iostream>
#include <sstream>

// Status 2 marks a wrong call, 1 a failure with the files.
static int usage() {
    std::cerr << "make_tables forms|resources|timings OUTPUT FILE...\n";
    return 2;
}

int main(int argc, char **argv) {
    // Ensures at least one input file, so files[0] exists below.
    if (argc < 4)
        return usage();
    std::string kind = argv[1];
    std::vector<std::string> files(argv + 3, argv + argc);
    // The arrays are collected in memory first, so bad input leaves an existing output file
    // untouched.
    std::ostringstream arrays;
    try {
        if (kind == "forms")
            makeForms(files, arrays);
        else if (kind == "resources")
            makeResources(files[0], arrays);
        else if (kind == "timings")
            makeTimings(files[0], {files.begin() + 1, files.end()}, arrays);
        else
            return usage();
    } catch (const std::exception &error) {
        std::cerr << error.what() << "\n";
        return 1;
    }
    std::ofstream out(argv[2]);
    out << arrays.str();
    // Closing flushes, so that a write error such as a full disk shows in the check below.
    out.close();
    if (!out) {
        std::cerr << argv[2] << ": cannot be written\n";
        return 1;
    }
    return 0;
}
