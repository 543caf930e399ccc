// What a label in the source brings about: a symbol of the object, the aliases that waited for it, and the
// begin or end of a function.
#pragma once

#include "assembler/code/aliases.h"
#include "assembler/code/function_symbols.h"
#include "assembler/code/label_table.h"
#include "assembler/code/operation_table.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"

#include <string_view>
#include <utility>

class LabelDefinitions {
public:
    // Everything outlives the definitions.
    LabelDefinitions(Log::LogContext &log, ObjectFile &object, const OperationTable &operations,
                     LabelTable &labels, Aliases &aliases)
        : log_(log), object_(object), operations_(operations), labels_(labels), aliases_(aliases),
          functions_(object) {}

    // Defines the label at the current location, in a section of that kind.
    void define(std::string_view name, uint32_t sectionKind, const SourceLocation &location);
    // Whether a ".Lfunc_end" label was defined since this was last asked.
    bool takeFunctionEnd() { return std::exchange(functionEndSeen_, false); }

private:
    bool checkName(std::string_view name, const SourceLocation &location);

    Log::LogContext &log_;
    ObjectFile &object_;
    const OperationTable &operations_;
    LabelTable &labels_;
    Aliases &aliases_;
    FunctionSymbols functions_;
    bool functionEndSeen_ = false;
};
