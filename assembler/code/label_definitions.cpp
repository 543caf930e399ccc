/*
 * Turns a label in the source into entries of the label table and the object file. A name that
 * passes the checks is recorded first and then becomes a symbol at the current location; after
 * that the waiting aliases are told and the function bookkeeping is updated. The kind of section
 * decides the symbol's type and size and which counts it joins.
 */
#include "assembler/code/label_definitions.h"

#include "assembler/text/predefined_symbols.h"

void LabelDefinitions::define(std::string_view name, uint32_t sectionKind, const SourceLocation &location) {
    if (!checkName(name, location))
        return;
    // Recorded even outside a section, so a second definition there is reported as a duplicate.
    labels_.add(name, object_.currentSection);
    if (object_.currentSection == 0)
        return log_.report(Log::ERR_LABEL_OUTSIDE_SECTION(location));

    const bool isData = sectionKind == DataSection;
    const std::optional<uint32_t> elfSymbol =
        object_.defineObjectSymbol(log_, {.name = name,
                                          .location = location,
                                          .value = object_.location(),
                                          .size = isData ? 4u : 0u,
                                          .type = isData ? ObjectType : NoType,
                                          .sectionIndex = object_.currentSection});
    aliases_.labelDefined(name);
    if (elfSymbol && (isData || sectionKind == NoBitsSection))
        ++object_.dataLabelCount;
    if (elfSymbol && sectionKind == CodeSection)
        functions_.add(*elfSymbol);
    if (name.starts_with(".Lfunc_end")) {
        functionEndSeen_ = true;
        functions_.end();
    }
    // Tested apart from the end above and after it: one label may end a function and then begin
    // another.
    if (object_.matchesCurrentSectionSymbol(object_.location()))
        functions_.begin();
}

// Stops at the first objection; define then records nothing.
bool LabelDefinitions::checkName(std::string_view name, const SourceLocation &location) {
    constexpr std::string_view what = "Label name";
    if (name.empty() || name == ".I") // which marks the rest of the name
        log_.report(Log::ERR_FILEERR_GENERAL_STRING(location, "Label without a name"));
    else if (isDeprecatedPredefinedSymbol(name, log_))
        log_.report(Log::ERR_ALREADY_DEFINED_SYMBOL(location, what));
    else if (labels_.contains(name))
        log_.report(Log::ERR_ALREADY_DEFINED_LABEL(location, what));
    else if (operations_.isMnemonic(name))
        log_.report(Log::ERR_CANNOT_BE_KEYWORD(location, what));
    else
        return true;
    return false;
}
