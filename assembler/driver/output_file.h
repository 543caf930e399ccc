// Where an object goes in file mode, and how it gets there.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/object/elf_writer.h"
#include "platform/file.h"

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The object's path for an input and its "-o" value, which may be a file, a folder or empty.
std::string outputPathFor(std::string_view input, std::string_view output);

// What comes of an input. Without an object the file of an earlier run goes.
struct Output {
    std::string path;
    std::optional<ObjectBytes> object;
};

// Writes and deletes the objects of a run, but no file that its sources name.
class OutputFiles {
public:
    explicit OutputFiles(const std::vector<std::string> &inputs);
    // What else the sources name.
    void protect(const std::set<platform::FileIdentity> &files) { read_.insert(files.begin(), files.end()); }
    // What another input may still read has to wait until all of them have been read.
    void postpone(Output output) { waiting_.push_back(std::move(output)); }
    void finishPostponed(Log::LogContext &log);
    void finish(Log::LogContext &log, const Output &output) const;

private:
    std::set<platform::FileIdentity> read_;
    std::vector<Output> waiting_;
};
