// The three kinds of tables that the generator makes. Each function reads its text files and writes constant
// arrays, and throws BadLine at the first line that isn't right.
#pragma once

#include <ostream>
#include <string>
#include <vector>

void makeForms(const std::vector<std::string> &files, std::ostream &out);
void makeResources(const std::string &file, std::ostream &out);
void makeTimings(const std::string &resourceFile, const std::vector<std::string> &files, std::ostream &out);
