// Reads sources into lines without comments and superfluous white space, and owns the memory of all text that
// is read or made on the way to the parser.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/reader/expansion_limits.h"
#include "assembler/reader/raw_text.h"
#include "assembler/text/interned_string.h"
#include "assembler/text/line_list.h"
#include "platform/file.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class SourceReader {
public:
    // The source's output has this name, without a folder.
    explicit SourceReader(Log::LogContext &log, std::string_view outputName = {})
        : limits(log), log_(log), outputName_(outputName) {}

    // These read the main source, a file or a text without a name. False if there is nothing to assemble:
    // what is wrong has been reported.
    bool openFile(std::string_view name);
    bool openBuffer(const char *text, size_t length);

    // The lines of another file, up to the first error if there is one. The location is that of the line that
    // asks for it.
    LineList readIncluded(std::string_view name, Nesting nesting, const SourceLocation &location);

    // Every file that the source reads is opened here; "-" is the standard input.
    struct OpenedFile {
        platform::InputFile file; // isn't open if the file can't be
        // Its bytes count as often as they are read: it has been opened before, or is one that need not end,
        // as a system's file that tells no size.
        bool isCounted = true;
    };
    OpenedFile open(const std::string &name);
    // The regular ones among them.
    const std::set<platform::FileIdentity> &openedFiles() const { return openedFiles_; }
    // Whether the output's name stands in the text that was read, or may stand in what can't be. In a wrong
    // source that may be a file to read, in a line that is wrong itself or wasn't reached.
    bool mayNameOutput() const { return mayNameOutput_; }

    LineList lines;
    TextStore texts;
    StringPool names;
    ExpansionLimits limits;

private:
    // Reads to the end, or to an error in the text, which is reported. Returns the number of lines if there
    // is no error.
    std::optional<uint32_t> readLines(RawText &text, InternedString file, Nesting nesting, LineList &to,
                                      const SourceLocation *countedFor = nullptr);
    void searchOutput(std::string_view text);
    // The same for what follows a character that ends the source. Too much to search may hold any name.
    void searchRest(RawText &text);

    Log::LogContext &log_;
    std::set<platform::FileIdentity> openedFiles_;
    const std::string_view outputName_;
    bool mayNameOutput_ = false;
};
