// Where an object goes in file mode, and how it gets there.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/object/elf_writer.h"

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

// The object's path for an input and its "-o" value, which may be a file, a folder or empty.
std::string outputPathFor(std::string_view input, std::string_view output);

// Writes and deletes the objects of a run, and leaves each file alone that is one of its inputs.
class OutputFiles {
public:
    explicit OutputFiles(const std::vector<std::string> &inputs);

    void write(Log::LogContext &log, const std::string &path, const ObjectBytes &object) const;
    void remove(const std::string &path) const;

private:
    bool isInput(const std::string &resolvedPath) const;

    std::unordered_set<std::string> inputs_; // resolved
};
