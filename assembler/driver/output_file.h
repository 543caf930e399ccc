// Where an object goes in file mode, and how it gets there.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/object/elf_writer.h"
#include "platform/file.h"

#include <set>
#include <string>
#include <string_view>
#include <vector>

// The object's path for an input and its "-o" value, which may be a file, a folder or empty.
std::string outputPathFor(std::string_view input, std::string_view output);

// Writes and deletes the objects of a run, but no file that is protected.
class OutputFiles {
public:
    void protect(const std::string &path);
    void protect(const std::set<platform::FileIdentity> &files) {
        protected_.insert(files.begin(), files.end());
    }
    void write(Log::LogContext &log, const std::string &path, const ObjectBytes &object) const;
    void remove(const std::string &path) const;

private:
    bool isProtected(const std::string &path) const;

    std::set<platform::FileIdentity> protected_;
};
