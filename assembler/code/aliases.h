// Second names for symbols. An alias is a copy of its target's entry, so it waits until the target is defined.
#pragma once

#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/text/source_line.h"

#include <string>
#include <string_view>
#include <vector>

class Aliases {
public:
    explicit Aliases(ObjectFile &object) : object_(object) {}

    void add(std::string_view target, std::string_view name, const SourceLine &line);
    // Binds the first alias that waits for this label, which was just defined.
    void bindTo(std::string_view label);
    void reportUnused(Log::LogContext &log) const;

private:
    struct Alias {
        std::string target;
        std::string name;
        SourceLine line;
    };

    bool bind(const Alias &alias);
    void bindToSymbol(std::string_view name, const ElfSymbol &target);
    void bindToLocalSymbol(std::string_view name, const Symbol &target);

    ObjectFile &object_;
    std::vector<Alias> waiting_;
};
