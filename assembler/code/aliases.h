// Second names for symbols. An alias takes its value from its target, so it waits until that is defined.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/text/source_line.h"
#include "assembler/text/string_map.h"

#include <string>
#include <string_view>
#include <vector>

class Aliases {
public:
    Aliases(Log::LogContext &log, ObjectFile &object) : log_(log), object_(object) {}

    void add(std::string_view target, std::string_view name, const SourceLine &line);
    // Defines the first alias that waits for this label, which was defined just now. Others wait on.
    void labelDefined(std::string_view label);
    void reportUnused() const;

private:
    struct Alias {
        std::string target;
        std::string name;
        SourceLine line;
        bool isUsed = false;
    };

    bool define(const Alias &alias);

    Log::LogContext &log_;
    ObjectFile &object_;
    std::vector<Alias> waiting_;
    StringMap<size_t> firstByTarget_; // in waiting_
    StringMap<std::string> targets_;  // of the defined aliases, by their names
};
